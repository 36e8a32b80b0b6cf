/*
 * Runs the bridge with its engine against faked chat commands and a faked host, and checks what
 * reaches both and which events come back. Each test calls `setUp` for its own state, pushes
 * prompts, and finishes turns by hand with `end`, which frees the session and kicks the queue. The
 * fakes share one `calls` list, which tests empty midway to look at a single step. Replacing an
 * entry of `commands` makes that command fail.
 */
import { describe, expect, it, vi } from 'vitest';
import type { ChatCommands } from '#main/agent';
import type { PermissionMode } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { HostClient } from '#shared/host';
import { RacpError, type RacpEvent, type RacpTurn } from '#shared/racp';
import { fakeBackends } from '#test/fake-host';
import { createAgentHostBridge, DESKTOP_PRINCIPAL } from './bridge.ts';

/** A bridge over chat commands and a host-core that remember their calls. */
async function setUp() {
  const calls: [string, unknown][] = [];
  const session: { permissionMode: PermissionMode } = { permissionMode: 'ask' };
  // Stands for the busy session: the faked `prompt` sets it and `end` clears it, so a second push
  // waits until the test ends the first turn.
  let running = false;
  let turns = 0;

  const hostAnswers: Record<string, (params: never) => unknown> = {
    'session.get': ({ id }: { id: string }) =>
      id === 's' ? { session: { id, title: '', planningState: 'inactive', ...session } } : {},
    'session.queueRemove': () => ({ removed: true }),
    'plans.pending': () => ({ plans: [{ id: 'plan', turnId: 't', toolCallId: 'c' }] }),
  };
  const host = {
    isAvailable: () => true,
    call: async (method: string, params: never) => {
      // Session lookups and queue upkeep stay out of `calls`, so tests can compare the list
      // exactly. Methods such as `session.collaboration.cancel` are still recorded.
      if (!method.startsWith('session.get') && !method.startsWith('session.queue')) {
        calls.push([method, params]);
      }
      return hostAnswers[method]?.(params) ?? {};
    },
  } as unknown as HostClient;

  const commands: Record<string, (request: never) => unknown> = {
    prompt() {
      running = true;
      turns += 1;
      return { turnId: `turn-${turns}` };
    },
    // Both report each answer, also when the engine itself has given it.
    resolvePermission: ({ requestId }: { requestId: string }) =>
      bridge.settleApproval(requestId, { decision: 'deny' }),
    // `bridge` is declared further down, which works because this runs only once a test answers a
    // plan. It reports "reject" whatever the real answer was, so a report that got through would
    // show in the events.
    resolvePlan: ({ proposalId }: { proposalId: string }) =>
      bridge.settleApproval(proposalId, { decision: 'reject' }),
  };
  const chat = new Proxy({} as ChatCommands, {
    // Any command name gives a function that records its call, and one without an entry in
    // `commands` answers `{}`. The entry is looked up at call time, so a test can replace it after
    // `setUp`, and a throw becomes a rejected promise.
    get: (_, name: string) => async (request: never) => {
      calls.push([name, request]);
      return commands[name]?.(request) ?? {};
    },
  });

  const log = vi.fn();
  const bridge = createAgentHostBridge({
    chat,
    backends: fakeBackends(() => host),
    isSessionBusy: () => running,
    log,
  });
  const events: RacpEvent[] = [];
  await bridge.agentHost.attach(DESKTOP_PRINCIPAL, {
    sessionId: 's',
    onEvent: (event) => events.push(event),
  });
  // Drops what attaching has recorded. The array is emptied in place because the fakes go on
  // pushing to this same one.
  calls.length = 0;
  return {
    bridge,
    calls,
    commands,
    log,
    session,
    events: (kind: string) =>
      events.filter((event) => event.kind.startsWith(kind)).map(({ payload }) => payload),
    end: async (kind: 'agent_end' | 'error') => {
      // Must come before the kick, or `isSessionBusy` would still answer true and the next prompt
      // would stay queued.
      running = false;
      const event =
        kind === 'error'
          ? { type: kind, error: { code: 'TURN_ABORTED', message: 'stopped' } }
          : { type: kind };
      bridge.ingest({ sessionId: 's', ts: 0, turnId: `turn-${turns}`, event });
      bridge.agentHost.kick('s');
      // Lets the promise steps set off by the kick run, so that the next prompt has reached
      // `calls` when the test goes on.
      await new Promise(setImmediate);
    },
  };
}

