import {
  createAgentAnnouncer,
  createChatCommands,
  createEventPersistence,
  createPlanRuntime,
  createRuntimeLifecycle,
  createSessionCoordination,
  createSidecarRuntime,
  type ResolveAgentRuntimeLaunch,
  registerAgentIpc,
} from '#main/agent';
import { type ChildrenState, createHostRuntime, type HostProcess } from '#main/children';
import {
  createBackends,
  createMainEvents,
  createMainProcessState,
  type InvokeInternal,
  type IpcRegistrar,
  tellPage,
} from '#main/core';
import { PersistenceOutbox } from '#main/outbox';
import { registerScheduledIpc } from '#main/scheduled';
import {
  createAgentHostBridge,
  createSessionCollaborationService,
  InflightCheckpointer,
  resolveSessionMessageInput,
} from '#main/turn-queue';
import type { AgentEvent, AgentEventEnvelope } from '#shared/chat';
import { loneHostRuntime } from './lone-host-runtime.ts';
import type { RunningService } from './service.ts';

type EventOf<Type> = Extract<AgentEvent, { type: Type }>;

export interface DesktopAgent {
  state: ChildrenState;
  /** The current host-core. */
  host(): HostProcess;
  invoke: InvokeInternal;
  /** Lets plugins have sessions work together. */
  collaboration: ReturnType<typeof createSessionCollaborationService>;
  /** What the page is told. */
  events: AgentEventEnvelope[];
  pushes: { key: string; payload: unknown }[];
  /** Every turn that plugins were told the end of, in their order. */
  ended: { turnId: string; reason: string }[];
  /** Waits for an event that has not been waited for before, and that the test accepts. */
  next<Type extends AgentEvent['type']>(
    type: Type,
    accept?: (event: EventOf<Type>) => boolean,
  ): Promise<EventOf<Type>>;
  until(condition: () => boolean): Promise<void>;
  /** Done when the transcript has all that the agent has said. */
  stored(): Promise<void>;
  stop(): Promise<void>;
}

/** The provider of the development service, and nothing else that a launch may bring. */
function serviceLaunch(state: ChildrenState, dataDir: string, service: RunningService) {
  const resolve: ResolveAgentRuntimeLaunch = async (sessionId, session, _settings, overrides) => {
    const shells = await state.host?.call('commandShells.list');
    if (!shells?.effective) throw new Error('no shell');
    const provider = { id: 'service', modelId: 'gpt-6-luna' };
    return {
      providerId: provider.id,
      modelId: provider.modelId,
      projectPath: session.projectPath,
      sidecarParams: {
        sessionId,
        mode: overrides?.mode ?? session.mode ?? 'agent',
        thinkingLevel: 'off',
        infiniteProviderRetry: false,
        commandShell: shells.effective,
        scratchDir: `${dataDir}/scratch/${sessionId}`,
        attachmentsDir: `${dataDir}/attachments`,
        projectPath: session.projectPath,
        provider: {
          ...provider,
          name: 'Tessary',
          vendorKey: 'tessary',
          baseUrl: `${service.url}/v1`,
          apiKey: service.key,
          authKind: 'api_key',
          apiStyle: 'chat_completions',
          supportsReasoning: false,
          supportsVision: true,
          supportedThinkingLevels: ['off'],
        },
        desktopTools: [],
        pluginTools: [],
        pluginSkills: [],
        trustedExtensions: [],
        subagents: [],
        subagentProviders: {},
        subagentModelKeys: [],
      },
    };
  };
  return resolve;
}

