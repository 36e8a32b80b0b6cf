/*
 * Wires the long-lived services of the main process to one another and hands them out as one
 * object. State, events and the list of ending tasks come first, then network, account, windows,
 * turns, requests, phone and plugins, taking earlier results as arguments. Where two services need
 * each other, the earlier one gets a closure over a `const` declared further down. Such a closure
 * may run only after `buildParts` has passed that declaration; before that it throws a
 * ReferenceError. What needs an orderly end registers a task in `ends` close to where it is built.
 */
import { join } from 'node:path';
import {
  type Account,
  createAccount,
  createPaymentWindow,
  createReportingService,
  type ReportingService,
} from '#main/account';
import { createSessionLaunchRuntime, type SessionLaunchRuntime } from '#main/agent';
import type { BrowserHost } from '#main/browser';
import type { ChildrenState } from '#main/children';
import { type Contributions, createContributions } from '#main/contributions';
import { createMcpControlController, type DesktopControl } from '#main/control';
import {
  type Backends,
  createBackends,
  createEnds,
  createMainEvents,
  createMainProcessState,
  createRegistrar,
  createSendToRenderer,
  createSessionProjects,
  type Ends,
  type InvokeInternal,
  type IpcRegistrar,
  type MainEvents,
  type MainProcessState,
  type SendToRenderer,
  type SessionProjects,
  tellPage,
} from '#main/core';
import type { McpOAuthManager, UserMcpRuntime } from '#main/mcp';
import { createNetwork, type Network, standInsAt } from '#main/network';
import { createPhoneConnection, findConnector, type PhoneConnection } from '#main/phone';
import {
  type AgentExtensionBridge,
  createAgentExtensionBridge,
  createDock,
  type InstalledPlugins,
  type PluginRuntime,
  type PluginStart,
} from '#main/plugins';
import { createInstructions, type Instructions } from '#main/prompts';
import {
  createProviderCatalogRuntime,
  createVendorOAuth,
  ModelsDevCatalog,
  type ProviderCatalogRuntime,
  type VendorOAuth,
} from '#main/providers';
import { createRemoteHostsBoot, type RemoteHostsBoot } from '#main/remote';
import { createScheduledRunner, type ScheduledRunner } from '#main/scheduled';
import { listReadyPluginModels } from '#main/sessions';
import { createSettingsFollower, type FollowSettings } from '#main/settings';
import { createDesktopShell, createSafeOpenExternal, type DesktopShell } from '#main/shell';
import { createBuiltinSkills } from '#main/skills';
import { AppUpdaterController } from '#main/updates';
import {
  createVoiceService,
  type PrepareTranscriber,
  platformVoiceAuthorization,
  type VoiceService,
} from '#main/voice';
import {
  type CommandPalette,
  type ComposerCommandService,
  createCommandPalette,
  createComposerCommandService,
} from '#main/workspace';
import { APP_NAME, APP_VERSION } from '#shared/app';
import type { RequestKey } from '#shared/ipc';
import { captureOf } from './automation.ts';
import { composeBrowser } from './browser.ts';
import { type CurrentWorkspace, createCurrentWorkspace } from './current-workspace.ts';
import { createSidecarEquipment, DESKTOP_TOOLS } from './desktop-tools.ts';
import type { Foundation } from './foundation.ts';
import { composeMcp } from './mcp.ts';
import type { PluginDesktop } from './plugin-desktop.ts';
import type { PluginSurfaces } from './plugin-surfaces.ts';
import { composePlugins } from './plugins.ts';
import { composeTurns, type Turns } from './turns.ts';

/** The parts of the application that its start and its requests work with. */
export interface Parts {
  /** State that changes while the application runs. */
  state: MainProcessState;
  /** The programs that run now, for who has to end or watch them. */
  children: ChildrenState;
  backends: Backends;
  /** How everybody hears of what happens. */
  events: MainEvents;
  /** Tasks that must end before the process may. */
  ends: Ends;
  /**
   * The replacement from `WithoutWindow` if one was given. Services receive this function when
   * they are built, so the choice holds for the whole process.
   */
  sendToRenderer: SendToRenderer;
  safeOpenExternal(url: string): Promise<void>;

