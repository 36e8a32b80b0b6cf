/*
 * Builds the sidebar actions that set marks on sessions and projects, choose sorting and views,
 * and read the resulting lists. Most changes go through the inner change function, which updates
 * the store and then saves the sidebar preferences from it. Marks are kept in sessionMeta and
 * projectMeta, the latter under folder keys. Some values are held in a second place as well, such
 * as a project's name in its open row, and the actions keep these copies in step.
 */
import { translator } from '#renderer/foundation';
import { type SessionMark, sortSessions } from '#shared/sessions';
import { folderKey } from '../rules/folders.ts';
import { withSession } from '../rules/session-rows.ts';
import { isSessionInProject } from '../rules/session-scope.ts';
import { projectName, saveSidebarPreferences } from '../sidebar/preferences.ts';
import { isProjectArchived, projectFromPath, sortProjects } from '../sidebar/projects.ts';
import { renameRecentProject, setRecentProjectPinned } from '../sidebar/recent-projects.ts';
import type { AppState, ProjectMark } from '../state.ts';
import type { StateChange, StoreAccess } from '../store-access.ts';
import { withProjectDisplayName } from './open-projects.ts';
import type { ProjectActions } from './project-actions.ts';

/**
 * The part of ProjectActions that is built here. The project slice spreads it into its own result,
 * so a name added here needs its implementation in createMarkActions.
 */
type MarkActions = Pick<
  ProjectActions,
  | 'toggleSessionPinned'
  | 'toggleSessionArchived'
  | 'archiveSession'
  | 'restoreSession'
  | 'setSessionSort'
  | 'setSessionArchiveVisibility'
  | 'setSessionView'
  | 'setShowArchived'
  | 'archiveProject'
  | 'toggleProjectPinned'
  | 'renameProject'
  | 'toggleProjectArchived'
  | 'restoreProject'
  | 'restoreProjects'
  | 'setProjectCollapsed'
  | 'toggleProjectCollapsed'
  | 'setProjectSort'
  | 'reorderProjects'
  | 'getVisibleSessions'
  | 'getSortedProjects'
>;

/** A name that the sidebar can show, or an error that says what it must be. */
export function checkedProjectName(given: string): string {
  // Throws before anything is changed, so callers run it ahead of their first write or request.
  const name = projectName(given);
  if (!name) throw new Error(translator.t('errors.projectNameLength'));
  return name;
}

/** Unfolds the project in which something was begun, so that the sidebar shows it. */
export function unfoldProject(store: StoreAccess, path: string | null | undefined): void {
  const key = folderKey(path);
  const { projectMeta, projectCollapsed, setProjectCollapsed } = store.get();
  // The mark in projectMeta decides if it is set, and projectCollapsed is asked only without one.
  // A project that is unfolded already causes no write.
  if (key && (projectMeta[key]?.collapsed ?? projectCollapsed[key])) {
    setProjectCollapsed(key, false);
  }
}

/** The list of recent projects is a convenience: what cannot be kept of it is let go. */
export function keepRecent(change: () => unknown): void {
  // Catches only what is thrown during the call; a promise that change returns is not awaited.
  try {
    change();
  } catch {
    // The page's storage is full, or refuses.
  }
}

/** The state with other marks of a session, in the list and beside it. */
export function withSessionMark(
  state: AppState,
  sessionId: string,
  mark: SessionMark,
): Pick<AppState, 'sessionMeta' | 'sessions'> {
  const { sessions } = state;
  const sessionMeta = {
    ...state.sessionMeta,
    [sessionId]: { ...state.sessionMeta[sessionId], ...mark },
  };
  // The row is rebuilt with the new sessionMeta, not the one in state. A session that is not
  // listed still gets its mark stored.
  const session = sessions.find(({ id }) => id === sessionId);
  return {
    sessionMeta,
    ...(session ? withSession({ sessions, sessionMeta }, session) : { sessions }),
  };
}

