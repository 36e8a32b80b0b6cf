import type { Account, ReportingService } from '#main/account';
import {
  type ChatCommands,
  createAgentAnnouncer,
  createChatCommands,
  createEventPersistence,
  createLegacyScheduleImport,
  createPageCatchUp,
  createPlanRuntime,
  createRuntimeLifecycle,
  createSessionCoordination,
  createSidecarRuntime,
  type PageCatchUp,
  type RuntimeLifecycle,
  type SessionCoordination,
  type SessionLaunchRuntime,
} from '#main/agent';
import type { BrowserHost } from '#main/browser';
import {
  type AgentSidecar,
  type ApplicationFolders,
  type ChildKind,
  type ChildrenState,
  createHostRuntime,
} from '#main/children';
import type { Contributions } from '#main/contributions';
import type {
  Backends,
  Ends,
  MainEvents,
  MainProcessState,
  SendToRenderer,
  SessionProjects,
} from '#main/core';
import type { Logger } from '#main/log';
import { createFileFetches } from '#main/markets';
import type { UserMcpRuntime } from '#main/mcp';
import type { Network } from '#main/network';
import { PersistenceOutbox } from '#main/outbox';
import type { AgentExtensionBridge, PluginRuntime } from '#main/plugins';
import { provideDevelopmentService } from '#main/providers';
import type { DesktopShell } from '#main/shell';
import {
  type AgentHostBridge,
  createAgentHostBridge,
  createSessionCollaborationService,
  InflightCheckpointer,
  resolveSessionMessageInput,
  type SessionCollaboration,
  type SessionCollaborationOptions,
} from '#main/turn-queue';
import type { ComposerCommandService } from '#main/workspace';
import { messageOf } from '#shared/errors';
import { resolveLocale } from '#shared/locales';
import { textsIn } from '#shared/translations';
import type { CurrentWorkspace } from './current-workspace.ts';
import { settleRunningTurnsForQuit } from './settle-turns.ts';

const SNAPSHOT_TIMEOUT_MS = 5000;

export interface TurnsOptions {
  state: MainProcessState;
  children: ChildrenState;
  backends: Backends;
  events: MainEvents;
  ends: Ends;
  sendToRenderer: SendToRenderer;
  env: NodeJS.ProcessEnv;
  dataDir: string;
  folders: ApplicationFolders;
  logger: Pick<Logger, 'app' | 'child' | 'flushChild'>;
  desktopShell: Pick<
    DesktopShell,
    'togglePluginLauncher' | 'tellHostLauncherBinding' | 'isArchived'
  >;
  network: Pick<
    Network,
    | 'currentNetworkProxy'
    | 'proxyFor'
    | 'systemProxies'
    | 'applyNetworkProxyFromAppSettings'
    | 'tellHostProxy'
    | 'fetchPublic'
  >;
  workspace: CurrentWorkspace;
  composer: ComposerCommandService;
  sessionProjects: SessionProjects;
  launch: Pick<SessionLaunchRuntime, 'resolveAgentRuntimeLaunch' | 'refreshUserMcp'>;
  /** Gives a new sidecar the desktop's own tools. */
  equipSidecar(sidecar: AgentSidecar): void;
  account: Pick<Account, 'assertChatAccount' | 'prepare'>;
  reporting: ReportingService;
  explainArguments: BrowserHost['explainArguments'];
  contributions: Contributions;
  /** Made last, since plugins work with all that is made here. */
  getPlugins(): Pick<PluginRuntime, 'cancelSessionTools'>;
  listPlugins(): Promise<void>;
  agentExtensions: Pick<AgentExtensionBridge, 'cancelPrompts'>;
  userMcp: UserMcpRuntime;
  /** Lists the models that a plugin can choose for a session that it makes. */
  listReadyPluginModels: SessionCollaborationOptions['listReadyPluginModels'];
}

/** All that carries a turn from its prompt to its end. */
export interface Turns {
  /** The commands of the sessions' chats. */
  chat: ChatCommands;
  /** Which turn runs where, and who may change a session now. */
  coordination: SessionCoordination;
  /** The engine that lets prompts wait for each other. */
  agentHostBridge: AgentHostBridge;
  /** Lets sessions work together, for the plugins and programs that will ask for it. */
  collaboration: SessionCollaboration;
  /** Messages that host-core has yet to store. */
  persistenceOutbox: PersistenceOutbox;
  /** Brings the back ends up and watches them. */
  runtime: RuntimeLifecycle;
  /** Tells the page what it has missed of turns that run. */
  pageCatchUp: PageCatchUp;
  /** Tells a running sidecar the way into the network anew. */
  reconfigureSidecar(): Promise<void>;
}

