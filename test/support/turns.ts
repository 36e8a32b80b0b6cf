/*
 * Joins the chat commands, plans, persistence and IPC handlers of the main process to back ends
 * that answer from tables. A test starts a turn through `chat` or `invoke`, plays the sidecar with
 * `tell`, and then reads what happened. Calls of the back ends, events, log lines and most news to
 * the engine pass through one function that writes them into a common list, so their order can be
 * compared across all parts. The answers are looked up at each call, so a test can change those of
 * the sidecar in the middle of a turn.
 */
import {
  type AgentHostBridge,
  type AgentRuntimeLaunch,
  type ChatCommandsOptions,
  createAgentAnnouncer,
  createChatCommands,
  createEventPersistence,
  createPlanRuntime,
  createSessionCoordination,
  registerAgentIpc,
} from '#main/agent';
import {
  createBackends,
  createMainEvents,
  createMainProcessState,
  type InvokeInternal,
  type IpcRegistrar,
  type SidecarClient,
} from '#main/core';
import type { OutboxEntry } from '#main/outbox';
import { resolveSessionMessageInput } from '#main/turn-queue';
import type { AgentEvent, AgentEventEnvelope, QueueSummary } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { HostClient } from '#shared/host';
import type { SidecarParams } from '#shared/sidecar';
import { createFakeHost, type FakeHost } from './fake-host.ts';

/**
 * By method. A function is called with the parameters, another value is the answer itself, and a
 * method without an entry answers with an empty object.
 */
type Answers = Record<string, unknown>;

/**
 * Every turn gets this launch. The session 's' is also the one that the host knows and that tell()
 * speaks for.
 */
const launch = {
  providerId: 'provider',
  modelId: 'model',
  projectPath: '/project',
  sidecarParams: { sessionId: 's', provider: { supportsVision: false } } as SidecarParams,
} satisfies AgentRuntimeLaunch;