/** The user's changes to the sidebar. Each is stored at once. */
export function createMarkActions(store: StoreAccess): MarkActions {
  // The order matters: the preferences are read from the store after the update, so saving first
  // would store the old ones.
  const change = (update: (state: AppState) => StateChange) => {
    store.set(update);
    saveSidebarPreferences(store.get());
  };

  const markSession = (sessionId: string, markOf: (mark: SessionMark) => SessionMark) => {
    if (!sessionId) return;
    // A session without marks starts from an empty one, so its first toggle turns undefined into
    // true.
    change((state) =>
      withSessionMark(state, sessionId, markOf(state.sessionMeta[sessionId] ?? {})),
    );
  };

  const changeView = (view: Partial<Pick<AppState['sessionView'], 'sort' | 'archived'>>) =>
    change(({ sessionView }) => {
      // The view holds each value under two names, which have to agree. Setting archived to true
      // on a view sorted 'manual' gives sort and sortBy 'manual', archived and showArchived true.
      const { sort, archived } = { ...sessionView, ...view };
      return { sessionView: { sort, sortBy: sort, archived, showArchived: archived } };
    });

  /** Answers the project's marks after the change; nothing for a blank path. */
  const markProject = (
    path: string,
    markOf: (mark: ProjectMark) => ProjectMark,
  ): ProjectMark | undefined => {
    const key = folderKey(path);
    if (!key) return undefined;
    // The new marks are laid over the old, so markOf returns only what it changes.
    change(({ projectMeta }) => {
      const mark = projectMeta[key] ?? {};
      return { projectMeta: { ...projectMeta, [key]: { ...mark, ...markOf(mark) } } };
    });
    return store.get().projectMeta[key];
  };

  const setArchived = (archived: boolean) => (path: string) =>
    void markProject(path, () => ({ archived }));

  const actions: MarkActions = {
    toggleSessionPinned: (id) => markSession(id, ({ pinned }) => ({ pinned: !pinned })),
    toggleSessionArchived: (id) => markSession(id, ({ archived }) => ({ archived: !archived })),
    archiveSession: (id) => markSession(id, () => ({ archived: true })),
    restoreSession: (id) => markSession(id, () => ({ archived: false })),

    setSessionSort: (sort) => changeView({ sort }),
    setSessionArchiveVisibility: (archived) => changeView({ archived }),
    setShowArchived: (archived) => changeView({ archived }),
    setSessionView(view) {
      if (typeof view === 'boolean') return changeView({ archived: view });
      const sort = view.sort ?? view.sortBy;
      const archived = view.archived ?? view.showArchived;
      // Only given values are passed on: a key that is present but undefined would overwrite the
      // current value when changeView spreads it. The check against undefined lets archived: false
      // through.
      changeView({ ...(sort && { sort }), ...(archived !== undefined && { archived }) });
    },

    archiveProject: setArchived(true),
    restoreProject: setArchived(false),
    toggleProjectArchived: (path) =>
      void markProject(path, ({ archived }) => ({ archived: !archived })),
    restoreProjects(paths) {
      const { projectMeta, openProjectPaths } = store.get();
      const archived = paths
        .map(folderKey)
        .filter((key) => key !== undefined)
        .filter((key) => projectMeta[key]?.archived);
      // Being archived and being open are looked at separately. If A is open but archived and B is
      // not open, A only loses its archived mark and B is put in front of the open paths.
      const open = new Set(openProjectPaths.map(folderKey));
      const closed = paths.filter((path) => !open.has(folderKey(path)));
      // Nothing to restore means no store update and no saving.
      if (archived.length === 0 && closed.length === 0) return;
      const restored = archived.map((key) => [key, { ...projectMeta[key], archived: false }]);
      change((state) => ({
        projectMeta: { ...state.projectMeta, ...Object.fromEntries(restored) },
        // The projects that the user works in stay the latest.
        openProjectPaths: [...closed, ...state.openProjectPaths],
        openProjects: [
          ...closed.map((path) => withProjectDisplayName(projectFromPath(path), projectMeta)),
          ...state.openProjects,
        ],
      }));
    },
    toggleProjectPinned(path, wanted) {
      // Without a wanted value the mark is flipped. The recent list gets the value that came out
      // of this, so both agree; a blank path reaches neither.
      const mark = markProject(path, ({ pinned }) => ({ pinned: wanted ?? !pinned }));
      if (mark) keepRecent(() => setRecentProjectPinned(path, mark.pinned === true));
    },
    renameProject(path, given) {
      const key = folderKey(path);
      if (!key) return;
      const name = checkedProjectName(given);
      markProject(path, () => ({ name }));
      const isIt = (project: { path: string }) => folderKey(project.path) === key;
      // Open projects and the workspace carry the name themselves, so the new mark alone would
      // leave the old name in them.
      store.set(({ openProjects, workspace }) => ({
        openProjects: openProjects.map((project) =>
          isIt(project) ? { ...project, name } : project,
        ),
        workspace: workspace && isIt(workspace) ? { ...workspace, name } : workspace,
      }));
      keepRecent(() => renameRecentProject(path, name));
    },
    setProjectCollapsed(path, wanted) {
      const mark = markProject(path, ({ collapsed }) => ({ collapsed: wanted ?? !collapsed }));
      const key = folderKey(path);
      if (!mark || !key) return;
      // Copies the resulting mark as a plain boolean, so a missing value becomes false.
      store.set(({ projectCollapsed }) => ({
        projectCollapsed: { ...projectCollapsed, [key]: mark.collapsed === true },
      }));
    },
    // Passes no wanted value, which makes setProjectCollapsed flip the mark.
    toggleProjectCollapsed: (path) => actions.setProjectCollapsed(path),
    setProjectSort: (projectSort) => change(() => ({ projectSort })),
    reorderProjects(paths) {
      // Paths with the same key count once, at their first place, and blank ones drop out. Three
      // paths of which two share a key leave two keys, with order 0 and 1.
      const keys = [...new Set(paths.map(folderKey))].filter((key) => key !== undefined);
      // A single project has no order to keep, and the sort mode stays as it was.
      if (keys.length < 2) return;
      change(({ projectMeta }) => {
        const ordered = keys.map((key, order) => [key, { ...projectMeta[key], order }]);
        return {
          projectMeta: { ...projectMeta, ...Object.fromEntries(ordered) },
          projectSort: 'manual',
        };
      });
    },

    getVisibleSessions(options = {}) {
      const { sessions, sessionMeta, sessionView } = store.get();
      const members =
        'projectPath' in options
          ? sessions.filter((session) => isSessionInProject(session, options.projectPath))
          : sessions;
      const includeArchived = options.includeArchived ?? sessionView.archived;
      return sortSessions(members, sessionMeta, sessionView.sort, includeArchived);
    },
    getSortedProjects() {
      const { openProjects, projectMeta, projectSort } = store.get();
      // The archived ones are taken out of the answer only; they remain among the open projects.
      const listed = openProjects.filter(({ path }) => !isProjectArchived(path, projectMeta));
      return sortProjects(listed, projectMeta, projectSort);
    },
  };
  return actions;
}
