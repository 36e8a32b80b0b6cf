/*
 * Builds the parts of the main process in one pass and returns the handle by which they are
 * started and watched. Identity, data folder and instance lock come first, since logs and crash
 * reports need the folder. Then come the shared state, the services and the turns, which take most
 * of the others. Some closures, such as the event observers and the lifecycle's view of running
 * sessions, name constants declared further down; they work only because they run after those are
 * set. Requests get their handlers, and the back ends boot, only in start.
 */
import { join } from 'node:path';
import process from 'node:process';
import { assertChatAccount } from '#main/account';
import {
  createSessionLaunchRuntime,
  createSidecarEquipment,
  previewWithoutBrowser,
  registerAgentIpc,
  registerErrandIpc,
} from '#main/agent';
import { resolveSessionMessageInput } from '#main/agent-host';
import { createSafeOpenExternal, registerAppIpc, registerDiagnosticsIpc } from '#main/application';
import type { ChildrenState } from '#main/children';
import {
  createMainProcessState,
  createRegistrar,
  createSendToRenderer,
  requireHost,
  resolveDataDir,
} from '#main/core';
import { reportPreviousCrashDumps, startCrashReporter } from '#main/diagnostics';
import { ignoreBrokenStdio, installMainProcessErrorHandlers, Logger } from '#main/log';
import { createUserMcpRuntime } from '#main/mcp';
import { createNetwork } from '#main/network';
import { registerNotificationIpc } from '#main/notifications';
import { createAgentExtensions, createPluginServices } from '#main/plugins';
import { createErrands, createInstructions, createOneShot } from '#main/prompts';
import {
  createProviderCatalogRuntime,
  createVendorOAuth,
  ModelsDevCatalog,
  provideDevelopmentService,
  registerProviderIpc,
} from '#main/providers';
import { createRemoteHosts } from '#main/remote';
import { createScheduledRunner, registerScheduledIpc } from '#main/scheduled';
import { registerConfigSyncIpc, registerSettingsIpc } from '#main/settings';
import {
  createApplicationLifecycle,
  ensurePortableDesktopShortcut,
  readCloseBehavior,
} from '#main/shell';
import { createBuiltinSkills } from '#main/skills';
import { AppUpdaterController } from '#main/updates';
import type { Shell } from '#platform';
import { APP_ID, APP_NAME } from '#shared/app';
import type { AgentEventEnvelope } from '#shared/chat';
import type { PlanChange } from '#shared/host';
import { IPC } from '#shared/ipc';
import { createCurrentWorkspace } from './current-workspace.ts';
import { bundledFiles } from './folders.ts';
import { registerLaterRequests } from './requests.ts';
import { settleRunningTurnsForQuit } from './settle-turns.ts';
import { registerShutdownHandlers } from './shutdown.ts';
import { type BootReport, registerApplicationActivation, startUp } from './start-up.ts';
import { composeTurns } from './turns.ts';

export interface ApplicationOptions {
  shell: Shell;
  /** The folder that the build writes. */
  programs: string;
  env: NodeJS.ProcessEnv;
}

/**
 * Puts the application together and starts it. Everything is built here once, in the order in
 * which one thing needs another, and each gets only what it uses. Children and windows come and go
 * later, so they are asked for at the moment of use.
 */