/** The turns of the main process, with back ends that do as the test says. */
export function createTurns(overrides: Partial<ChatCommandsOptions> = {}) {
  /** All that was done, in its order: calls of the back ends, events and news to the engine. */
  const steps: string[] = [];
  // The details of each step by its name, in the order they came. A step without a detail adds
  // undefined, so the length tells how often it happened.
  const details = new Map<string, unknown[]>();
  const note = (step: string, detail?: unknown) => {
    steps.push(step);
    details.set(step, [...(details.get(step) ?? []), detail]);
  };
  // Goes up with each turn that the host begins, so the ids are turn-1, turn-2 and so on, whatever
  // the session.
  let turns = 0;

  const host: FakeHost = createFakeHost({
    'settings.get': {},
    'session.get': ({ id }) => ({ session: id === 's' && { id, messages: [] } }),
    'session.beginTurn': () => {
      turns += 1;
      return { turnId: `turn-${turns}` };
    },
    'session.endTurn': {},
    'session.appendMessage': { ok: true },
    'session.takeBackPrompt': { takenBack: true },
    'session.truncateFrom': {},
    'session.saveActiveRevision': {},
    'session.list': { sessions: [] },
    'scheduled.finishRun': { ok: true },
    'plans.claimExecution': ({ executionId }) => ({ execution: { id: executionId } }),
    'plans.finishExecution': {},
    'plans.queuedExecutions': { executions: [] },
  });
  // The turn id here differs on purpose from those of the host, so a test notices if the wrong one
  // is used.
  const sidecarAnswers: Answers = {
    'agent.prompt': { turnId: 'told by the agent', accepted: true },
    'agent.executeApprovedPlan': { accepted: true },
  };
  const state = createMainProcessState(false);
  // The engine lists this very array. A test puts entries in it by hand, as push() of the queue
  // below adds none.
  const queued: QueueSummary[] = [];
  const noted = (answer: (method: never, params: never) => unknown) =>
    (async (method: string, params: unknown) => {
      // Noted before the answer is made, so a call that fails is among the steps too. As the
      // function is async, an answer that throws becomes a rejected promise.
      note(method, params);
      return answer(method as never, params as never);
    }) as unknown;
  /** Set to null for a back end that is away. */
  const running: { host: HostClient | null; sidecar: SidecarClient | null } = {
    host: { isAvailable: () => true, call: noted(host.call) as HostClient['call'] },
    sidecar: {
      // Heard from just now, whenever somebody asks, so the sidecar does not seem to hang.
      lastHeardAt: () => performance.now(),
      killForRestart: () => note('sidecar killed'),
      setProjectInstructionRoot: () => {},
      clearProjectInstructionRoot: () => {},
      clearVendorAuthBindings: () => {},
      call: noted((method, params) => {
        const answer = sidecarAnswers[method];
        return typeof answer === 'function' ? answer(params) : (answer ?? {});
      }) as SidecarClient['call'],
    },
  };
  const engine: AgentHostBridge = {
    agentHost: { kick: (sessionId) => note('kick', sessionId), retry: () => note('retry') },
    queue: {
      push: async () => ({}) as QueueSummary,
      list: () => queued,
      // `chat` is made further down. That works because this runs only when a prompt comes; a call
      // during the setup would throw.
      prompt: (request) => chat.prompt(request),
      rest: () => note('rest'),
      remove: async (turnId) => note('remove', turnId),
      cancelSessionMessage: async () => false,
      prioritize: async () => {},
      reorder: async () => ({ moved: true }),
    },
    ingest: () => {},
    // The name of the step holds turn and status, and the error is its detail.
    endTurn: (_sessionId, turnId, status, error) => note(`${turnId} ${status}`, error),
    markAborting: () => note('markAborting'),
    settleApproval: (approvalId, outcome) => note('settleApproval', [approvalId, outcome]),
  };

  // The listeners are added before the parts that get `events` are made, so news from their setup
  // would be noted as well.
  const events = createMainEvents();
  events.agent.event(({ envelope: { event }, turnId }) => {
    // Each agent event leaves two steps: "report" with the turn it was told for, then one named
    // after its type with the event itself.
    note('report', turnId);
    note(`event ${event.type}`, event);
  });
  events.notifications.event((news) => note('notificationChanged', news));
  events.backends.event((status) => note('hostStatus', status));
  events.turns.event((turn) => note('announce', turn));

  const common = {
    backends: createBackends(running),
    // Plans, persistence and chat all get these same objects, so their steps land in one list and
    // they see the same back ends.
    getAgentHostBridge: () => engine,
    logger: {
      // Only the message becomes part of the step. Category and level are dropped.
      app: (_category: string, _level: string, message: string) => note(`log: ${message}`),
    },
    // Read anew at each call, so a test can set `state.quitting` while a turn runs.
    isQuitting: () => state.quitting,
    events,
    resolveAgentRuntimeLaunch: async () => launch,
    persistenceOutbox: {
      // Entries are noted but not kept: the outbox says it is empty whatever was put in.
      enqueue: async (entry: unknown) => note('store', entry),
      flush: async () => note('flush'),
      size: () => 0,
      held: (): OutboxEntry[] => [],
      hold: async (entry: unknown) => note('hold', entry),
      letGo: async () => note('let go'),
    },
  };
  // Comes first, as all parts below share it: it knows which turn is active in which session. A
  // session that becomes free shows up as the step "kick".
  const coordination = createSessionCoordination({
    state,
    onSessionFree: engine.agentHost.kick,
  });
  const emitAgentEvent = createAgentAnnouncer({ coordination, events });
  const plans = createPlanRuntime({
    ...common,
    coordination,
    emitAgentEvent,
    onTurnSettled: async () => note('settled'),
    recoverMissedReplies: async () => {},
  });
  const persistence = createEventPersistence({
    ...common,
    coordination,
    plans,
    emitAgentEvent,
    inflightCheckpointer: {
      // Notes just the content of the message, so a test can follow how the text grew.
      observe: ({ message }) => note('checkpoint', message.content),
      flush: async () => {},
      settle: () => {},
      settleIf: () => {},
    },
  });
  // Filled by registerAgentIpc() below and read by `invoke`, which stands in for a call from a
  // window. A key that nobody registered gives undefined and no error.
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const assertChatAccount = async () => () => {};
  // The overrides come last and win over everything above them. They reach the chat commands
  // alone; plans, persistence and the IPC handlers keep what is made here.
  const chat = createChatCommands({
    ...common,
    coordination,
    plans,
    emitAgentEvent,
    dataDir: '/data',
    assertChatAccount,
    // The reason is in the name of the step, so order() can tell one cancellation from another.
    cancelSessionTools: (_sessionId, reason) => note(`cancel tools: ${reason}`),
    agentExtensions: { cancelPrompts: () => {} },
    resolveSessionMessageInput,
    bindReportingTurn: () => {},
    optionalWorkspaceRoot: async () => null,
    buildComposerCommands: async () => [],
    expandTemplate: async () => undefined,
    ...overrides,
  });
  registerAgentIpc({
    registrar: {
      handle: (key, handler) => void handlers.set(key, handler as (...args: unknown[]) => unknown),
    } as Pick<IpcRegistrar, 'handle'>,
    backends: common.backends,
    state,
    chat,
    queue: engine.queue,
    agentHost: { openQuestions: () => [], leaveToUser() {} },
    assertChatAccount,
    arrivingPrompts: coordination.arrivingPrompts,
  });

  return {
    steps,
    /** The wanted steps as they came, without all others in between. */
    order: (...wanted: string[]): string[] => steps.filter((step) => wanted.includes(step)),
    /** The details of each such step. */
    all: (step: string): unknown[] => details.get(step) ?? [],
    /** The details of the latest such step. */
    detail: (step: string): unknown => details.get(step)?.at(-1),
    host,
    sidecarAnswers,
    running,
    state,
    queued,
    coordination,
    plans,
    persistence,
    emitAgentEvent,
    common,
    chat,
    invoke: (async (key: string, ...args: unknown[]) =>
      handlers.get(key)?.(...args)) as InvokeInternal,

    /** An event as the sidecar tells it, of the running turn unless another is named. */
    tell(event: AgentEvent, envelope: Partial<AgentEventEnvelope> = {}) {
      // Without an active turn this is undefined. The envelope is spread last, so a test can name
      // an earlier turn to send a late event.
      const turnId = coordination.activeTurns.get('s');
      const told: AgentEventEnvelope = { sessionId: 's', ts: 1000, turnId, event, ...envelope };
      // Announced first and stored second. The caller gets the result of storing, to wait for it
      // before looking at the steps.
      emitAgentEvent(told);
      return persistence.persistAgentEvent(told);
    },
  };
}

/** Fails with the code, as an answer of a back end or a collaborator. */
export function failing(code: string, message = 'failed'): () => never {
  // Gives a function, so nothing is thrown until the answer is asked for. As
  // `sidecarAnswers['agent.prompt']`, for example, it makes each prompt to the sidecar reject with
  // this code.
  return () => {
    throw new CodedError(code, message);
  };
}
