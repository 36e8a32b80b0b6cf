/*
 * Builds the store's first state from the sidebar preferences and a panel width. What the
 * preferences know, such as open projects, sorting and collapsed folders, is filled in at once,
 * while lists such as sessions, messages and providers start empty. It only computes a value:
 * nothing is loaded or written here.
 */
import { withProjectDisplayName } from './projects/open-projects.ts';
import { EMPTY_SESSION_STATE } from './session-state.ts';
import type { SidebarPreferences } from './sidebar/preferences.ts';
import { projectFromPath } from './sidebar/projects.ts';
import type { AppState } from './state.ts';

/** The state before the page has asked for anything. */
export function createInitialAppState(
  preferences: SidebarPreferences,
  workPanelWidth: number,
): AppState {
  // These objects go into the state uncopied, so changing one in place would change the
  // preferences too.
  const { sessionMeta, projectMeta, projectSort, sessionView, openProjectPaths } = preferences;
  // With `{ a: { collapsed: true }, b: {} }` this gives `['a']`, and `projectCollapsed` becomes `{
  // a: true }`: an expanded project has no key there, not `false`.
  const collapsed = Object.keys(projectMeta).filter((path) => projectMeta[path]?.collapsed);
  // The spread stands first so that the fields below win over any of the same name.
  return {
    ...EMPTY_SESSION_STATE,
    ready: false,
    healthOk: false,
    version: null,
    settings: null,
    onboarding: null,

    sessions: [],
    areSessionsPending: false,
    sessionMeta,
    sessionView: {
      ...sessionView,
      sortBy: sessionView.sort,
      showArchived: sessionView.archived,
    },
    draftConfiguration: null,

    workspace: null,
    openProjects: openProjectPaths.map((path) =>
      withProjectDisplayName(projectFromPath(path), projectMeta),
    ),
    openProjectPaths,
    createProjectDialogOpen: false,
    projectMeta,
    projectCollapsed: Object.fromEntries(collapsed.map((path) => [path, true])),
    projectSort,

    messages: [],
    retainedSessionIds: [],
    dismissedAssistantErrorMessages: {},

    providers: [],
    providerModels: {},
    plugins: [],
    pluginThemes: [],
    pluginViews: [],
    notifications: [],
    unreadNotificationCount: 0,

    page: 'chat',
    settingsTab: 'general',
    settingsAnchor: null,
    settingsTabNonce: 0,
    navStack: [{ page: 'chat' }],
    navIndex: 0,
    toasts: [],

    workPanelOpen: false,
    workPanelTabs: [],
    activeWorkPanelTabId: null,
    openedWorkPanelTabId: null,
    workPanelFileRequest: null,
    workPanelWidth,

    error: null,
    errorCode: null,
    errorRetriable: null,
  };
}
