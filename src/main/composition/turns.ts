import {
  createAgentAnnouncer,
  createEventPersistence,
  createPageCatchUp,
  createPlanRuntime,
  createRuntimeLifecycle,
  createScheduledRuntime,
  createSessionCoordination,
  createSidecarRuntime,
  type ResolveAgentRuntimeLaunch,
  type RuntimeLifecycleOptions,
  type SidecarRuntimeOptions,
} from '#main/agent';
import {
  type ApplicationFolders,
  type ChildKind,
  type ChildrenState,
  createHostRuntime,
  type HostRuntimeOptions,
} from '#main/children';
import type { InvokeInternal, MainEvents, MainProcessState, SendToRenderer } from '#main/core';
import type { Logger } from '#main/log';
import { PersistenceOutbox } from '#main/outbox';
import type { PluginRuntime, PluginSurfaces } from '#main/plugins';
import {
  type AgentHostBridge,
  createAgentHostBridge,
  createSessionCollaborationService,
  InflightCheckpointer,
  type SessionCollaborationOptions,
} from '#main/turn-queue';
import { messageOf } from '#shared/errors';
import { resolveLocale } from '#shared/locales';
import { textsIn } from '#shared/translations';

const SNAPSHOT_TIMEOUT_MS = 5000;

export interface TurnsOptions
  extends Pick<HostRuntimeOptions, 'userMcp' | 'pluginActiveInProject' | 'togglePluginLauncher'>,
    Pick<SidecarRuntimeOptions, 'equipSidecar' | 'currentNetworkProxy'>,
    Pick<SessionCollaborationOptions, 'listReadyPluginModels'>,
    Pick<
      RuntimeLifecycleOptions,
      | 'applyNetworkProxyFromAppSettings'
      | 'getCurrentWorkspacePath'
      | 'setCurrentWorkspacePath'
      | 'rememberPluginScopes'
      | 'refreshUserMcp'
    > {
  state: MainProcessState;
  children: ChildrenState;
  dataDir: string;
  folders: ApplicationFolders;
  logger: Logger;
  events: MainEvents;
  sendToRenderer: SendToRenderer;
  invokeInternal: InvokeInternal;
  sessionProjects: ReadonlyMap<string, string>;
  plugins: PluginRuntime;
  surfaces: PluginSurfaces;
  resolveAgentRuntimeLaunch: ResolveAgentRuntimeLaunch;
  /** A new host-core has to be told what only the desktop knows. */
  onHandshake(): void;
}

/**
 * All that carries a turn from its prompt to its end: the two children, the table of what runs,
 * the record of what the agent does, and the queues behind it.
 */