/** The two children, the table of what runs, the record of it, and the queues behind it. */
export function composeTurns(options: TurnsOptions): Turns {
  const { state, children, backends, events, ends, sendToRenderer, dataDir, logger } = options;
  const { desktopShell, network, workspace, launch, contributions, getPlugins, userMcp } = options;
  const { resolveAgentRuntimeLaunch } = launch;
  const isQuitting = () => state.quitting;
  const getAgentHostBridge = () => agentHostBridge;
  const warn = (message: string, error: unknown) =>
    logger.app('runtime', 'warn', message, { data: messageOf(error) });

  const persistenceOutbox = new PersistenceOutbox({
    dataDir,
    log: (level, message, data) => logger.app('persistence', level, message, { data }),
    onRisk: (isAtRisk) => events.storage.emit({ ok: !isAtRisk }),
  });
  const inflightCheckpointer = new InflightCheckpointer(async (checkpoint) => {
    const host = backends.getHost();
    if (!host?.isAvailable()) return;
    await host.call('session.saveInflightMessage', checkpoint, SNAPSHOT_TIMEOUT_MS);
  });

  // The turns themselves, and the record of what the agent does in them.
  const coordination = createSessionCoordination({
    state,
    onSessionFree: (sessionId) => agentHostBridge.agentHost.kick(sessionId),
  });
  const emitAgentEvent = createAgentAnnouncer({ coordination, events });
  const plans = createPlanRuntime({
    backends,
    getAgentHostBridge,
    coordination,
    events,
    logger,
    resolveAgentRuntimeLaunch,
    emitAgentEvent,
    onTurnSettled: (sessionId, turnId) => collaboration.settle(sessionId, turnId),
    recoverMissedReplies: () => recoverMissedReplies(),
    isQuitting,
  });
  const persistence = createEventPersistence({
    backends,
    coordination,
    plans,
    inflightCheckpointer,
    persistenceOutbox,
    logger,
    emitAgentEvent,
  });
  const chat = createChatCommands({
    backends,
    getAgentHostBridge,
    coordination,
    plans,
    logger,
    dataDir,
    persistenceOutbox,
    emitAgentEvent,
    resolveAgentRuntimeLaunch,
    resolveSessionMessageInput,
    assertChatAccount: options.account.assertChatAccount,
    bindReportingTurn: options.reporting.bindReportingTurn,
    agentExtensions: options.agentExtensions,
    cancelSessionTools(sessionId, reason) {
      getPlugins().cancelSessionTools(sessionId, reason);
      userMcp.cancelSessionCalls(sessionId);
    },
    optionalWorkspaceRoot: async () => workspace.currentWorkspacePath(),
    buildComposerCommands: options.composer.buildComposerCommands,
    expandTemplate: options.composer.expandTemplate,
  });

  function deliverMessages(): void {
    collaboration.drain().catch((error) => warn('session callback drain failed', error));
  }

  // The queue of prompts and messages behind running turns.
  const agentHostBridge = createAgentHostBridge({
    chat,
    backends,
    // While the application quits, every session is busy: queued prompts wait for its next run.
    isSessionBusy: (sessionId) =>
      isQuitting() || backends.getSidecar() === null || coordination.isSessionBusy(sessionId),
    isArchived: desktopShell.isArchived,
    onQueueChange(change) {
      sendToRenderer('agentQueueChanged', change);
      deliverMessages();
    },
    onMessageRemoved: deliverMessages,
    onStartFailed({ code, message }) {
      const { find } = textsIn(resolveLocale(state.updaterLocale));
      sendToRenderer('toast', { message: find(`errors.${code}`) ?? message });
    },
    log: (level, message, data) => logger.app('runtime', level, message, { data }),
  });
  events.agent.event(({ envelope, origin }) => {
    if (origin === 'desktop') agentHostBridge.ingest(envelope);
  });
  events.archive.event(() => agentHostBridge.agentHost.kickAll());
  // A withdrawn plan lets the session's next prompt go.
  events.plans.event(({ sessionId }) => agentHostBridge.agentHost.kick(sessionId));
  // A session that has handed out a task hears of its end, also when the other was deleted or cut
  // off.
  events.sessions.event(({ reason, sessionId }) => {
    if (reason !== 'delete') return;
    if (sessionId) agentHostBridge.agentHost.forget(sessionId);
    deliverMessages();
  });
  events.backends.event(({ restarted }) => restarted && deliverMessages());
  events.plugins.event(() => deliverMessages());
  const collaboration = createSessionCollaborationService({
    backends,
    bridge: agentHostBridge,
    getActiveTurn: (sessionId) => coordination.activeTurns.get(sessionId),
    async flushTranscript() {
      await persistenceOutbox.flush(backends.getHost);
      return persistenceOutbox.size() === 0;
    },
    isPluginLoaded: (id) => contributions.find('plugins', id) !== undefined,
    isQuitting,
    onChanged: (sessionId) =>
      events.sessions.emit({ reason: 'session.collaboration', ...(sessionId && { sessionId }) }),
    log: (message, data) => logger.app('runtime', 'warn', message, { data }),
    listReadyPluginModels: options.listReadyPluginModels,
  });

  // The children that do the work.
  const superviseRestart = (kind: ChildKind) => runtime.superviseRestart(kind);
  const sidecarRuntime = createSidecarRuntime({
    state: children,
    dataDir,
    folders: options.folders,
    logger,
    coordination,
    plans,
    persistence,
    inflightCheckpointer,
    emitAgentEvent,
    events,
    equipSidecar: options.equipSidecar,
    noteLeftOut: userMcp.noteLeftOut,
    currentNetworkProxy: network.currentNetworkProxy,
    systemProxies: network.systemProxies,
    superviseRestart,
    isQuitting,
  });
  const { importLegacyScheduled } = createLegacyScheduleImport({ dataDir, backends, logger });
  const { startHost, recoverMissedReplies, renewStore } = createHostRuntime({
    state: children,
    dataDir,
    folders: options.folders,
    logger,
    persistenceOutbox,
    contributions,
    userMcp,
    sessionProjects: options.sessionProjects,
    pluginActiveInProject: workspace.pluginActiveInProject,
    events,
    sendToRenderer,
    emitAgentEvent,
    findToolCall: (sessionId, toolCallId) =>
      coordination.activeToolCalls.find(sessionId, toolCallId),
    explainArguments: options.explainArguments,
    isTurnDispatchable: coordination.isTurnDispatchable,
    runningTurns: () => [...coordination.activeTurns.values()],
    togglePluginLauncher: desktopShell.togglePluginLauncher,
    fileFetches: createFileFetches(network),
    proxyFor: network.proxyFor,
    onHandshake() {
      void importLegacyScheduled();
      desktopShell.tellHostLauncherBinding();
      network.tellHostProxy();
    },
    superviseRestart,
    isQuitting,
  });
  const runtime = createRuntimeLifecycle({
    state: children,
    backends,
    dataDir,
    logger,
    events,
    startHost,
    startSidecar: sidecarRuntime.startSidecar,
    prepareSidecar: sidecarRuntime.prepareSidecar,
    renewStore,
    async drainApprovedPlanExecutions() {
      // Prompts that waited when the application ended, also after a late or second boot.
      await agentHostBridge.agentHost
        .start()
        .catch((error) => warn('agent host queue restore failed', error));
      deliverMessages();
      await plans.drainApprovedPlanExecutions();
      agentHostBridge.agentHost.retry();
    },
    applyNetworkProxyFromAppSettings: network.applyNetworkProxyFromAppSettings,
    setCurrentWorkspacePath: workspace.setCurrentWorkspacePath,
    listPlugins: options.listPlugins,
    refreshUserMcp: launch.refreshUserMcp,
    async provideService() {
      const host = backends.getHost();
      if (!host) return;
      await provideDevelopmentService(host, options.env).catch((error) =>
        logger.app('provider', 'warn', 'development service could not be set up', {
          data: messageOf(error),
        }),
      );
      options.account.prepare();
    },
    isQuitting,
    getDisplayLocale: () => state.updaterLocale,
  });

  ends.add('settling running turns', () =>
    settleRunningTurnsForQuit({
      // What the system cuts off is for the next start to tell, as after a loss of power. A turn that
      // is stopped here would look as if the user had done it.
      activeTurns: state.isCutOff ? new Map() : coordination.activeTurns,
      abort: async (sessionId) => backends.getSidecar()?.call('agent.abort', { sessionId }),
      saveSnapshots: () => inflightCheckpointer.flushAll(),
      outbox: {
        flush: () => persistenceOutbox.flush(backends.getHost),
        size: () => persistenceOutbox.size(),
      },
      logger,
    }),
  );
  ends.add('ending the back ends', () => inflightCheckpointer.dispose());
  ends.add('ending the back ends', () => persistenceOutbox.dispose());
  ends.add('ending the back ends', () => children.host?.dispose());
  ends.add('ending the back ends', () => children.sidecar?.dispose());
  ends.add('ending the back ends', sidecarRuntime.dispose);

  return {
    chat,
    coordination,
    agentHostBridge,
    collaboration,
    persistenceOutbox,
    runtime,
    pageCatchUp: createPageCatchUp({
      backends,
      coordination,
      replyUnderWay: persistence.replyUnderWay,
      events,
      sendToRenderer,
    }),
    reconfigureSidecar: sidecarRuntime.reconfigureSidecar,
  };
}