const push = (content: string, extra = {}) => ({ sessionId: 's', content, ...extra });

it('starts a prompt at once in a free session, and queues the next', async () => {
  const { bridge, calls } = await setUp();
  const attachments = [{ path: 'a.txt', name: 'a.txt' }];
  await expect(bridge.queue.push(push('a', { attachments }))).resolves.toMatchObject({
    position: 0,
    createdAt: expect.stringMatching(/^\d{4}-/),
  });
  await expect(bridge.queue.push(push('b'))).resolves.toMatchObject({ content: 'b', position: 1 });
  // `toMatchObject` also compares the array's length, so this shows that "b" was not handed to
  // `prompt`.
  expect(calls).toMatchObject([['prompt', push('a', { attachments })]]);
  await expect(bridge.queue.push({ sessionId: 'x', content: 'a' })).rejects.toMatchObject({
    errorCode: 'NOT_FOUND',
    message: 'session x is unknown',
  });
});

it.each([
  { admitted: 'ask', now: 'auto', runs: { permissionMode: 'ask' } },
  { admitted: 'auto', now: 'auto', runs: {} },
  // What the session allows now counts for every call.
  { admitted: 'auto', now: 'ask', runs: {} },
] as const)('runs a prompt admitted with $admitted in a session with $now', async (test) => {
  const { bridge, calls, session, end } = await setUp();
  session.permissionMode = test.admitted;
  await bridge.queue.push(push('now'));
  await bridge.queue.push(push('later'));
  calls.length = 0;
  // The mode changes between admission and start. Admitted with "ask" and now "auto", the stricter
  // "ask" differs from the session's mode and is sent along; in the other two rows the stricter
  // mode is the session's own, so none is sent.
  session.permissionMode = test.now;
  await end('agent_end');
  const queued = { queuedId: expect.any(String), mayHaveWaited: true };
  const later = push('later', { ...test.runs, ...queued } as object);
  expect(calls).toEqual([['prompt', later]]);
});

it('tells an interrupted turn from one that is done, and only that one', async () => {
  const { bridge, end, events } = await setUp();
  const ends = ['agent_end', 'agent_end', 'error', 'agent_end'] as const;
  for (const [index, kind] of ends.entries()) {
    await bridge.queue.push(push(`${index}`));
    // Marks turns 0 and 2. Turn 0 ends with "agent_end" and counts as interrupted, while turn 2
    // ends with "error" and stays failed. Turns 1 and 3 complete, which shows that both kinds of
    // end clear the mark.
    if (index % 2 === 0) bridge.markAborting('s');
    await end(kind);
  }
  const statuses = events('turn.').map((news) => (news as { turn: RacpTurn }).turn.status);
  const over = statuses.filter((status) => status !== 'running');
  expect(over).toEqual(['interrupted', 'completed', 'failed', 'completed']);
});

