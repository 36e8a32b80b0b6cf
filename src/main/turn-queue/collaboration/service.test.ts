/*
 * Runs the collaboration service and its real delivery code between a fake host-core, a fake agent
 * and a fake bridge. An operation goes in through `call`, the fake host-core keeps the resulting
 * message in `messages`, and a turn that starts leaves its idempotency key in `queued`. The flags
 * in `state` are read at the time of each request, so a test can change the conditions between two
 * steps or in the middle of one. A fresh `setUp` in each test keeps the records apart.
 */
import { describe, expect, it, vi } from 'vitest';
import { CodedError } from '#shared/errors';
import type { CollaborationMessage, HostClient } from '#shared/host';
import { RacpError } from '#shared/racp';
import { fakeBackends } from '#test/fake-host';
import type { AgentHostBridge } from '../bridge/bridge.ts';
import { createSessionCollaborationService } from './service.ts';

/**
 * The turn id equals the initial `state.activeTurn`, which is what makes this context one that may
 * send.
 */
const CALLER = { pluginId: 'plugin', sessionId: 'a', turnId: 'turn', invocationId: 'call' };

/** The service between a host-core that keeps messages and an engine that queues them. */
function setUp() {
  const messages: CollaborationMessage[] = [];
  const queued: string[] = [];
  const state = {
    activeTurn: 'turn' as string | undefined,
    isQuitting: false,
    isStored: true,
    hasAgent: true,
    hasPlugin: true,
    isLeftToUser: false,
    pendingConfirmations: 1,
    stored: 'idle',
  };
  const calls: string[] = [];
  const models = [
    { key: 'p/plain', availableForSubagents: false, isDefault: false },
    { key: 'p/usual', availableForSubagents: false, isDefault: true },
    { key: 'p/team/helper', availableForSubagents: true, isDefault: false },
  ];

  // Stands in for both spawning and sending: without a `sessionId` the target is 'new', and the
  // kind is 'task' unless the parameters name one. The status comes last, so a message starts out
  // queued whatever was passed.
  const post = (params: Partial<CollaborationMessage> & { sessionId?: string }) => {
    const message = {
      id: `m${messages.length + 1}`,
      kind: 'task',
      targetSessionId: params.sessionId ?? 'new',
      ...params,
      status: 'queued',
    } as CollaborationMessage;
    messages.push(message);
    return { message };
  };
  const find = (messageId: string) => messages.find(({ id }) => id === messageId);
  // Reading a message gives a copy, so a delivery holds what it has read even after `fail` has
  // changed the stored one. Starting a turn changes no status here: a delivered message stays
  // 'queued' and would be listed as pending again.
  const answers: Record<string, (params: never) => unknown> = {
    'providers.list': () => ({ providers: [] }),
    'plugins.list': () => ({ plugins: [{ id: 'plugin', enabled: true }] }),
    'session.collaboration.spawn': post,
    'session.collaboration.send': post,
    'session.collaboration.message': ({ messageId }: { messageId: string }) => ({
      message: find(messageId) && { ...find(messageId) },
    }),
    'session.collaboration.pending': () => ({
      messages: messages.filter(({ status }) => status === 'queued'),
    }),
    'session.collaboration.fail': ({ messageId, ...failure }: { messageId: string }) =>
      Object.assign(find(messageId) ?? {}, { status: 'failed', ...failure }),
    'session.collaboration.cancel': ({ sessionId }: { sessionId: string }) => ({
      sessionId,
      messageIds: ['m1'],
      runningTurnIds: ['turn', 'ended'],
    }),
    'session.collaboration.status': () => ({ sessionId: 'b', status: state.stored }),
  };
  const host = {
    isAvailable: () => true,
    call: async (method: string, params: never) => {
      calls.push(method);
      // Methods without an entry, such as `settings.get` or the one that settles a turn, answer
      // with an empty object and are traceable only through `calls`.
      return answers[method]?.(params) ?? {};
    },
  } as unknown as HostClient;

  // A test that makes one start fail replaces this body for that start, so a refused delivery
  // leaves nothing in `queued`.
  const startTurn = vi.fn(async (_principal: unknown, request: { idempotencyKey?: string }) => {
    queued.push(String(request.idempotencyKey));
    return { turn: { id: 'delivery' } };
  });
  const bridge = {
    agentHost: {
      startTurn,
      leaveToUser() {},
      isLeftToUser: () => state.isLeftToUser,
      // One turn id carries a limit, so a test chooses between limited and unlimited senders by
      // the turn alone.
      limitOf: (turnId: string) => (turnId === 'limited' ? 'ask' : undefined),
    },
    queue: { list: () => [], cancelSessionMessage: vi.fn(async () => true) },
    interruptSessionMessage: vi.fn(async () => true),
  };
  const sidecar = {
    call: async (_method: string, { sessionId }: { sessionId: string }) => ({
      status: { sessionId, isRunning: true, pendingToolConfirmations: state.pendingConfirmations },
    }),
  };
  const service = createSessionCollaborationService({
    backends: fakeBackends(
      () => host,
      () => (state.hasAgent ? (sidecar as never) : null),
    ),
    bridge: bridge as unknown as AgentHostBridge,
    getActiveTurn: () => state.activeTurn,
    flushTranscript: async () => state.isStored,
    isPluginLoaded: () => state.hasPlugin,
    isQuitting: () => state.isQuitting,
    onChanged: () => {},
    log: () => {},
    listReadyPluginModels: () => models,
  });
  return {
    service,
    state,
    messages,
    queued,
    calls,
    startTurn,
    bridge,
    post,
    call: (operation: string, data: object = {}, context: object = CALLER) =>
      service.invoke({
        operation: `session/collaboration/${operation}`,
        args: [data],
        source: 'plugin',
        pluginContext: context,
      }),
  };
}