export function composeTurns(options: TurnsOptions) {
  const { state, children, dataDir, logger, events, sendToRenderer, plugins, surfaces } = options;
  const warn = (message: string, error: unknown) =>
    logger.app('runtime', 'warn', message, { data: messageOf(error) });

  let bridge: AgentHostBridge | null = null;
  const getHost = () => children.host;
  const persistenceOutbox = new PersistenceOutbox({
    dataDir,
    log: (level, message, data) => logger.app('persistence', level, message, { data }),
  });
  const common = {
    ...options,
    getHost,
    getSidecar: () => children.sidecar,
    getAgentHostBridge: () => bridge,
    isQuitting: () => state.quitting,
    persistenceOutbox,
    inflightCheckpointer: new InflightCheckpointer(async (checkpoint) => {
      const host = getHost();
      if (!host?.isAvailable()) return;
      await host.call('session.saveInflightMessage', checkpoint, SNAPSHOT_TIMEOUT_MS);
    }),
    superviseRestart: (kind: ChildKind) => lifecycle.superviseRestart(kind),
  };

  const coordination = createSessionCoordination(common);
  const emitAgentEvent = createAgentAnnouncer({ coordination, events });
  events.agent.event(({ envelope, origin }) => {
    if (origin === 'desktop') bridge?.ingest(envelope);
  });
  // A withdrawn plan lets the session's next prompt go.
  events.plans.event(({ sessionId }) => bridge?.agentHost.kick(sessionId));
  const collaboration = createSessionCollaborationService({
    ...common,
    getBridge: () => bridge,
    getActiveTurn: (sessionId) => coordination.activeTurns.get(sessionId),
    async flushTranscript() {
      await persistenceOutbox.flush(getHost);
      return persistenceOutbox.size() === 0;
    },
    isPluginLoaded: (id) => plugins.listLoaded().some(({ manifest }) => manifest.id === id),
    onChanged: () => events.sessions.emit({ reason: 'session.collaboration' }),
    log: (message, data) => logger.app('runtime', 'warn', message, { data }),
  });
  const plans = createPlanRuntime({
    ...common,
    coordination,
    emitAgentEvent,
    announceTurnEnded(turn) {
      plugins.broadcastEvent('session:turnEnded', [turn]);
      surfaces.broadcast('session:turnEnded', turn);
    },
    onTurnSettled: (sessionId, turnId) => collaboration.settle(sessionId, turnId),
    recoverMissedReplies: () => recoverMissedReplies(),
  });

  const persistence = createEventPersistence({ ...common, coordination, plans, emitAgentEvent });
  const { startSidecar, reconfigureSidecar } = createSidecarRuntime({
    ...common,
    state: children,
    coordination,
    plans,
    persistence,
    emitAgentEvent,
  });
  /** Takes up the prompts that waited when the application ended, also after a late or second boot. */
  const restoreQueues = async () =>
    bridge?.agentHost.start().catch((error) => warn('agent host queue restore failed', error));

  const { importLegacyScheduled } = createScheduledRuntime(common);
  const { startHost, recoverMissedReplies } = createHostRuntime({
    ...common,
    state: children,
    emitAgentEvent,
    findToolCall: (sessionId, toolCallId) => coordination.toolCalls.find(sessionId, toolCallId),
    isTurnDispatchable: coordination.isTurnDispatchable,
    interruptApprovedPlans: plans.interruptApprovedPlans,
    onHandshake() {
      void importLegacyScheduled();
      options.onHandshake();
    },
  });
  const lifecycle = createRuntimeLifecycle({
    ...common,
    state: children,
    startHost,
    startSidecar,
    async drainApprovedPlanExecutions() {
      await restoreQueues();
      await plans.drainApprovedPlanExecutions();
      bridge?.agentHost.retry();
    },
    getDisplayLocale: () => state.updaterLocale,
  });

  return {
    coordination,
    plans,
    persistenceOutbox,
    inflightCheckpointer: common.inflightCheckpointer,
    emitAgentEvent,
    ...createPageCatchUp({
      coordination,
      replyUnderWay: persistence.replyUnderWay,
      events,
      getHost,
      sendToRenderer,
    }),
    collaboration,
    lifecycle,
    reconfigureSidecar,
    backends: {
      getHost,
      getSidecar: common.getSidecar,
      getAgentHostBridge: common.getAgentHostBridge,
    },

    /** Lets prompts wait for each other. Needs the chat's requests. */
    openAgentHost(): void {
      bridge = createAgentHostBridge({
        invoke: options.invokeInternal,
        getHost,
        isSessionBusy: (sessionId) =>
          children.sidecar === null || coordination.isSessionBusy(sessionId),
        onQueueChange(change) {
          sendToRenderer('agentQueueChanged', change);
          collaboration.drain().catch((error) => warn('session callback drain failed', error));
        },
        onStartFailed({ code, message }) {
          const { text, find } = textsIn(resolveLocale(state.updaterLocale));
          // Only a queued prompt can be refused for what its session was allowed before.
          const known =
            code === 'FORBIDDEN' ? text('chat.queuedPromptForbidden') : find(`errors.${code}`);
          sendToRenderer('toast', { message: known ?? message });
        },
        log: (level, message, data) => logger.app('runtime', level, message, { data }),
      });
    },
  };
}