it('settles an answer of its own once, although the command reports it too', async () => {
  const { bridge, calls, events } = await setUp();
  const { agentHost } = bridge;
  for (const requestId of ['p', 'q']) {
    const call = { requestId, sessionId: 's', toolCallId: requestId, toolName: 'Bash' };
    const request = { ...call, argsPreview: {}, risk: 'high', reason: '' } as const;
    const event = { type: 'tool_permission_request', request } as const;
    bridge.ingest({ sessionId: 's', ts: 0, event });
  }
  const event = { type: 'planning_state', state: 'awaiting_approval', proposalId: 'plan' } as const;
  bridge.ingest({ sessionId: 's', ts: 0, event });

  // The faked command reports "deny" while this answer is being given. The event below still says
  // "allow-once", because the bridge skips the report.
  await agentHost.respondApproval(DESKTOP_PRINCIPAL, { approvalId: 'p', decision: 'allow-once' });
  await agentHost.respondApproval(DESKTOP_PRINCIPAL, {
    approvalId: 'plan',
    decision: 'approve',
    permissionMode: 'auto',
  });
  // Nothing in the engine is answering "q", so this report does settle it. The "inherit" mode is
  // left out of the event.
  bridge.settleApproval('q', { decision: 'deny', permissionMode: 'inherit' });
  expect(events('approval.resolved')).toEqual([
    { id: 'p', status: 'resolved', decision: 'allow-once' },
    { id: 'plan', status: 'resolved', decision: 'approve', permissionMode: 'auto' },
    { id: 'q', status: 'resolved', decision: 'deny' },
  ]);
  // `turnId` and `toolCallId` come from the host's `plans.pending` answer, not from the response
  // given above.
  const contract = { proposalId: 'plan', sessionId: 's', turnId: 't', toolCallId: 'c' };
  expect(calls).toContainEqual([
    'resolvePlan',
    { ...contract, action: 'approve', targetPermissionMode: 'auto' },
  ]);
});

describe('a message of another session', () => {
  const message = { sessionMessageId: 'm' };

  it('is recorded as cancelled only when its turn was', async () => {
    const { bridge, calls, end } = await setUp();
    await bridge.queue.push(push('now'));
    const first = await bridge.queue.push(push('a', message));
    const second = await bridge.queue.push(push('b', message));
    await end('agent_end');
    calls.length = 0;
    // The end of "now" has started the first message, so its removal conflicts. The turn is
    // cancelled before the host is told, hence no cancellation is recorded for a message already
    // being delivered.
    await expect(bridge.queue.remove(first.id)).rejects.toMatchObject({ errorCode: 'CONFLICT' });
    expect(calls).toEqual([]);
    await bridge.queue.remove(second.id);
    const cancelled = { sessionId: 's', messageId: 'm' };
    expect(calls).toEqual([['session.collaboration.cancel', cancelled]]);
  });

  it.each([
    { error: new RacpError('FORBIDDEN', 'no'), failures: [{ messageId: 'm', error: 'no' }] },
    // The session runs another turn, so the message waits for that one.
    { error: new CodedError('AGENT_BUSY', 'busy'), failures: [] },
  ])('that cannot be delivered is reported to its sender: $error.message', async (test) => {
    const { bridge, calls, commands } = await setUp();
    // The session is free, so the push starts the prompt at once and its caller gets the error.
    // AGENT_BUSY is among the `PASSING_CODES` and leaves no failure record; FORBIDDEN is not, and
    // leaves one.
    commands.prompt = () => {
      throw test.error;
    };
    await expect(bridge.queue.push(push('a', message))).rejects.toThrow(test.error.message);
    const reported = calls.filter(([method]) => method === 'session.collaboration.fail');
    expect(reported.map(([, params]) => params)).toEqual(test.failures);
  });
});

it('never fails to steer', async () => {
  const { bridge, commands } = await setUp();
  const { turn } = await bridge.agentHost.startTurn(DESKTOP_PRINCIPAL, {
    sessionId: 's',
    admission: 'reject_if_busy',
    input: { text: 'a' },
    context: { requestId: 'r' },
  });
  const steer = () => bridge.agentHost.steerTurn(DESKTOP_PRINCIPAL, turn.id, { text: 'b' });
  // The faked `steer` answers `{}`. Only an explicit `accepted: false` counts as a refusal, so
  // this is accepted.
  await expect(steer()).resolves.toEqual({ accepted: true });
  commands.steer = () => {
    throw new Error('The target turn has ended');
  };
  // The runtime port catches the error, logs it and turns it into a refusal.
  await expect(steer()).resolves.toEqual({ accepted: false });
});
