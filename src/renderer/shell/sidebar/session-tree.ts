import {
  type AppState,
  displayTitle,
  folderKey,
  type ProjectMark,
  projectDisplayName,
  projectMetaFor,
  type SessionRow,
  sortProjects,
  visiblePinnedSessions,
} from '#renderer/store';
import { normalizeProjectPath } from '#shared/projects';
import { type SessionSort, type SessionTimes, sessionTimes, sortSessions } from '#shared/sessions';

/** A project in the sidebar, with all sessions of it that may show. */
export interface SidebarProjectGroup {
  /** The path's `folderKey`. */
  key: string;
  path: string;
  name: string;
  branch: string | undefined;
  isMissing: boolean;
  isActive: boolean;
  isCollapsed: boolean;
  mark: ProjectMark;
  sessions: readonly SessionRow[];
}

/**
 * The lists of the sidebar. A pinned session is in the list of its project, too, but drawn once.
 */
export interface SessionTree {
  pinned: readonly SessionRow[];
  /** Sessions without a project. */
  temporary: readonly SessionRow[];
  groups: readonly SidebarProjectGroup[];
}

export type SessionTreeState = Pick<
  AppState,
  | 'sessions'
  | 'sessionMeta'
  | 'sessionView'
  | 'openProjects'
  | 'openProjectPaths'
  | 'workspace'
  | 'activeProjectPath'
  | 'projectMeta'
  | 'projectCollapsed'
  | 'projectSort'
>;

/** Always the same, so that projects without marks stay the same as well. */
const NO_MARK: ProjectMark = {};

/** The open projects and the active one, without their sessions. */
function openGroups(state: SessionTreeState): Map<string, SidebarProjectGroup> {
  const { openProjects, openProjectPaths, workspace, projectMeta, sessionView } = state;
  const known = new Map(
    [...openProjects, ...(workspace ? [workspace] : [])].map((project) => [
      folderKey(project.path),
      project,
    ]),
  );
  const active = folderKey(state.activeProjectPath ?? workspace?.path);
  const groups = new Map<string, SidebarProjectGroup>();
  for (const path of [...openProjectPaths, workspace?.path]) {
    const key = folderKey(path);
    const mark = projectMetaFor(path, projectMeta) ?? NO_MARK;
    if (!path || !key || groups.has(key) || (mark.archived && !sessionView.archived)) continue;
    const project = known.get(key);
    groups.set(key, {
      key,
      path: normalizeProjectPath(path),
      name: projectDisplayName(path, mark.name ?? project?.name),
      branch: project?.branch,
      isMissing: project?.isMissing === true,
      isActive: key === active,
      isCollapsed: mark.collapsed ?? state.projectCollapsed[key] ?? false,
      mark,
      sessions: [],
    });
  }
  return groups;
}

/** Sorted by their sessions; archived ones last. */
function sortGroups(
  groups: readonly SidebarProjectGroup[],
  projectMeta: AppState['projectMeta'],
  sort: SessionSort,
): SidebarProjectGroup[] {
  const timed = groups.map((group) => {
    const times = (field: keyof SessionTimes) =>
      group.sessions.map((session) => sessionTimes(session)[field]).filter((time) => time > 0);
    const created = times('created');
    // A project without any times gets infinite ones, which count as none.
    const createdAt = sort === 'oldest' ? Math.min(...created) : Math.max(...created);
    const openedAt = Math.max(...times('updated'));
    return { path: group.path, name: group.name, createdAt, openedAt, group };
  });
  const sorted = sortProjects(timed, projectMeta, sort).map(({ group }) => group);
  const isArchived = ({ mark }: SidebarProjectGroup) => mark.archived === true;
  return [...sorted.filter((group) => !isArchived(group)), ...sorted.filter(isArchived)];
}

/** The sessions that may show, in their order. */
export function visibleSessions({
  sessions,
  sessionMeta,
  sessionView,
}: Pick<SessionTreeState, 'sessions' | 'sessionMeta' | 'sessionView'>): readonly SessionRow[] {
  // The order that was given by hand is one of projects.
  const sort = sessionView.sort === 'manual' ? 'recent' : sessionView.sort;
  return sortSessions(sessions, sessionMeta, sort, sessionView.archived, displayTitle);
}

