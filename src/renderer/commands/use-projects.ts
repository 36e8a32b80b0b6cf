import { useMemo } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { sidebarProjects, useAppStore } from '#renderer/store';

/** The projects that the user has open, in the order of the sidebar. */
export function useProjects() {
  const state = useAppStore(
    useShallow(({ openProjectPaths, openProjects, workspace, projectMeta, projectSort }) => ({
      openProjectPaths,
      openProjects,
      workspace,
      projectMeta,
      projectSort,
    })),
  );
  return useMemo(() => sidebarProjects(state), [state]);
}
