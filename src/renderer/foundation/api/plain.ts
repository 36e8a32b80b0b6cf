/*
 * Builds request methods from two tables that map a method name to a request key, so that no
 * function has to be written by hand. `members` makes one function per entry, and the table an
 * entry stands in decides whether none or one argument reaches `invoke`. The mapped types then
 * restore, name by name, the signatures that the loop loses. For this the tables need both `as
 * const`, which keeps each key as a literal, and `satisfies`, which checks it against the known
 * requests. A further request of either kind needs only a new entry.
 */
import type { RequestAnswer, RequestArgs, RequestKey } from '#shared/ipc';
import { invoke } from './invoke.ts';

/** Requests that say all by their name. */
const BARE = {
  getVersion: 'appGetVersion',
  health: 'appHealth',
  getOnboarding: 'appGetOnboarding',
  dismissOnboarding: 'appDismissOnboarding',
  getPlatformNotice: 'platformNotice',
  platformNoticePresented: 'platformNoticePresented',
  openFeedback: 'appOpenFeedback',
  listSystemFonts: 'systemFontsList',
  quitApp: 'appQuit',

  updatesGetState: 'updatesGetState',
  updatesCheck: 'updatesCheck',
  updatesDownload: 'updatesDownload',
  updatesInstall: 'updatesInstall',
  updatesOpenReleases: 'updatesOpenReleases',

  markAllNotificationsRead: 'notificationMarkAllRead',
  clearNotifications: 'notificationClear',

  scanImportSessions: 'sessionImportScan',
  scanImportModelConfigs: 'modelConfigImportScan',

  phoneStatus: 'phoneConnectionStatus',
  disconnectPhone: 'phoneConnectionDisconnect',
  cancelPhonePairing: 'phoneConnectionCancelPairing',

  configSyncGetState: 'configSyncGetState',
  configSyncSyncNow: 'configSyncSyncNow',
  configSyncListHistory: 'configSyncListHistory',
  configSyncDisconnect: 'configSyncDisconnect',
  listCommandShells: 'commandShellList',

  listProviders: 'providersList',
  refreshModelCatalog: 'providersRefreshModelCatalog',
  modelCatalogStatus: 'providersModelCatalogStatus',
  listOauthVendors: 'providersOauthVendors',

  getProject: 'projectGet',
  listProjects: 'projectList',
  openProject: 'projectOpen',
  pickProjectFolders: 'projectPickFolders',
  clearProject: 'projectClear',
  listProjectGroups: 'projectGroupList',

  pickFiles: 'composerPickFiles',
  pickPhotos: 'composerPickPhotos',
  composerCommands: 'composerCommands',
  listPullRequests: 'pullsList',
  listScheduled: 'scheduledList',
  listScheduledRuns: 'scheduledListRuns',
  speechStatus: 'speechGetStatus',

  listPlugins: 'pluginList',
  loadDevPlugin: 'pluginLoadDev',
  installPluginFromPath: 'pluginInstallFromPath',
  installPluginFromPackage: 'pluginInstallFromPackage',
  listPluginThemes: 'pluginThemes',
  listPluginScenicThemesDestinations: 'pluginScenicThemesDestinations',
  listPluginServices: 'pluginServices',
  listPluginViews: 'pluginViews',
  importWexaExtension: 'pluginImportExtension',
  togglePluginLauncher: 'pluginLauncherToggle',
  dismissPluginLauncher: 'pluginLauncherDismiss',
  subagentCatalog: 'subagentCatalog',

  openLogs: 'logOpenFolder',
  renewStore: 'appRenewStore',
  retryStart: 'appRetryStart',
  browserGetState: 'browserGetState',
  fsIndex: 'fsIndex',
  getCloseBehavior: 'closeBehaviorGet',
  menuRendererReady: 'menuRendererReady',
  listRemoteHosts: 'remoteHostList',
} as const satisfies Record<string, RequestKey>;

