/*
 * Carries out what the user does with projects and sessions as a whole: open, close, clone,
 * create, move, rename and delete. Operations that change the project take a navigation intent,
 * send the main process there through the shared mainProject, and after waiting go on only while
 * the intent is current. Deletions wait for the host before the page forgets the session, so a
 * failed request leaves the page as it was. The store is written before the sidebar preferences
 * are saved from it. The marks of the sidebar come from createMarkActions and join the same
 * result.
 */
import { api, translator } from '#renderer/foundation';
import type { WorkspaceRecord } from '#shared/host';
import { trimmed } from '#shared/values';
import { rescueDraft } from '../drafts/drafts.ts';
import { showFailure } from '../failures.ts';
import { withoutRecordKey } from '../keyed.ts';
import { sessionInView, showDraft } from '../navigation/on-screen.ts';
import { folderKey, sameFolder } from '../rules/folders.ts';
import { findSession, isKeptHere, withSession, withTitle } from '../rules/session-rows.ts';
import { isSessionInProject } from '../rules/session-scope.ts';
import type { SessionMap } from '../session-maps.ts';
import type { SessionRuntime } from '../session-runtime.ts';
import { saveSidebarPreferences } from '../sidebar/preferences.ts';
import { isProjectArchived } from '../sidebar/projects.ts';
import { recordRecentProject, removeRecentProject } from '../sidebar/recent-projects.ts';
import type { AppStore, StateChange, StoreAccess } from '../store-access.ts';
import { unlessChanged } from '../unless-changed.ts';
import { BROWSER_VIEW, hasPluginView } from '../work-panel/tabs.ts';
import { forgetSession } from './forget-session.ts';
import { checkedProjectName, createMarkActions, keepRecent, withSessionMark } from './marks.ts';
import {
  promoteProjectPath,
  removeProjectPath,
  upsertWorkspace,
  withProjectDisplayName,
} from './open-projects.ts';
import type { ProjectActions } from './project-actions.ts';

export interface ProjectSliceOptions {
  store: StoreAccess;
  runtime: SessionRuntime;
  /** Sessions that the user has named. */
  manualSessionTitles: SessionMap<true>;
}

/** The folders of a project, each once, the primary one first. */
function projectFolders(folders: readonly string[], primaryPath: string | undefined): string[] {
  // Keyed by folder, so two spellings of one folder count once, in the first spelling. Insertion
  // order is kept and blank paths are dropped.
  const byKey = new Map<string, string>();
  for (const folder of folders) {
    const key = folderKey(folder);
    if (key && !byKey.has(key)) byKey.set(key, folder);
  }
  const distinct = [...byKey.values()];
  // A primary path that is not among the folders gives way to the first one. Folders A, B, A with
  // primary B become B, A.
  const primary = distinct.find((folder) => sameFolder(folder, primaryPath)) ?? distinct[0];
  if (!primary) throw new Error(translator.t('project.createFolderRequired'));
  return [primary, ...distinct.filter((folder) => folder !== primary)];
}

