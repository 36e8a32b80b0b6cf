import { useMemo, useRef } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useAppStore } from '#renderer/store';
import { buildSessionTree, keepGroups, type SessionTree } from './session-tree.ts';

/** Made anew only when something changes that it is made of: no state of a session is. */
export function useSessionTree(): SessionTree {
  const state = useAppStore(
    useShallow((all) => ({
      sessions: all.sessions,
      sessionMeta: all.sessionMeta,
      sessionView: all.sessionView,
      openProjects: all.openProjects,
      openProjectPaths: all.openProjectPaths,
      workspace: all.workspace,
      activeProjectPath: all.activeProjectPath,
      projectMeta: all.projectMeta,
      projectCollapsed: all.projectCollapsed,
      projectSort: all.projectSort,
    })),
  );
  const known = useRef<SessionTree>(undefined);
  return useMemo(() => {
    known.current = keepGroups(buildSessionTree(state), known.current);
    return known.current;
  }, [state]);
}
