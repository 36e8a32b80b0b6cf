/*
 * Runs the main process's handling of chats and lets a test take the place of the page. A request
 * given to `invoke` reaches the handlers registered here, which pass it through the composed turns
 * to the children. What comes back arrives in `sendToRenderer`, which records it and then wakes
 * the watchers; `until` and `next` rest on these wake-ups. The children are booted before the
 * agent is handed out, and `stop` has to be called at the end.
 */
import { createReportingService } from '#main/account';
import { type ResolveAgentRuntimeLaunch, registerAgentIpc } from '#main/agent';
import type { ChildrenState, HostProcess } from '#main/children';
import { createContributions } from '#main/contributions';
import {
  createBackends,
  createEnds,
  createMainEvents,
  createMainProcessState,
  createSessionProjects,
  type InvokeInternal,
  type TurnEnded,
  tellPage,
} from '#main/core';
import { createUserMcpRuntime } from '#main/mcp';
import { registerScheduledIpc } from '#main/scheduled';
import type { SessionCollaboration } from '#main/turn-queue';
import { createComposerCommandService } from '#main/workspace';
import type { AgentEvent, AgentEventEnvelope } from '#shared/chat';
import { createCurrentWorkspace } from '../../src/main/composition/current-workspace.ts';
import { composeTurns } from '../../src/main/composition/turns.ts';
import { loneHostRuntime } from './lone-host-runtime.ts';
import { createRequests } from './requests.ts';
import type { RunningService } from './service.ts';

/**
 * Narrows the union of events by its `type`, so that `next('agent_end')` gives an event with the
 * fields of that kind.
 */
type EventOf<Type> = Extract<AgentEvent, { type: Type }>;

export interface DesktopAgent {
  state: ChildrenState;
  /** The current host-core. */
  host(): HostProcess;
  invoke: InvokeInternal;
  /** Lets plugins have sessions work together. */
  collaboration: SessionCollaboration;
  /** The events that reach the page. */
  events: AgentEventEnvelope[];
  /**
   * Everything sent to the page, in order. Agent events are in here too, and `events` lists those
   * alone.
   */
  pushes: { key: string; payload: unknown }[];
  /** Every turn whose end was announced, in their order. */
  ended: TurnEnded[];
  /** Waits for an event that has not been waited for before, and that the test accepts. */
  next<Type extends AgentEvent['type']>(
    type: Type,
    accept?: (event: EventOf<Type>) => boolean,
  ): Promise<EventOf<Type>>;
  /**
   * Looks at once, and again whenever something is pushed to the page or a turn has ended. A
   * change in anything else is not noticed until then, and there is no time limit here.
   */
  until(condition: () => boolean): Promise<void>;
  /** Puts a session away, or takes it back, as the sidebar does. */
  archive(sessionId: string, isArchived?: boolean): void;
  /** Done when the transcript has all that the agent has said. */
  stored(): Promise<void>;
  stop(): Promise<void>;
}