  /** Windows, tray, menus and shortcuts. */
  desktopShell: DesktopShell;
  network: Network;
  updater: AppUpdaterController;
  followSettings: FollowSettings;
  workspace: CurrentWorkspace;
  composer: ComposerCommandService;
  palette: CommandPalette;
  sessionProjects: SessionProjects;

  modelsDevCatalog: ModelsDevCatalog;
  providers: ProviderCatalogRuntime;
  vendorOAuth: VendorOAuth;
  instructions: Instructions;
  launch: SessionLaunchRuntime;
  turns: Turns;
  scheduledRunner: ScheduledRunner;

  /**
   * The own account, with the members of `WithoutWindow.account` laid over it when there is a
   * replacement.
   */
  account: Account;
  reporting: ReportingService;
  voiceService: VoiceService;
  phone: PhoneConnection;
  plugins: PluginRuntime;
  agentExtensions: AgentExtensionBridge;
  /** The user's plugins, whether they run or not. */
  installed: InstalledPlugins;
  /**
   * Session launches wait for its `ready()`, and turns read its `list()`, both through closures
   * because it is built after them.
   */
  pluginStart: PluginStart;
  /** The window and the desktop, as plugins may use them. */
  pluginDesktop: PluginDesktop;
  /** The panels and views of plugins. */
  surfaces: PluginSurfaces;
  browserHost: BrowserHost;
  contributions: Contributions;
  userMcp: UserMcpRuntime;
  mcpOAuth: McpOAuthManager;
  remoteHosts: RemoteHostsBoot;

  registrar: IpcRegistrar;
  /** Does what a request does, inside this process. */
  invokeInternal: InvokeInternal;
  /** The way on which plugins and outside agents do so. */
  desktopControl: DesktopControl;
  /** The requests that nobody answers so far. */
  missingRequests(): RequestKey[];
}

/**
 * Replacements for a main process without a window, whose sessions are shown on another machine.
 */
export interface WithoutWindow {
  /** Takes the place of the page. */
  sendToRenderer: SendToRenderer;
  /** An account without sign-in. */
  account(backends: Backends): Pick<Account, 'assertChatAccount' | 'prepare'>;
}

/**
 * Builds everything that lives as long as the process, once, in the order in which one thing needs
 * another. Each gets what it uses and no more. Children and windows come and go later, so they are
 * asked for at the moment of use.
 */
