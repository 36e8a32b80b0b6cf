import { useMemo, useRef } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { shallow } from 'zustand/shallow';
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

const SORTED_BY = ['sessions', 'sessionMeta', 'sessionView'] as const;

/** The last tree outlives the sidebar, so that opening it again sorts nothing. */
let built:
  | { state: SessionTreeState; visible: ReturnType<typeof visibleSessions>; tree: SessionTree }
  | undefined;

function treeOf(state: SessionTreeState): SessionTree {
  const last = built;
  if (last && shallow(state, last.state)) return last.tree;
  // Another project does not change the order of the sessions.
  const isSorted = last && SORTED_BY.every((key) => state[key] === last.state[key]);
  const visible = isSorted ? last.visible : visibleSessions(state);
  built = { state, visible, tree: buildSessionTree(state, visible) };
  return built.tree;
}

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
  return useMemo(() => {
    const last = known.current;
    const isKept = isHeld && last && ARRANGEMENT.every((key) => state[key] === last.state[key]);
    const next = treeOf(state);
    const tree = keepGroups(isKept ? keepPlaces(next, last.tree) : next, last?.tree);
    known.current = { state, tree };
    return tree;
  }, [state, isHeld]);
}