/** The provider of the development service, and nothing else that a launch may bring. */
function serviceLaunch(state: ChildrenState, dataDir: string, service: RunningService) {
  // Each launch asks the current host-core for its shell; without a host-core the answer is
  // undefined and the launch fails with "no shell". The mode in the overrides wins over that of
  // the session, and 'agent' is used if neither has one.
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
        thinkingLevel: 'high',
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
          apiStyle: 'responses',
          supportsReasoning: true,
          supportsVision: true,
          supportedThinkingLevels: ['high'],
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
  // Both are null until the children are booted. The same object is handed to everything that
  // needs a child, so a child put in here later is seen by all of them.
  const children: ChildrenState = { host: null, sidecar: null };
  const state = createMainProcessState(false);
  const events = createMainEvents();
  const agentEvents: AgentEventEnvelope[] = [];
  const pushes: DesktopAgent['pushes'] = [];
  const ended: DesktopAgent['ended'] = [];
  const watchers = new Set<() => void>();
  const changed = () => {
    // A watcher whose condition holds removes itself during this loop, which a Set allows.
    for (const watcher of watchers) watcher();
  };
  function sendToRenderer(key: string, payload: unknown): void {
    // Recorded before the watchers are woken, or they would look at the old lists and might wait
    // on.
    pushes.push({ key, payload });
    if (key === 'agentMessage') agentEvents.push(payload as AgentEventEnvelope);
    changed();
  }

  const { folders, logger } = loneHostRuntime(children, dataDir);
  const backends = createBackends(children);
  const ends = createEnds(logger);
  events.turns.event((turn) => {
    ended.push(turn);
    // The turn has settled by the time that its watchers go on.
    setImmediate(changed);
  });
  // This set alone decides what `isArchived` answers to the turns.
  const archived = new Set<string>();
  const contributions = createContributions();
  contributions.add('plugins', {}, { pluginId: 'team', name: 'Team', path: '' });
  // The check never refuses, and resolves to a function that does nothing.
  const account = { assertChatAccount: async () => () => {}, prepare() {} };
  const turns = composeTurns({
    state,
    children,
    backends,
    events,
    ends,
    sendToRenderer,
    env: {},
    dataDir,
    folders,
    logger,
    desktopShell: {
      togglePluginLauncher: async () => {},
      tellHostLauncherBinding: () => {},
      isArchived: ({ id }) => archived.has(id),
    },
    explainArguments: ({ argsPreview }) => argsPreview,
    network: {
      currentNetworkProxy: () => ({ mode: 'direct' }),
      proxyFor: async () => undefined,
      systemProxies: async () => ({}),
      applyNetworkProxyFromAppSettings: async () => {},
      tellHostProxy: () => {},
      // Rejects at once, so what asks for the public network through here gets an error and does
      // not wait for a connection.
      fetchPublic: () => Promise.reject(new Error('there is no network')),
    },
    workspace: createCurrentWorkspace({ backends, contributions, events }),
    composer: createComposerCommandService({
      logger,
      listSkills: async () => [],
      contributions,
      pluginActiveInProject: () => true,
      agentExtensions: { allCommands: () => [] },
    }),
    sessionProjects: createSessionProjects({ getHost: () => null }),
    launch: {
      resolveAgentRuntimeLaunch: serviceLaunch(children, dataDir, service),
      refreshUserMcp: async () => [],
    },
    equipSidecar: () => {},
    account,
    reporting: createReportingService({ events }),
    contributions,
    getPlugins: () => ({ cancelSessionTools() {} }),
    listPlugins: async () => {},
    agentExtensions: { cancelPrompts() {} },
    userMcp: createUserMcpRuntime({
      logger,
      readServers: async () => [],
      getValidAccessToken: async () => undefined,
      marvaneCredential: () => Promise.reject(new Error('no key')),
      countPluginTools: () => 0,
    }),
    // The key joins the ids of provider and model in `serviceLaunch`, 'service' and 'gpt-6-luna',
    // so a change there has to be made here too.
    listReadyPluginModels: () => [
      { key: 'service/gpt-6-luna', availableForSubagents: true, isDefault: true },
    ],
  });
  tellPage(events, sendToRenderer);

  const { registrar, invoke } = createRequests();
  const { chat, coordination, agentHostBridge, collaboration, persistenceOutbox } = turns;
  const { queue, agentHost } = agentHostBridge;
  const { assertChatAccount } = account;
  const { arrivingPrompts } = coordination;
  registerAgentIpc({
    registrar,
    backends,
    state,
    chat,
    queue,
    agentHost,
    assertChatAccount,
    arrivingPrompts,
  });
  registerScheduledIpc({
    registrar,
    backends,
    scheduledRunsBySession: coordination.scheduledRunsBySession,
    assertChatAccount,
    prompt: chat.prompt,
    // A function and not a value, since quitting is false now and becomes true in `stop`.
    isQuitting: () => state.quitting,
  });
  await turns.runtime.bootBackends();

  const until = (condition: () => boolean): Promise<void> =>
    new Promise((resolve) => {
      const look = () => {
        if (!condition()) return;
        watchers.delete(look);
        resolve();
      };
      // Added before the first look: a condition that holds already then takes its watcher out
      // again, where the other order would leave it in the set.
      watchers.add(look);
      look();
    });
  // Holds the event objects themselves, so two events with equal content still count as two.
  const seen = new Set<AgentEvent>();

  return {
    state: children,
    host() {
      if (!children.host) throw new Error('host-core does not run');
      return children.host;
    },
    invoke,
    collaboration,
    events: agentEvents,
    pushes,
    ended,
    // Events that came before the call count too, oldest first. After two turns, two calls of
    // `next('agent_end')`, one after the other, give the first end and then the second. An event
    // that `accept` turns down is not marked, and stays for a later call.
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
    archive(sessionId, isArchived = true) {
      if (isArchived) archived.add(sessionId);
      else archived.delete(sessionId);
      // Emitted after the set has changed, so a listener that asks `isArchived` gets the new
      // answer.
      events.archive.emit();
    },
    stored: () => persistenceOutbox.flush(backends.getHost),
    async stop() {
      // Set first, so that `isQuitting` already says yes while the ends run.
      state.quitting = true;
      await ends.run();
    },
  };
}