/** The main process from the chat's requests to the real children, without a window. */
export async function startDesktopAgent(
  dataDir: string,
  service: RunningService,
): Promise<DesktopAgent> {
  const state: ChildrenState = { host: null, sidecar: null };
  const mainState = createMainProcessState(false);
  const events = createMainEvents();
  const agentEvents: AgentEventEnvelope[] = [];
  const pushes: DesktopAgent['pushes'] = [];
  const ended: DesktopAgent['ended'] = [];
  const watchers = new Set<() => void>();
  const changed = () => {
    for (const watcher of watchers) watcher();
  };
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const invoke = (async (key: string, ...args: unknown[]) =>
    handlers.get(key)?.(...args)) as InvokeInternal;
  const registrar = {
    handle: (key, handler) => void handlers.set(key, handler as (...args: unknown[]) => unknown),
  } as IpcRegistrar;

  const common = {
    ...loneHostRuntime(state, dataDir),
    state,
    backends: createBackends(state),
    getAgentHostBridge: () => bridge,
    isQuitting: () => mainState.quitting,
    persistenceOutbox: new PersistenceOutbox({ dataDir, log: () => {} }),
    inflightCheckpointer: new InflightCheckpointer(
      async (checkpoint) => state.host?.call('session.saveInflightMessage', checkpoint),
      10,
    ),
    resolveAgentRuntimeLaunch: serviceLaunch(state, dataDir, service),
    events,
    sendToRenderer(key: string, payload: unknown) {
      pushes.push({ key, payload });
      if (key === 'agentMessage') agentEvents.push(payload as AgentEventEnvelope);
      changed();
    },
  };

  const coordination = createSessionCoordination({
    state: mainState,
    onSessionFree: (sessionId) => bridge.agentHost.kick(sessionId),
  });
  const emitAgentEvent = createAgentAnnouncer({ coordination, events });
  events.agent.event(({ envelope }) => bridge.ingest(envelope));
  tellPage(events, common.sendToRenderer);
  const plans = createPlanRuntime({
    ...common,
    coordination,
    emitAgentEvent,
    announceTurnEnded(turn) {
      ended.push(turn);
      // The turn has settled by the time that its watchers go on.
      setImmediate(changed);
    },
    onTurnSettled: (session, turn) => collaboration.settle(session, turn),
    recoverMissedReplies: async () => {},
  });
  const assertChatAccount = async () => () => {};
  const chat = createChatCommands({
    ...common,
    state: mainState,
    coordination,
    plans,
    emitAgentEvent,
    assertChatAccount,
    cancelSessionTools: () => {},
    agentExtensions: { cancelPrompts: () => {} },
    resolveSessionMessageInput,
    bindReportingTurn: () => {},
    optionalWorkspaceRoot: async () => null,
    buildComposerCommands: async () => [],
    expandTemplate: async () => undefined,
  });
  const bridge = createAgentHostBridge({
    chat,
    backends: common.backends,
    isSessionBusy: (sessionId) => !state.sidecar || coordination.isSessionBusy(sessionId),
    onQueueChange(change) {
      common.sendToRenderer('agentQueueChanged', change);
      void collaboration.drain();
    },
    onStartFailed: (failure) => common.sendToRenderer('toast', failure),
    log: () => {},
  });
  const collaboration = createSessionCollaborationService({
    ...common,
    bridge,
    getActiveTurn: (sessionId) => coordination.activeTurns.get(sessionId),
    async flushTranscript() {
      await common.persistenceOutbox.flush(() => state.host);
      return common.persistenceOutbox.size() === 0;
    },
    isPluginLoaded: () => true,
    onChanged: () => events.sessions.emit({ reason: 'session.collaboration' }),
    log: () => {},
    listReadyPluginModels: () => [
      { key: 'service/gpt-6-luna', availableForSubagents: true, isDefault: true },
    ],
  });
  const persistence = createEventPersistence({ ...common, coordination, plans, emitAgentEvent });
  const superviseRestart = (kind: 'host' | 'sidecar') => lifecycle.superviseRestart(kind);
  const { startSidecar } = createSidecarRuntime({
    ...common,
    coordination,
    plans,
    persistence,
    emitAgentEvent,
    equipSidecar: () => {},
    currentNetworkProxy: () => ({ mode: 'direct' }),
    superviseRestart,
  });
  const { startHost, renewStore } = createHostRuntime({
    ...common,
    emitAgentEvent,
    findToolCall: (sessionId, toolCallId) => coordination.toolCalls.find(sessionId, toolCallId),
    isTurnDispatchable: coordination.isTurnDispatchable,
    interruptApprovedPlans: plans.interruptApprovedPlans,
    superviseRestart,
  });
  const lifecycle = createRuntimeLifecycle({
    ...common,
    startHost,
    renewStore,
    startSidecar,
    async drainApprovedPlanExecutions() {
      await plans.drainApprovedPlanExecutions();
      bridge.agentHost.retry();
    },
    applyNetworkProxyFromAppSettings: async () => {},
    plugins: { setServices: () => {}, loadFromPath: async () => {}, watchDevPlugin: () => {} },
    getCurrentWorkspacePath: () => null,
    setCurrentWorkspacePath: () => {},
    rememberPluginScopes: () => {},
    refreshUserMcp: async () => {},
    getDisplayLocale: () => 'en',
    provideService: async () => {},
  });
  registerScheduledIpc({
    ...common,
    registrar,
    scheduledRuns: coordination.scheduledRuns,
    prompt: chat.prompt,
  });
  registerAgentIpc({
    registrar,
    backends: common.backends,
    chat,
    queue: bridge.queue,
    assertChatAccount,
  });
  await lifecycle.bootBackends();
  await bridge.agentHost.start();

  const until = (condition: () => boolean): Promise<void> =>
    new Promise((resolve) => {
      const look = () => {
        if (!condition()) return;
        watchers.delete(look);
        resolve();
      };
      watchers.add(look);
      look();
    });
  const seen = new Set<AgentEvent>();

  return {
    state,
    host() {
      if (!state.host) throw new Error('host-core does not run');
      return state.host;
    },
    invoke,
    collaboration,
    events: agentEvents,
    pushes,
    ended,
    async next(type, accept = () => true) {
      const find = () =>
        agentEvents
          .map(({ event }) => event)
          .find(
            (event): event is EventOf<typeof type> =>
              event.type === type && !seen.has(event) && accept(event as EventOf<typeof type>),
          );
      await until(() => find() !== undefined);
      const event = find() as EventOf<typeof type>;
      seen.add(event);
      return event;
    },
    until,
    stored: () => common.persistenceOutbox.flush(() => state.host),
    async stop() {
      mainState.quitting = true;
      common.inflightCheckpointer.dispose();
      common.persistenceOutbox.dispose();
      await Promise.all([state.host?.dispose(), state.sidecar?.dispose()]);
    },
  };
}