describe('spawning', () => {
  // Without a key the helper wins although 'p/usual' comes earlier, because a model for subagents
  // goes before the default. Its key 'p/team/helper' is split at the first slash only, which
  // leaves 'team/helper' as the model id.
  it.each([
    { modelKey: undefined, chosen: 'team/helper' },
    { modelKey: 'p/usual', chosen: 'usual' },
    { modelKey: 'p/plain', refused: 'Model "p/plain" is not enabled for AI delegation.' },
    { modelKey: 'p/none', refused: 'No matching configured model is available' },
  ])('chooses a model that agents may use: $modelKey', async ({ modelKey, chosen, refused }) => {
    const { call, messages } = setUp();
    const spawned = call('spawn', { task: 'Do it', modelKey });
    if (refused) await expect(spawned).rejects.toThrow(refused);
    else
      await expect(spawned).resolves.toEqual({
        sessionId: 'new',
        messageId: 'm1',
        status: 'queued',
      });
    // For a refused model `chosen` is undefined, and so must be the first message: the refusal
    // comes before host-core is asked to store anything.
    expect(messages[0]).toEqual(
      chosen && expect.objectContaining({ providerId: 'p', modelId: chosen }),
    );
  });
});

// Only the first row has a `code`, the one expected for reading a status. The other two name a
// plugin, which is enough to read but not to send.
it.each([
  { name: 'somebody who is no plugin', context: {}, code: 'PERMISSION_DENIED' },
  { name: 'a plugin that serves no tool call', context: { pluginId: 'plugin' } },
  { name: 'a tool call whose turn is over', turn: 'next' },
])('lets only the running turn speak for its session, not $name', async (test) => {
  const { call, state, messages } = setUp();
  // The third row passes no context and so gets `CALLER`, whose 'turn' no longer matches the
  // active 'next'.
  state.activeTurn = test.turn ?? 'turn';
  const denied = { code: 'PERMISSION_DENIED', errorCode: 'PERMISSION_DENIED' };
  const message = { sessionId: 'b', content: 'Hello' };
  await expect(call('send', message, test.context)).rejects.toMatchObject(denied);
  expect(messages).toEqual([]);
  const status = call('status', { sessionId: 'b' }, test.context);
  if (test.code) await expect(status).rejects.toMatchObject({ code: test.code });
  else await expect(status).resolves.toMatchObject({ sessionId: 'b' });
});

