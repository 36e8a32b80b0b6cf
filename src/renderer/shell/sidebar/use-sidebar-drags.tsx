/*
 * Sets up the two kinds of drag in the sidebar and returns them to the caller. useSortable gets
 * the ids and calls back to ask what may be dropped, what a drop does and what the chip shows;
 * groups are looked up by key for that. A dropped project writes a new order to the store, while
 * dropped sessions go to moveSessions.
 */
import { useMemo } from 'react';
import { showErrorToast } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { FolderIcon, moveInList, useSortable } from '#renderer/kit';
import { displayTitle, useAppStore } from '#renderer/store';
import { moveSessions } from './session-actions.ts';
import { canReorderProjects, type SidebarProjectGroup } from './session-tree.ts';

export interface SidebarDragOptions {
  groups: readonly SidebarProjectGroup[];
  /** Every session that has a row. */
  sessionIds: readonly string[];
  selected: ReadonlySet<string>;
  onMoved(): void;
}

const itemsOf = (ids: readonly string[]) => ids.map((id) => ({ id }));

/** Projects are dragged to another place among their like, sessions into another project. */
export function useSidebarDrags(options: SidebarDragOptions) {
  const { groups, sessionIds, selected, onMoved } = options;
  const { t } = useTranslator();
  const groupOf = (key: string) => groups.find((group) => group.key === key);
  const projects = useMemo(() => itemsOf(groups.map(({ key }) => key)), [groups]);
  const sessions = useMemo(() => itemsOf(sessionIds), [sessionIds]);

  const projectDrag = useSortable({
    items: projects,
    // A key without a group counts as an empty mark.
    canDrop: ([moved = ''], target) =>
      canReorderProjects(groupOf(moved)?.mark ?? {}, groupOf(target)?.mark ?? {}),
    onMove(moved, to) {
      const keys = moveInList(projects, moved, to).map(({ id }) => id);
      useAppStore.getState().reorderProjects(keys);
    },
    chip: ([key = '']) => (
      <>
        <FolderIcon size={14} />
        <span className="truncate">{groupOf(key)?.name}</span>
      </>
    ),
  });

  const titleOf = (sessionId: string | undefined) =>
    displayTitle(useAppStore.getState().sessions.find(({ id }) => id === sessionId)?.title);
  const sessionDrag = useSortable({
    items: sessions,
    selected,
    canDrop(moved, target) {
      // One newcomer is enough: a and b may be dropped on a project that already holds a, because
      // b is new there. If the target has no group, the set is empty and the drop passes here, but
      // onMove then does nothing.
      const members = new Set(groupOf(target)?.sessions.map(({ id }) => id));
      return moved.some((id) => !members.has(id));
    },
    onMove(moved, { target }) {
      const group = groupOf(target);
      if (!group) return;
      // Runs before the move has finished, so it also happens when the move fails.
      onMoved();
      moveSessions(moved, group).catch(showErrorToast);
    },
    chip: (moved) => (
      <span className="truncate">
        {moved.length > 1 ? t('project.sessionsCount', { count: moved.length }) : titleOf(moved[0])}
      </span>
    ),
  });
  return { projectDrag, sessionDrag };
}
