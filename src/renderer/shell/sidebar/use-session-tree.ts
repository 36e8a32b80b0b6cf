import { useMemo, useRef } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useAppStore } from '#renderer/store';
import {
  buildSessionTree,
  keepGroups,
  keepPlaces,
  type SessionTree,
  type SessionTreeState,
  visibleSessions,
} from './session-tree.ts';

/** The user's arrangement of the sidebar. Changes to it take effect at once. */
const ARRANGEMENT = ['sessionMeta', 'sessionView', 'projectMeta', 'projectSort'] as const;

/**
 * Made anew only when something changes that it is made of: no state of a session is. While it is
 * held, rows stay where they are, whatever happens in their sessions.
 */
export function useSessionTree(isHeld: boolean): SessionTree {
  const state: SessionTreeState = useAppStore(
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
  const known = useRef<{ state: SessionTreeState; tree: SessionTree }>(undefined);
  const { sessions, sessionMeta, sessionView } = state;
  // Kept for another project, which does not change the order.
  const visible = useMemo(
    () => visibleSessions({ sessions, sessionMeta, sessionView }),
    [sessions, sessionMeta, sessionView],
  );
  return useMemo(() => {
    const last = known.current;
    const isKept = isHeld && last && ARRANGEMENT.every((key) => state[key] === last.state[key]);
    const built = buildSessionTree(state, visible);
    const tree = keepGroups(isKept ? keepPlaces(built, last.tree) : built, last?.tree);
    known.current = { state, tree };
    return tree;
  }, [state, visible, isHeld]);
}