export function buildParts(foundation: Foundation, withoutWindow?: WithoutWindow): Parts {
  const { shell, env, dataDir, logger, files, isDevelopmentBuild } = foundation;

  // State, events, and the order in which all ends.
  const state = createMainProcessState(shell.theme.isDark);
  // Both entries begin as null. `backends` and `turns` are given this same object, so a change has
  // to be made in place: a new object in this variable would not reach them.
  const children: ChildrenState = { host: null, sidecar: null };
  const backends = createBackends(children);
  const events = createMainEvents();
  const ends = createEnds(logger);
  const contributions = createContributions();
  // Chosen before any service is handed a sender, so none can end up with the page's while the
  // others use the replacement.
  const sendToRenderer = withoutWindow?.sendToRenderer ?? createSendToRenderer(state);
  // Several tasks further down carry the same label, so it names a stage of ending and is no
  // unique key.
  ends.add('withdrawing from the desktop', () => shell.shortcuts.unregisterAll());

  const safeOpenExternal = createSafeOpenExternal(shell.system, logger);
  // The service address from the environment counts only in a development build. Otherwise
  // `standInsAt` gets undefined, whatever the variable holds.
  const network = createNetwork({
    backends,
    sendToRenderer,
    env,
    sessions: shell.sessions,
    standInFor: standInsAt(isDevelopmentBuild ? env.TESSARY_SERVICE_URL : undefined),
  });
  const updater = new AppUpdaterController({
    logger,
    sendToRenderer,
    backends,
    isPackaged: !isDevelopmentBuild,
    // A getter, because the locale in `state` can change after the updater is built. A plain value
    // would keep the one from the start.
    getLocale: () => state.updaterLocale,
    safeOpenExternal,
  });
  ends.add('withdrawing from the desktop', () => updater.dispose());

  // Areas that bring their own tools and pages.
  const agentExtensions = createAgentExtensionBridge({
    contributions,
    events,
    logger,
    sendToRenderer,
    // Tests for both null and destroyed, since a reference in `state` can outlast the window it
    // points to.
    hasRenderer: () => state.mainWindow !== null && !state.mainWindow.isDestroyed,
  });
  const { userMcp, mcpOAuth } = composeMcp({
    backends,
    logger,
    state,
    network,
    safeOpenExternal,
    sendToRenderer,
    events,
    ends,
    // `workspace` is declared further down, so this may be called only once that line has run. It
    // counts the tools whose plugin is active in the project: of five listed tools, two of them
    // from a plugin that is inactive there, it returns 3. A null `projectPath` is passed on as
    // undefined.
    countPluginTools: (projectPath) =>
      contributions
        .list('tools')
        .filter(({ pluginId }) =>
          workspace.pluginActiveInProject(pluginId, projectPath ?? undefined),
        ).length,
  });
  const remoteHosts = createRemoteHostsBoot({
    dataDir,
    encryption: shell.keyStore,
    events,
    sendToRenderer,
    clientInfo: { name: APP_NAME, version: APP_VERSION },
    getLocale: () => state.updaterLocale,
    log: (level, message, data) => logger.app('runtime', level, message, { data }),
  });
  ends.add('ending the back ends', () => remoteHosts.closeAll());
  const workspace = createCurrentWorkspace({ backends, contributions, events });
  const sessionProjects = createSessionProjects(backends);
  const dock = createDock();
  const browserHost = composeBrowser({
    shell,
    events,
    state,
    dock,
    contributions,
    backends,
    logger,
    dataDir,
    sendToRenderer,
    safeOpenExternal,
    projectOfSession: sessionProjects.of,
    currentWorkspacePath: workspace.currentWorkspacePath,
  });
  const reporting = createReportingService({ events });
  ends.add('withdrawing from the desktop', () => reporting.dispose());
  const ownAccount = createAccount({
    backends,
    logger,
    env,
    clipboard: shell.clipboard,
    reporting,
    paymentWindow: createPaymentWindow({
      windows: shell.windows,
      sessions: shell.sessions,
      // A getter as well: the main window can come and go after the account is built.
      owner: () => state.mainWindow,
    }),
    // Voice, phone and turns are all built further down, so this may run only after `buildParts`
    // is past them. Voice and phone are told to stop without waiting, while clearing the sessions
    // is awaited, so a failure there reaches the caller.
    async endAccountWork() {
      voiceService.cancel();
      phone.link.disconnect();
      await turns.chat.clearAccountSessions();
    },
  });
  // The replacement is spread last, so its `assertChatAccount` and `prepare` win. Without one,
  // spreading undefined adds nothing. The remaining members, such as `paymentWindow`, come from
  // the own account either way, which the ending task below relies on.
  const account = { ...ownAccount, ...withoutWindow?.account(backends) };
  ends.add('withdrawing from the desktop', () => account.paymentWindow.close());
  // Taken from the merged object and not from `ownAccount`, so that voice and phone apply the
  // replacement's check when there is one.
  const { assertChatAccount } = account;
  const prepareTranscriber: PrepareTranscriber = platformVoiceAuthorization({
    backends,
    assertChatAccount,
  });
  const voiceService = createVoiceService({
    microphone: shell.microphone,
    backends,
    prepareTranscriber,
    getMainWindow: () => state.mainWindow,
  });
  ends.add('withdrawing from the desktop', () => voiceService.cancel());

  // Built before `turns`, which takes it as an argument. What it needs from the turns in return is
  // therefore reached through callbacks that read `turns` when they are called.
  const desktopShell = createDesktopShell({
    shell,
    state,
    dataDir,
    isDevelopmentBuild,
    renderer: files.renderer,
    logger,
    backends,
    events,
    ends,
    getRunningSessionIds: () => turns.coordination.activeTurns.keys(),
    getRemoteSessions: remoteHosts.sessions,
    // A page that has just loaded missed what was sent before, so three sources bring it up to
    // date. The first is not awaited, and the other two don't depend on its being finished.
    onPageReady() {
      void turns.pageCatchUp.tellNewPage();
      remoteHosts.tellNewPage();
      agentExtensions.showPrompts();
    },
    sendToRenderer,
    safeOpenExternal,
    // Wrapped in an arrow function because the updater is a class instance: the bare method would
    // lose its `this`.
    refreshReleaseNotes: () => updater.refreshReleaseNotes(),
    contributions,
    capture: captureOf(env, { dataDir, state, quit: () => shell.application.quit() }),
    env,
  });

  // The equipment of a turn: model, key, instructions, tools.
  const builtinSkills = createBuiltinSkills(join(files.resourcesPath, 'skills'));
  const modelsDevCatalog = new ModelsDevCatalog({
    catalogPath: join(files.resourcesPath, 'models', 'catalog.json'),
    fetchPublic: network.fetchPublic,
  });
  const vendorOAuth = createVendorOAuth();
  const providers = createProviderCatalogRuntime(backends, modelsDevCatalog);
  const instructions = createInstructions();
  const launch = createSessionLaunchRuntime({
    backends,
    logger,
    dataDir,
    modelsDevCatalog,
    providers,
    instructions,
    userMcp,
    contributions,
    builtinSkills,
    desktopTools: DESKTOP_TOOLS,
    sessionProjects,
    pluginActiveInProject: workspace.pluginActiveInProject,
    currentWorkspacePath: workspace.currentWorkspacePath,
    // `composePlugins` needs `launch`, and `launch` has to wait for the plugins. Reading
    // `pluginStart` only inside this function breaks the circle.
    untilPluginsStarted: () => pluginStart.ready(),
  });
  const { pluginActiveInProject } = workspace;
  // One set of sources for the composer and the command palette, so both draw on the same
  // contributions and judge by the same rule whether a plugin is active in a project.
  const commandSources = { contributions, pluginActiveInProject, agentExtensions };
  const composer = createComposerCommandService({
    logger,
    listSkills: launch.listSkills,
    ...commandSources,
  });
  const equipSidecar = createSidecarEquipment({
    backends,
    // The bridge belongs to `turns`, which in turn takes `equipSidecar` as an argument. It can be
    // fetched only after `composeTurns` has returned.
    getAgentHostBridge: () => turns.agentHostBridge,
    logger,
    dataDir,
    network,
    mediaScript: join(files.resourcesPath, 'skills', 'tessary', 'scripts', 'desktop.py'),
    events,
    sendToRenderer,
    instructions,
    providers,
    vendorOAuth,
    extensions: launch,
    builtinSkills,
    agentExtensions,
    contributions,
    // Waits for the loading to end, so a failure reaches the caller, but drops the result because
    // the caller is promised no value.
    loadNewPlugin: async (path) => void (await installed.loadDev(path, 'scaffold')),
    sessionProjects,
    pluginActiveInProject: workspace.pluginActiveInProject,
    browserHost,
  });

  const turns = composeTurns({
    explainArguments: browserHost.explainArguments,
    state,
    children,
    backends,
    events,
    ends,
    sendToRenderer,
    env,
    dataDir,
    folders: files,
    logger,
    desktopShell,
    network,
    workspace,
    composer,
    sessionProjects,
    launch,
    equipSidecar,
    account,
    reporting,
    contributions,
    // Plugins are composed after the turns, since the desktop control they receive is built on
    // `turns.collaboration`. This getter and the next one throw if they are called while
    // `composeTurns` is still running.
    getPlugins: () => plugins,
    listPlugins: () => pluginStart.list(),
    agentExtensions,
    userMcp,
    listReadyPluginModels,
  });

  // Everything that acts through `invokeInternal` has to be built after this: desktop control,
  // phone, scheduled runner and, by way of desktop control, the plugins.
  const { registrar, invokeInternal, missing } = createRegistrar({
    requests: shell.requests,
    getMainWindow: () => state.mainWindow,
    getLauncherWindow: () => state.pluginLauncherWindow,
    getBackendRouter: () => remoteHosts.router,
    // Looked up when asked and not copied now, because the back ends may begin to start after the
    // registrar is made.
    untilStarted: () => state.backendsStarting,
  });
  const desktopControl = createMcpControlController({
    invokeInternal,
    collaboration: turns.collaboration,
    tellWindow: (change) => sendToRenderer('sessionsChanged', change),
  });

  // Its place is fixed from two sides: it needs `invokeInternal` from the registrar, while
  // `endAccountWork` above refers to it by name. As with the network, the connector from the
  // environment is considered only in a development build.
  const phone = createPhoneConnection({
    voiceThread: join(files.programPath, 'phone-voice-thread.mjs'),
    connector: findConnector({
      development: isDevelopmentBuild ? env.TESSARY_PHONE_CONNECTOR : undefined,
      resourcesPath: files.resourcesPath,
    }),
    dataDir,
    backends,
    logger,
    events,
    invoke: invokeInternal,
    assertChatAccount,
    prepareTranscriber,
    getLocale: () => state.updaterLocale,
  });
  ends.add('withdrawing from the desktop', () => phone.link.disconnect());

  // Plugins can use nearly everything, and what they add is read in `contributions`.
  const { plugins, pluginDesktop, surfaces, installed, pluginStart } = composePlugins({
    shell,
    network,
    workspace,
    sessionProjects,
    hostEntry: files.pluginHost,
    bridgePath: files.pluginPageBridge,
    dock,
    dataDir,
    logger,
    backends,
    launch,
    desktopShell,
    state,
    ends,
    sendToRenderer,
    safeOpenExternal,
    contributions,
    browser: browserHost,
    desktopControl,
    events,
  });

  // Nobody awaits this listener, so a failed reconfiguration is swallowed; otherwise it would
  // become an unhandled rejection.
  network.onSystemProxiesChanged(() => void turns.reconfigureSidecar().catch(() => {}));

  // The page comes last: what it asks when it hears of something finds all others up to date.
  tellPage(events, sendToRenderer);

  const scheduledRunner = createScheduledRunner({
    backends,
    // A task that is due takes the same internal way as other requests, so `scheduledExecute` must
    // have its handler by the time the first one runs.
    execute: (id) => invokeInternal('scheduledExecute', id, true),
    logger,
  });
  ends.add('withdrawing from the desktop', () => scheduledRunner.stop());

  // The settings follower and the palette are made in place because nothing above uses them. The
  // follower gets the same `reconfigureSidecar` that the proxy listener calls, so both kinds of
  // change take one path to the sidecar.
  return {
    state,
    children,
    backends,
    events,
    ends,
    sendToRenderer,
    safeOpenExternal,
    desktopShell,
    network,
    updater,
    followSettings: createSettingsFollower({
      desktopShell,
      applyNetworkProxyFromAppSettings: network.applyNetworkProxyFromAppSettings,
      reconfigureSidecar: turns.reconfigureSidecar,
    }),
    workspace,
    composer,
    palette: createCommandPalette(commandSources),
    sessionProjects,
    modelsDevCatalog,
    providers,
    vendorOAuth,
    instructions,
    launch,
    turns,
    scheduledRunner,
    account,
    reporting,
    voiceService,
    phone,
    plugins,
    agentExtensions,
    installed,
    pluginStart,
    pluginDesktop,
    surfaces,
    browserHost,
    contributions,
    userMcp,
    mcpOAuth,
    remoteHosts,
    registrar,
    invokeInternal,
    desktopControl,
    missingRequests: missing,
  };
}