describe('a delivery', () => {
  it('happens once, however often it is asked for', async () => {
    const { service, call, queued, messages } = setUp();
    const sending = call('send', { sessionId: 'b', content: 'Hello' });
    // The send stores its message before the drain reads the pending ones, so both come to the
    // same message. The fake queue always looks empty, so it is the promise shared by `dispatch`
    // that keeps this to one start.
    await Promise.all([service.drain(), sending, service.drain()]);
    expect(queued).toEqual(['session-message:m1']);
    expect(messages[0]?.kind).toBe('message');
  });

  it('has the limit of the turn that sends it', async () => {
    const { call, state, startTurn } = setUp();
    for (const turnId of ['turn', 'limited']) {
      // The active turn has to change along with the context, or the second send would be refused
      // before its limit is looked up.
      state.activeTurn = turnId;
      await call('send', { sessionId: 'b', content: 'Hello' }, { ...CALLER, turnId });
    }
    expect(startTurn.mock.calls).toMatchObject([
      [{}, { permissionMode: undefined }],
      [{}, { permissionMode: 'ask' }],
    ]);
  });

  it('says why it begins nothing yet', async () => {
    const { call, state } = setUp();
    const send = () => call('send', { sessionId: 'b', content: 'Hello' });
    expect(await send()).not.toHaveProperty('note');
    state.isLeftToUser = true;
    expect(await send()).toMatchObject({ note: expect.stringContaining('waits for its user') });
  });

  it.each([
    ['the queue is full', new RacpError('AGENT_BUSY', 'the session queue is full')],
    ['the user stops the session', new CodedError('TURN_ABORTED', 'The turn was stopped')],
  ])('of a notice waits while %s', async (_, obstacle) => {
    const { service, startTurn, post, messages, queued } = setUp();
    post({ kind: 'completion' });
    // Only the first start is refused. The message is a completion and the error a passing one, so
    // the first drain records no failure and the second delivers it.
    startTurn.mockRejectedValueOnce(obstacle);
    await service.drain();
    expect([messages[0]?.status, queued]).toEqual(['queued', []]);
    await service.drain();
    expect(queued).toEqual(['session-message:m1']);
  });

  it('that fails is stored, shortened, as one whose sender knows', async () => {
    const { call, startTurn, messages } = setUp();
    startTurn.mockRejectedValueOnce(new RacpError('NOT_FOUND', 'x'.repeat(3000)));
    await expect(call('send', { sessionId: 'b', content: 'Hello' })).rejects.toThrow('xxx');
    // The stored text is cut to 2000 characters: 'NOT_FOUND: ' takes 11, which leaves 1989 of the
    // 3000. `isKnown` is set because the sender was still waiting for the answer.
    expect(messages[0]).toMatchObject({
      status: 'failed',
      error: `NOT_FOUND: ${'x'.repeat(1989)}`,
      isKnown: true,
    });
  });

  // The fake host-core lists only 'plugin' as enabled, so that one counts as away for a moment
  // while 'removed' fails for good. Without an agent the drain stops before it dispatches
  // anything.
  it.each([
    // Plugins start after the window, or anew after an update.
    { reason: 'hasPlugin', pluginId: 'plugin', status: 'queued' },
    { reason: 'hasPlugin', pluginId: 'removed', status: 'failed' },
    { reason: 'hasAgent', status: 'queued' },
    { reason: 'isQuitting', status: 'queued' },
  ] as const)('that can not be now is $status: $reason, $pluginId', async (test) => {
    const { reason, pluginId, status } = test;
    const { service, state, post, startTurn, messages } = setUp();
    post({ pluginId });
    if (reason !== 'isQuitting') {
      state[reason] = false;
    } else {
      // Quitting has to begin inside the start, since a drain that finds the application quitting
      // already delivers nothing. The error has no code, so it is the quitting alone that keeps
      // the message from being marked as failed.
      startTurn.mockImplementationOnce(async () => {
        state.isQuitting = true;
        throw new Error('agent sidecar disposed');
      });
    }
    await service.drain();
    expect(messages[0]?.status).toBe(status);
  });
});

it('reports the end of a turn when its transcript is stored', async () => {
  const { service, state, calls } = setUp();
  const settled = () => calls.filter((method) => method.endsWith('.settle')).length;
  state.isStored = false;
  // The turn is remembered although nothing is reported. The first drain after the transcript is
  // stored reports it and forgets it, so the second adds no call.
  await service.settle('b', 'turn');
  expect(settled()).toBe(0);
  state.isStored = true;
  await service.drain();
  await service.drain();
  expect(settled()).toBe(1);
});

it('takes a task back from the queue, and stops it when it runs', async () => {
  const { call, bridge } = setUp();
  await expect(call('cancel', { sessionId: 'b' })).resolves.toEqual({
    sessionId: 'b',
    cancelled: true,
    sessionRetained: true,
  });
  expect(bridge.queue.cancelSessionMessage.mock.calls).toEqual([['b', 'm1']]);
  // The fake host-core names 'turn' and 'ended' as running, but only the one that is still active
  // is interrupted.
  expect(bridge.interruptSessionMessage.mock.calls).toEqual([['b', 'turn']]);
});

// The fake agent says in each row that the session runs, which overrules a stored 'idle'. A
// question that waits for permission, whether the agent counts it or the store tells of it, goes
// before 'running'.
it.each([
  ['idle', 0, 'running'],
  ['idle', 1, 'waiting_permission'],
  ['waiting_permission', 0, 'waiting_permission'],
])('of a session stored as %s whose agent asks %i questions, tells %s', async (...test) => {
  const { call, state } = setUp();
  const [stored, pendingConfirmations, status] = test;
  Object.assign(state, { stored, pendingConfirmations });
  await expect(call('status', { sessionId: 'b' })).resolves.toMatchObject({
    status,
    observedAt: expect.any(String),
  });
});