/** Requests whose one argument is what their channel takes. */
const PASSED_ON = {
  showNativeNotification: 'notificationShowNative',
  pairPhone: 'phoneConnectionPair',

  getSearchContext: 'sessionSearchContext',
  deleteSession: 'sessionDelete',
  summarizeSessionTitle: 'sessionSummarizeTitle',
  runImportSessions: 'sessionImportRun',
  saveSessionRevision: 'sessionSaveRevision',
  activateSessionRevision: 'sessionActivateRevision',
  runImportModelConfigs: 'modelConfigImportRun',

  configSyncConfigure: 'configSyncConfigure',
  configSyncTest: 'configSyncTest',
  configSyncApprove: 'configSyncApprove',
  configSyncReject: 'configSyncReject',
  configSyncMapProject: 'configSyncMapProject',
  configSyncRestore: 'configSyncRestore',
  configSyncChangePassword: 'configSyncChangePassword',
  testNetworkProxy: 'networkProxyTest',

  reorderProviders: 'providersReorder',
  createProvider: 'providersCreate',
  updateProvider: 'providersUpdate',
  deleteProvider: 'providersDelete',
  setProviderSecret: 'providersSetSecret',
  testProvider: 'providersTest',
  listProviderModels: 'providersListModels',
  lookupProviderModel: 'providersLookupModel',
  startOauthLogin: 'providersOauthStart',
  respondOauthLogin: 'providersOauthRespond',
  cancelOauthLogin: 'providersOauthCancel',
  deleteOauthAccount: 'providersOauthDelete',
  platformTokenUsage: 'platformTokenUsage',

  workspaceDiff: 'workspaceDiff',
  openProjectFolder: 'projectOpenFolder',
  setProject: 'projectSet',
  createScheduled: 'scheduledCreate',
  updateScheduled: 'scheduledUpdate',
  deleteScheduled: 'scheduledDelete',
  executeScheduled: 'scheduledExecute',
  runScheduled: 'scheduledRun',

  steer: 'agentSteer',
  prompt: 'agentPrompt',
  takeBackPrompt: 'agentTakeBack',
  findPrompt: 'agentFindPrompt',
  compact: 'agentCompact',
  queuePrompt: 'agentQueuePush',
  getStatus: 'agentGetStatus',
  resolveAskTool: 'askToolResolve',
  enhancePrompt: 'promptEnhance',
  speechTranscribe: 'speechTranscribe',
  speechSynthesize: 'speechSynthesize',
  resolvePermission: 'toolResolvePermission',
  resolvePlan: 'plansResolve',

  confirmLoadDevPlugin: 'pluginLoadDevConfirm',
  confirmPluginInstall: 'pluginInstallConfirm',
  reloadPlugin: 'pluginReload',
  confirmReloadPlugin: 'pluginReloadConfirm',
  enablePlugin: 'pluginEnable',
  disablePlugin: 'pluginDisable',
  uninstallPlugin: 'pluginUninstall',
  getPluginSettings: 'pluginSettingsGet',
  openPluginPanel: 'pluginOpenPanel',
  pluginViewSetBounds: 'pluginViewSetBounds',
  runExtensionCommand: 'extensionsCommandRun',
  respondExtensionPrompt: 'extensionsUiRespond',

  listMcpServers: 'mcpList',
  upsertMcpServer: 'mcpUpsert',
  transferMcpServer: 'mcpTransfer',
  cancelMcpOAuth: 'mcpOauthCancel',
  runExternalMcpImport: 'mcpImportRun',
  listUserSkills: 'skillList',
  createUserSkill: 'skillCreate',
  importUserSkill: 'skillImport',
  runExternalSkillsImport: 'skillImportRun',
  transferUserSkill: 'skillTransfer',
  listUserSubagents: 'subagentList',
  createUserSubagent: 'subagentCreate',
  readUserSubagent: 'subagentRead',
  removeUserSubagent: 'subagentRemove',
  revealSubagent: 'subagentReveal',
  marketGetDetail: 'marketGetDetail',
  marketInstall: 'marketInstall',
  searchCommands: 'commandPaletteSearch',
  executeCommand: 'commandPaletteExecute',

  workspaceReviewRollback: 'workspaceReviewRollback',
  browserSetBounds: 'browserSetBounds',
  getTokenUsageHistory: 'statsGetTokenUsageHistory',
  setTraySessionPreferences: 'traySetSessionPreferences',
  pairRemoteHost: 'remoteHostPair',
  bootstrapRemoteHost: 'remoteHostBootstrap',
} as const satisfies Record<string, RequestKey>;

/**
 * The wide shape that both tables fit. `members` works with this one, while the mapped types below
 * work with the exact type of each table.
 */
type Table = Record<string, RequestKey>;
/**
 * Turns each entry into a function without parameters that answers what its own request answers:
 * `listProviders` becomes `() => Promise<RequestAnswer<'providersList'>>`.
 */
type Bare<Names extends Table> = {
  [Name in keyof Names]: () => Promise<RequestAnswer<Names[Name]>>;
};
/**
 * Keeps the first argument of a request and whether it is required. A required one, as in `[X]`,
 * matches the first branch. An optional one, as in `[X?]`, does not, because that tuple may be
 * empty, so the second branch makes the argument optional as well. Arguments after the first are
 * dropped, so a request that needs two does not belong in `PASSED_ON`.
 */
type FirstOf<Args extends unknown[]> = Args extends [infer First, ...unknown[]]
  ? [argument: First]
  : [argument?: Args[0]];
/**
 * A rest parameter typed as a tuple of one reads to callers as a single ordinary parameter.
 * `deleteSession` thus takes exactly what `sessionDelete` declares first.
 */
type PassedOn<Names extends Table> = {
  [Name in keyof Names]: (
    ...args: FirstOf<RequestArgs<Names[Name]>>
  ) => Promise<RequestAnswer<Names[Name]>>;
};

/**
 * `invoke` ties its arguments to one key, but inside the loop the key may be any of them, so the
 * compiler cannot match the two. This looser form is for that call only; callers are still checked
 * through `Bare` and `PassedOn`.
 */
type PlainInvoke = (key: RequestKey, ...args: unknown[]) => Promise<unknown>;

/** Only so many arguments pass as the request takes: members also serve as event handlers. */
function members(names: Table, count: number): Record<string, unknown> {
  // Each function closes over its own key and cuts its arguments at the time of the call. With a
  // count of 0, `quitApp(event)` slices to an empty list and sends no argument. With a count of 1,
  // `deleteSession(request, event)` sends `request` alone, and a call without arguments sends
  // none. The bridge is looked up by `invoke` at each call, so building the members does not need
  // it yet.
  return Object.fromEntries(
    Object.entries(names).map(([name, key]) => [
      name,
      (...args: unknown[]) => (invoke as PlainInvoke)(key, ...args.slice(0, count)),
    ]),
  );
}

/**
 * The casts are not checked against the counts, so each pair has to be kept in step: 0 with
 * `Bare`, 1 with `PassedOn`. With 0 in the second line everything would still compile, but the
 * payloads would be dropped. A name that stood in both tables would come from the second.
 */
export const plainRequests = {
  ...(members(BARE, 0) as Bare<typeof BARE>),
  ...(members(PASSED_ON, 1) as PassedOn<typeof PASSED_ON>),
};