export function createProjectSlice(options: ProjectSliceOptions): ProjectActions {
  const { store, runtime, manualSessionTitles } = options;
  // Asked again after waiting, because the user may have begun another navigation by then.
  const isCurrent = runtime.navigationIntentIsCurrent;
  const persistCurrentSidebar = () => saveSidebarPreferences(store.get());

  /** Reads anew which first steps are left; when that fails, they stay as they were. */
  async function refreshOnboarding(intent: number): Promise<void> {
    const before = store.get();
    const onboarding = await api.getOnboarding().catch(() => undefined);
    if (!onboarding || !isCurrent(intent)) return;
    // Takes the state from before the request along, so that unlessChanged can compare it with the
    // present one.
    store.set((now) => unlessChanged({ onboarding }, before, now));
  }

  // Reads the active project when it is called, not when it is handed over, so a way back leads to
  // what the page shows at that moment.
  const sendToShownProject = (): Promise<unknown> => {
    const { activeProjectPath } = store.get();
    return activeProjectPath ? api.setProject(activeProjectPath) : api.clearProject();
  };
  // Once the intent is no longer current, the main process is sent back to the shown project;
  // otherwise it would stay in one that the page has left.
  const sendToProject = <Answer>(intent: number, request: () => Promise<Answer>) =>
    runtime.mainProject.send(request, () => isCurrent(intent), sendToShownProject);

  // Callers that already have an intent must pass it: without one a new intent begins, and their
  // own would no longer be current.
  const activateProject: ProjectActions['activateProject'] = async (
    path,
    { navigationIntent: intent = runtime.beginNavigationIntent() } = {},
  ) => {
    const folder = path.trim();
    // closeProject relies on this: with no project left to open it passes a blank path and gets
    // null without a request.
    if (!folder) return null;
    const answer = await sendToProject(intent, () => api.setProject(folder));
    if (!isCurrent(intent) || !answer.workspace?.path) return null;
    const { projectMeta, activeProjectPath } = store.get();
    const workspace = withProjectDisplayName(answer.workspace, projectMeta);
    // A session that is being selected brings its project along, and stays on screen.
    const isLeft =
      !sameFolder(activeProjectPath, workspace.path) &&
      !runtime.isSessionSelectionForIntent(intent);
    // Works on the state at the moment of writing, since the lists may have changed during the
    // request. The path moves to the end, which is the place of the latest.
    const withProject = (state: AppStore): StateChange => ({
      workspace,
      activeProjectPath: workspace.path,
      openProjectPaths: promoteProjectPath(state.openProjectPaths, workspace.path),
      openProjects: upsertWorkspace(state.openProjects, workspace),
      page: 'chat',
    });
    // Leaving a project empties the chat and sets the new project in one change, so that no old
    // transcript appears beside the new project.
    if (isLeft) showDraft(runtime.transcripts, withProject);
    else store.set(withProject);
    const { name, branch } = workspace;
    keepRecent(() =>
      recordRecentProject({
        path: workspace.path,
        name: name || workspace.path,
        ...(branch && { branch }),
      }),
    );
    persistCurrentSidebar();
    return workspace;
  };

  const clearProject: ProjectActions['clearProject'] = async ({
    navigationIntent: intent = runtime.beginNavigationIntent(),
  } = {}) => {
    // Noted before the request. A session being selected keeps its place on screen, while any
    // other way out of the project ends in an empty draft.
    const isSelecting = runtime.isSessionSelectionForIntent(intent);
    await sendToProject(intent, api.clearProject);
    if (!isCurrent(intent)) return;
    const withoutProject = () => ({ workspace: null, activeProjectPath: undefined });
    if (isSelecting) store.set(withoutProject);
    else showDraft(runtime.transcripts, withoutProject);
    persistCurrentSidebar();
    await refreshOnboarding(intent);
  };

  async function closeProject(path: string): Promise<void> {
    const navigationIntent = runtime.beginNavigationIntent();
    if (!folderKey(path)) return;
    const { activeProjectPath, openProjectPaths, projectMeta } = store.get();
    if (sameFolder(activeProjectPath, path)) {
      // An archived project does not open by itself.
      const others = removeProjectPath(openProjectPaths, path);
      // The latest path is the last, so the search runs from the end. With A, B and C open and B
      // archived, closing C leads to A; if A is archived too, the blank path leads to
      // clearProject.
      const next = others.findLast((other) => !isProjectArchived(other, projectMeta)) ?? '';
      // The folder of the next one may be gone: that is no reason to keep this one open.
      const workspace = await activateProject(next, { navigationIntent }).catch(() => null);
      if (!workspace && isCurrent(navigationIntent)) await clearProject({ navigationIntent });
      if (!isCurrent(navigationIntent)) return;
    }
    // The project leaves the lists only after the page has moved off it. A project that was not
    // active comes here directly, without a request.
    store.set((state) => ({
      openProjectPaths: removeProjectPath(state.openProjectPaths, path),
      openProjects: state.openProjects.filter((project) => !sameFolder(project.path, path)),
    }));
    persistCurrentSidebar();
  }

  async function createProjectGroupAndActivate(name: string, folders: string[]): Promise<void> {
    // Taken before the group is created, so that going elsewhere during the request is noticed.
    const navigationIntent = runtime.beginNavigationIntent();
    const { group } = await api.createProjectGroup(name, folders);
    const path = group.primaryPath || folders[0] || '';
    // The group exists by now, so it is put in the sidebar even though the user has gone on.
    if (!isCurrent(navigationIntent)) return marks.restoreProjects([path]);
    const workspace = await activateProject(path, { navigationIntent });
    if (!workspace || !isCurrent(navigationIntent)) return;
    // Comes after the activation, which has added the open project and the workspace that the name
    // is written into.
    marks.renameProject(path, name);
    // An error or a newer navigation before this point leaves the dialog as it is.
    store.set({ createProjectDialogOpen: false, page: 'chat' });
    await refreshOnboarding(navigationIntent);
  }

  const forget = (sessionId: string) => {
    if (hasPluginView(store.get().pluginViews, BROWSER_VIEW)) {
      const { pluginId, viewId } = BROWSER_VIEW;
      // Not awaited: closing the browser view may fail without holding up the forgetting, and the
      // failure is shown.
      api
        .pluginViewClose(pluginId, viewId, { sessionId })
        .catch((error) => showFailure(store, error));
    }
    forgetSession(runtime, sessionId);
  };
  /** Reads the sessions anew, and the notifications: those of deleted sessions are gone too. */
  const refreshLists = async () => {
    const { refreshSessions, refreshNotifications } = store.get();
    // Failing notifications are let go, but a failure to read the sessions reaches the caller.
    await Promise.all([refreshSessions(), refreshNotifications().catch(() => {})]);
  };
  const marks = createMarkActions(store);
  // Takes the path alone, so openProjectPath and switchProjectPath begin an intent of their own.
  const activate = (path: string): Promise<WorkspaceRecord | null> => activateProject(path);

  return {
    ...marks,
    activateProject,
    openProjectPath: activate,
    switchProjectPath: activate,
    async refreshProject(path) {
      const answer = await api.getProject();
      if (!folderKey(path) || !answer.workspace) return null;
      const workspace = withProjectDisplayName(answer.workspace, store.get().projectMeta);
      // The answer tells where the main process is now. It is used only if that project and the
      // active one of the page are both the one asked for.
      const isIt = [workspace.path, store.get().activeProjectPath].every((one) =>
        sameFolder(one, path),
      );
      if (!isIt) return null;
      store.set(({ openProjects }) => ({
        workspace,
        openProjects: upsertWorkspace(openProjects, workspace),
      }));
      return workspace;
    },
    clearProject,
    async stayInProject() {
      const { activeProjectPath } = store.get();
      const isShown = () => store.get().activeProjectPath === activeProjectPath;
      // If the page changes project during the request, isShown fails and the same function runs
      // once more, now with the new active path.
      await runtime.mainProject.send(sendToShownProject, isShown, sendToShownProject);
    },
    closeProject,
    closeProjectPath: closeProject,

    async cloneProject(url) {
      // Begun before the clone and passed on to activateProject, so that one intent spans both.
      const navigationIntent = runtime.beginNavigationIntent();
      const { workspace, canceled } = await api.cloneProject(url);
      if (canceled || !workspace?.path) return null;
      // It may have taken minutes: whoever works elsewhere by now finds it in the sidebar.
      if (!isCurrent(navigationIntent)) {
        marks.restoreProjects([workspace.path]);
        return null;
      }
      return activateProject(workspace.path, { navigationIntent });
    },
    openProject: () => store.set({ createProjectDialogOpen: true }),
    closeProjectDialog: () => store.set({ createProjectDialogOpen: false }),
    // The name is checked first: nothing is created that would have to be taken back.
    createProjectFromFolders: async ({ name, folders, primaryPath }) =>
      createProjectGroupAndActivate(checkedProjectName(name), projectFolders(folders, primaryPath)),
    async createProjectFromGit({ name, url, parentPath, cloneId }) {
      // A bad name throws here, before anything is cloned.
      const checkedName = checkedProjectName(name);
      const { path } = await api.cloneProjectInto(url, parentPath, cloneId);
      await createProjectGroupAndActivate(checkedName, projectFolders([path], path));
    },
    async deleteProject(path) {
      const key = folderKey(path);
      if (!key) return;
      // The members are picked from the listed sessions, so the list has to be there first;
      // otherwise some would not be forgotten.
      await store.get().whenSessionsListed();
      const { sessions } = store.get();
      const members = sessions.filter((session) => isSessionInProject(session, key));
      // The members are known by now, and nothing has been changed in the page: if this fails,
      // project and sessions stay.
      await api.removeProject(path);
      for (const { id } of members) forget(id);
      keepRecent(() => removeRecentProject(path));
      // Without this, a project opened later from the same folder would take over the old name and
      // marks.
      store.set(({ projectMeta, projectCollapsed }) => ({
        projectMeta: withoutRecordKey(projectMeta, key),
        projectCollapsed: withoutRecordKey(projectCollapsed, key),
      }));
      const { activeProjectPath, openProjectPaths } = store.get();
      // closeProject also moves the page to another project when this one was active, so it is
      // skipped for a project that is neither active nor open.
      const isListed = [activeProjectPath, ...openProjectPaths].some((one) => sameFolder(one, key));
      if (isListed) await closeProject(path);
      persistCurrentSidebar();
      await refreshLists();
    },

    async renameSession(sessionId, given) {
      if (!sessionId) return;
      const title = trimmed(given);
      if (!title) throw new Error(translator.t('errors.sessionTitleEmpty'));
      // Before the answer, so that no title that is being made up comes in between.
      manualSessionTitles.set(sessionId, true);
      const { ok } = await api.renameSession(sessionId, title);
      if (!ok) throw new Error(translator.t('errors.sessionNotFound'));
      store.set((state) => {
        // The title is built on the marked state, not on the original: its result is spread over
        // marked, and rows taken from the original would lose the new mark.
        const marked = withSessionMark(state, sessionId, { manualTitle: true });
        return { ...marked, ...withTitle(marked, sessionId, title) };
      });
      persistCurrentSidebar();
    },
    async moveSessionProject(sessionId, projectPath) {
      const state = store.get();
      const session = findSession(state, sessionId);
      const isRunning = state.runningSessions[sessionId];
      // A running session stays where it is, as does one that is not kept here.
      if (!session || !isKeptHere(session) || !folderKey(projectPath) || isRunning) return false;
      if (isSessionInProject(session, projectPath)) return true;
      // Only an open project can receive a session. One that is already in the project has
      // answered true above, without a request.
      if (!state.openProjects.some(({ path }) => sameFolder(path, projectPath))) return false;
      const { session: moved } = await api.moveSessionProject(sessionId, projectPath);
      // The row is looked up again, so that changes made during the request survive beneath the
      // fields of the answer.
      store.set((now) => withSession(now, { ...findSession(now, sessionId), ...moved }));
      const { selectSession, ...now } = store.get();
      // Counts a session that is still being selected, too. Selecting it again adds no step to the
      // way back, and if that fails the move still stands.
      if (sessionInView(now) === sessionId) {
        // Its new project has to become the active one, whose files the composer offers.
        await selectSession(sessionId, { record: false }).catch((error) =>
          showFailure(store, error),
        );
      }
      return true;
    },
    async deleteSession(sessionId) {
      if (!sessionId) return;
      // Comes first: if the host refuses, the session and its draft stay in the page.
      await api.deleteSession(sessionId);
      forget(sessionId);
      persistCurrentSidebar();
      await refreshLists();
    },
    async leaveDeletedSession(sessionId) {
      // A list that was read before the session was made lacks it, too.
      const { session } = await api.getSession(sessionId);
      if (session) return;
      // Has to come before forget, which deletes the draft of the session.
      rescueDraft(sessionId);
      forget(sessionId);
      persistCurrentSidebar();
    },
  };
}