/** `visible` is the answer of `visibleSessions`, if it is known already. */
export function buildSessionTree(
  state: SessionTreeState,
  visible = visibleSessions(state),
): SessionTree {
  const { sessionMeta, sessionView, projectMeta, projectSort } = state;
  const groups = openGroups(state);
  const members = new Map<string | undefined, SessionRow[]>();
  for (const session of visible) {
    const key = folderKey(session.projectPath);
    const found = members.get(key);
    if (found) found.push(session);
    else members.set(key, [session]);
  }
  const filled = [...groups.values()].map((group) => ({
    ...group,
    sessions: members.get(group.key) ?? [],
  }));
  return {
    pinned: visiblePinnedSessions(visible, sessionMeta, projectMeta, sessionView.archived),
    temporary: members.get(undefined) ?? [],
    groups: sortGroups(filled, projectMeta, projectSort),
  };
}

const isSameList = (left: readonly unknown[], right: readonly unknown[]) =>
  left.length === right.length && left.every((item, at) => item === right[at]);

/** The tree with the groups of before wherever nothing of them has changed: they rest undrawn. */
export function keepGroups(next: SessionTree, known: SessionTree | undefined): SessionTree {
  if (!known) return next;
  const byKey = new Map(known.groups.map((group) => [group.key, group]));
  const groups = next.groups.map((group) => {
    const earlier = byKey.get(group.key);
    const isSame =
      earlier &&
      isSameList(group.sessions, earlier.sessions) &&
      isSameList(
        Object.values({ ...group, sessions: null }),
        Object.values({ ...earlier, sessions: null }),
      );
    return isSame ? earlier : group;
  });
  return { ...next, groups };
}

/** The items in the order of the known ones, if they are the same. */
function inOrderOf<Item>(
  known: readonly Item[],
  items: readonly Item[],
  keyOf: (item: Item) => string,
): readonly Item[] {
  const byKey = new Map(items.map((item) => [keyOf(item), item]));
  const kept = known.flatMap((item) => byKey.get(keyOf(item)) ?? []);
  return kept.length === items.length ? kept : items;
}

/** The tree with its rows where they were, unless some have come or gone. */
export function keepPlaces(next: SessionTree, known: SessionTree): SessionTree {
  const idOf = ({ id }: SessionRow) => id;
  const sessionsOf = new Map(known.groups.map(({ key, sessions }) => [key, sessions]));
  const groups = next.groups.map((group) => ({
    ...group,
    sessions: inOrderOf(sessionsOf.get(group.key) ?? [], group.sessions, idOf),
  }));
  return {
    pinned: inOrderOf(known.pinned, next.pinned, idOf),
    temporary: inOrderOf(known.temporary, next.temporary, idOf),
    groups: inOrderOf(known.groups, groups, ({ key }) => key),
  };
}

const unpinned = (sessions: readonly SessionRow[]) => sessions.filter(({ pinned }) => !pinned);

/** Every session that has a row, from top to bottom. `shownOf` tells how many a project shows. */
export function selectionOrder(
  { pinned, temporary, groups }: SessionTree,
  shownOf: (group: SidebarProjectGroup) => number,
): string[] {
  const rows = [
    ...pinned,
    ...unpinned(temporary),
    ...groups.flatMap((group) => unpinned(group.sessions).slice(0, shownOf(group))),
  ];
  return rows.map(({ id }) => id);
}

/** Whether two projects may change places: pinned, archived and other ones keep to themselves. */
export function canReorderProjects(left: ProjectMark, right: ProjectMark): boolean {
  return (
    Boolean(left.archived) === Boolean(right.archived) &&
    Boolean(left.pinned) === Boolean(right.pinned)
  );
}

/** The first session that can take the place of one that goes, from its own list if possible. */
export function replacementFor(
  { groups, temporary }: SessionTree,
  gone: SessionRow,
  { fromAnyProject = false } = {},
): SessionRow | undefined {
  const key = folderKey(gone.projectPath);
  const own = key ? groups.find((group) => group.key === key)?.sessions : temporary;
  const others = fromAnyProject ? groups.flatMap(({ sessions }) => sessions) : [];
  return [...(own ?? []), ...others].find(({ id, archived }) => id !== gone.id && !archived);
}