export function createApplication({ shell, programs, env }: ApplicationOptions) {
  ignoreBrokenStdio();
  // Has no emit for now, because the logger needs the data folder, which is not known yet. The
  // second call, once the logger exists, supplies it.
  installMainProcessErrorHandlers();

  // Who we are, and where our files lie.
  const { application } = shell;
  // Only the exact value '1' counts, so 'true' in a packaged application is still an ordinary
  // build.
  const isDevelopmentBuild = env.WEXA_DESKTOP_DEV === '1' || !application.isPackaged;
  const files = bundledFiles(programs, application.resourcesPath, env);
  // Has to be read before the variable is overwritten below, after which it would no longer tell a
  // chosen folder from the default. A value of blanks counts as none.
  const hasOwnDataDir = Boolean(env.WEXA_DESKTOP_DATA_DIR?.trim());
  const dataDir = resolveDataDir({
    override: env.WEXA_DESKTOP_DATA_DIR,
    development: isDevelopmentBuild,
    home: application.folder('home'),
  });
  // Parts that get env later, such as the updater and the lifecycle, thus see the resolved folder
  // and not the raw setting.
  env.WEXA_DESKTOP_DATA_DIR = dataDir;
  application.setName(APP_NAME);
  // A folder given on the command line stands. Otherwise it must be set before the lock is
  // requested.
  if (!application.hasSwitch('user-data-dir')) {
    // The lock belongs to this folder, so a data folder of its own needs one as well.
    const ordinary = isDevelopmentBuild ? 'Wexa-Desktop Dev' : 'Wexa-Desktop';
    // With the data folder set to /tmp/w this is /tmp/w/shell; without one, a development build
    // gets 'Wexa-Desktop Dev' under the application data.
    application.setFolder(
      'userData',
      hasOwnDataDir
        ? join(dataDir, 'shell')
        : join(application.folder('applicationData'), ordinary),
    );
  }
  if (process.platform === 'win32') application.setUserModelId(APP_ID);
  const hasSingleInstanceLock = application.requestSingleInstanceLock();
  // The call does not end this function: the rest is still built, while hasSingleInstanceLock
  // keeps start from doing anything and is passed on to the shutdown handlers.
  if (!hasSingleInstanceLock) application.quit();

  const logger = new Logger({
    dataDir,
    minLevel: isDevelopmentBuild ? 'debug' : 'info',
    mirrorConsole: false,
  });
  installMainProcessErrorHandlers({
    emit: ({ message, code, recoverable, detail }) =>
      logger.app('runtime', 'error', message, { code, data: { recoverable, detail } }),
  });

  startCrashReporter({ application, crashReporter: shell.crashReporter, dataDir, logger });

  // What changes while the application runs, and how the rest hears of it.
  const state = createMainProcessState(shell.theme.isDark);
  // Handed to composeTurns as this very object, so a child put in later is seen by getHost and the
  // shutdown steps.
  const children: ChildrenState = { host: null, sidecar: null };
  const getHost = () => children.host;
  /** Who else follows the agent besides the page. */
  const agentWatchers = new Set<(envelope: AgentEventEnvelope) => void>();
  // The observers name lifecycle and turns, which are declared further down. An event sent before
  // both exist would throw, so nothing built in between may send one while it is being
  // constructed.
  const sendToRenderer = createSendToRenderer({
    state,
    observers: [
      (channel, payload) => lifecycle.observeEvent(channel, payload),
      (channel, payload) => {
        if (channel === IPC.event.plansChanged) {
          turns.plansChanged((payload as PlanChange).sessionId);
        } else if (channel === IPC.event.agentMessage) {
          for (const watch of agentWatchers) watch(payload as AgentEventEnvelope);
        }
      },
    ],
  });
  const safeOpenExternal = createSafeOpenExternal(shell.system, logger);
  // isPackaged follows the development flag here: a packaged application run with
  // WEXA_DESKTOP_DEV=1 counts as unpackaged for the updater, while the desktop shortcut goes by
  // application.isPackaged itself.
  const updater = new AppUpdaterController({
    logger,
    sendToRenderer,
    getHost,
    isPackaged: !isDevelopmentBuild,
    getLocale: () => state.updaterLocale,
    safeOpenExternal,
    env,
  });
  const network = createNetwork({ sendToRenderer, env, sessions: shell.sessions });

  // Areas that bring their own tools and pages.
  const { plugins, surfaces } = createPluginServices();
  const agentExtensions = createAgentExtensions();
  const userMcp = createUserMcpRuntime();
  const remoteHosts = createRemoteHosts();
  const workspace = createCurrentWorkspace({ getHost, plugins, surfaces });
  const builtinSkills = createBuiltinSkills();
  /** Session to the project that its turns work in. */
  const sessionProjects = new Map<string, string>();

  const lifecycle = createApplicationLifecycle({
    shell,
    state,
    dataDir,
    isDevelopmentBuild,
    renderer: files.renderer,
    logger,
    getHost,
    getRunningSessionIds: () => turns.coordination.activeTurns.keys(),
    sendToRenderer,
    safeOpenExternal,
    refreshReleaseNotes: () => updater.refreshReleaseNotes(),
    plugins,
    broadcastPluginPanelEvent: surfaces.broadcast,
    browserHost: { setWindow() {}, disposeGuest() {} },
    pluginViews: { setWindow() {} },
    env,
  });

  // What a turn needs: a model, a key, instructions, tools.
  const modelsDevCatalog = new ModelsDevCatalog({
    catalogPath: join(files.resourcesPath, 'models', 'catalog.json'),
    fetchPublic: network.fetchPublic,
  });
  const vendorOAuth = createVendorOAuth();
  const providers = createProviderCatalogRuntime(getHost, modelsDevCatalog);
  const instructions = createInstructions();
  const launch = createSessionLaunchRuntime({
    ...workspace,
    getHost,
    logger,
    dataDir,
    modelsDevCatalog,
    providers,
    instructions,
    userMcp,
    plugins,
    builtinSkills,
    sessionProjects,
  });

  const { registrar, invokeInternal, missing } = createRegistrar({
    requests: shell.requests,
    getMainWindow: () => state.mainWindow,
    getLauncherWindow: () => state.pluginLauncherWindow,
    getRouter: () => remoteHosts.router,
    observe: lifecycle.observeInvoke,
  });

  const turns = composeTurns({
    ...workspace,
    ...launch,
    ...network,
    state,
    children,
    dataDir,
    folders: files,
    logger,
    sendToRenderer,
    invokeInternal,
    sessionProjects,
    plugins,
    surfaces,
    userMcp,
    togglePluginLauncher: lifecycle.togglePluginLauncher,
    onHandshake: lifecycle.tellHostLauncherBinding,
    listReadyPluginModels: () => [],
    equipSidecar: createSidecarEquipment({
      ...workspace,
      ...network,
      getHost,
      // turns is still being assigned while this object is built, so the bridge can only be looked
      // up when it is used; an eager read would throw.
      getAgentHostBridge: () => turns.backends.getAgentHostBridge(),
      logger,
      dataDir,
      sendToRenderer,
      instructions,
      providers,
      vendorOAuth,
      extensions: launch,
      builtinSkills,
      agentExtensions,
      plugins,
      sessionProjects,
      previewWorkspaceFile: previewWithoutBrowser,
    }),
  });

  function registerRequests(): void {
    // A name found in both turns and turns.backends is taken from the backends, and the names
    // listed after them win over both.
    const common = {
      ...turns,
      ...turns.backends,
      registrar,
      invokeInternal,
      sendToRenderer,
      logger,
      state,
      assertChatAccount,
    };
    lifecycle.registerIpc(registrar);
    // Looks the host up for each request, since it may have come, gone or been replaced after the
    // registration.
    registrar.handle('sessionCreate', (request) =>
      requireHost(getHost).call('session.create', request),
    );
    registerAppIpc({
      ...common,
      application,
      togglePluginLauncher: lifecycle.togglePluginLauncher,
      safeOpenExternal,
      updater,
      globalInstructionPath: instructions.globalInstructionPath,
    });
    registerDiagnosticsIpc({ ...common, system: shell.system, dataDir });
    registerNotificationIpc({ ...common, notifications: shell.notifications });
    registerSettingsIpc({
      ...common,
      ...network,
      lifecycle,
      setUpdatePreference: (preference) => updater.setPreference(preference),
      reconfigureSidecar: turns.reconfigureSidecar,
      resolveEffectiveCommandShell: launch.resolveEffectiveCommandShell,
    });
    registerConfigSyncIpc(common);
    registerScheduledIpc({
      ...common,
      scheduledRuns: turns.coordination.scheduledRuns,
      isQuitting: () => state.quitting,
    });
    registerProviderIpc({ ...common, providers, modelsDevCatalog, vendorOAuth });
    registerErrandIpc({ ...common, ...launch, errands: createErrands(createOneShot()) });
    registerAgentIpc({
      ...common,
      ...launch,
      dataDir,
      resolveSessionMessageInput,
      agentExtensions,
      // One cancellation has to reach both sources of tools. User MCP calls are not told the
      // reason.
      cancelSessionTools(sessionId, reason) {
        plugins.cancelSessionTools(sessionId, reason);
        userMcp.cancelSessionCalls(sessionId);
      },
      bindReportingTurn() {},
      optionalWorkspaceRoot: async () => workspace.getCurrentWorkspacePath(),
      buildComposerCommands: async () => [],
      expandTemplate: async () => undefined,
    });
    // Stays last: missing() is asked here, after the registrations above, so that it can take them
    // into account.
    registerLaterRequests(registrar, missing());
  }

  const scheduledRunner = createScheduledRunner({ getHost, invokeInternal, logger });

  registerApplicationActivation(application, lifecycle, state);
  registerShutdownHandlers({
    application,
    state,
    hasSingleInstanceLock,
    env,
    logger,
    isInstallingUpdate: () => updater.isInstallingUpdate(),
    confirmQuitDialog: lifecycle.confirmQuitDialog,
    withdraw() {
      scheduledRunner.stop();
      updater.dispose();
      lifecycle.disposePowerSaveBlockers();
      state.tray?.destroy();
      // Cleared because state is shared: nobody may reach for the tray once it is destroyed.
      state.tray = null;
      shell.shortcuts.unregisterAll();
    },
    steps: [
      {
        name: 'settling running turns',
        // Has to come before the back ends are ended, because aborting goes through the sidecar
        // and flushing the outbox through the host.
        run: () =>
          settleRunningTurnsForQuit({
            activeTurns: turns.coordination.activeTurns,
            // Without a sidecar this resolves to undefined, so there is nothing to abort and no
            // failure.
            abort: async (sessionId) => children.sidecar?.call('agent.abort', { sessionId }),
            saveSnapshots: () => turns.inflightCheckpointer.flushAll(),
            outbox: {
              flush: () => turns.persistenceOutbox.flush(getHost),
              size: () => turns.persistenceOutbox.size(),
            },
            logger,
          }),
      },
      { name: 'closing plugin surfaces', run: () => surfaces.closeAll() },
      {
        name: 'ending the back ends',
        async run() {
          // The checkpointer and the outbox are disposed of first, before the host and the sidecar
          // are told to end.
          turns.inflightCheckpointer.dispose();
          turns.persistenceOutbox.dispose();
          // Building the list starts all the endings at once. A child that is not there adds
          // undefined, which counts as settled.
          const endings = [
            children.host?.dispose(),
            children.sidecar?.dispose(),
            plugins.disposeAll(),
            userMcp.disposeAll(),
            remoteHosts.closeAll(),
          ];
          // One ending that rejects does not cut short the wait for the others.
          await Promise.allSettled(endings);
        },
      },
    ],
  });

  return {
    state,
    dataDir,
    logger,
    lifecycle,
    sendToRenderer,
    invokeInternal,
    getHost,

    /** Every event of the agent, until the returned function is called. */
    onAgentEvent(watch: (envelope: AgentEventEnvelope) => void): () => void {
      // The same function added twice is kept once, so the first release ends both subscriptions.
      agentWatchers.add(watch);
      return () => agentWatchers.delete(watch);
    },

    /**
     * Settles when the window stands; `onBooted` is told a moment later how the start went. A
     * second instance starts nothing.
     */
    async start(onBooted: (report: BootReport) => void = () => {}): Promise<void> {
      if (!hasSingleInstanceLock) return;
      await application.whenReady();
      await startUp({
        application,
        state,
        logger,
        lifecycle,
        getHost,
        sendToRenderer,
        bootHostStatus: turns.lifecycle.bootHostStatus,
        async bootBackends() {
          await turns.lifecycle.bootBackends();
          // The host is read only after the boot, since it may not have come up. The step is
          // awaited, so its failure makes bootBackends fail as well.
          if (children.host) await provideDevelopmentService(children.host, env);
        },
        applyNetworkProxyFromAppSettings: network.applyNetworkProxyFromAppSettings,
        prepare() {
          // The calls marked void are not waited for: the shortcut, the crash report, the remote
          // hosts and the catalogue may still be at work when prepare returns.
          void ensurePortableDesktopShortcut({
            platform: process.platform,
            isPackaged: application.isPackaged,
            executable: env.PORTABLE_EXECUTABLE_FILE,
            getDesktopPath: () => application.folder('desktop'),
            writeShortcut: shell.system.writeShortcut,
            warn: () =>
              logger.app('diagnostics', 'warn', 'Portable desktop shortcut creation failed', {
                event: 'portableDesktopShortcutFailed',
              }),
          });
          void reportPreviousCrashDumps({
            dataDir,
            crashDumpsDirectory: application.folder('crashDumps'),
            logger,
          });
          // A missing stored choice leaves the value that is already in state.
          state.closeBehavior = readCloseBehavior(dataDir) ?? state.closeBehavior;
          // The registrar has no handlers until this call; everything they close over has been
          // built by then.
          registerRequests();
          turns.openAgentHost();
          void remoteHosts.open();
          void modelsDevCatalog.ensureLoaded();
        },
        afterGoodBoot() {
          turns.restoreQueues();
        },
        afterBoot() {
          scheduledRunner.start();
        },
        onBooted(report) {
          void updater.startAutoCheck();
          // Means the parameter of start, not this method: a shorthand method does not bind its
          // own name, so this does not recurse.
          onBooted(report);
        },
      });
    },
  };
}

/**
 * Follows the returned object, so a member added there shows up here by itself.
 */
export type DesktopApplication = ReturnType<typeof createApplication>;
