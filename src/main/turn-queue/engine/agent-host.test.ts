/*
 * Exercises `AgentHost`, the engine that admits, queues, starts and ends turns, against an
 * in-memory store and a fake agent that runs one turn at a time. `setUp` wires these together, and
 * its helpers share the id of the running turn: `push` asks for a turn, `end` finishes the running
 * one and gives the engine a chance to start the next, `begin` occupies the agent without the
 * engine. What reaches the agent lands in `delivered`, what still waits is read through `waiting`.
 * Passing one store to two `setUp` calls plays a restart. The later tests feed agent events into
 * the engine and check approvals, questions and the event log.
 */
import { describe, expect, it, vi } from 'vitest';
import type { AgentEvent } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { QueueRecord } from '#shared/host';
import type { RacpCursor, RacpEvent, RacpPrincipal, RacpRole } from '#shared/racp';
import { AgentHost, type AgentHostOptions } from './agent-host.ts';
import type { PromptRequest, QueueStore, SessionSummary } from './ports.ts';

const USER: RacpPrincipal = { subject: 'user', roles: ['owner'], pairedDevice: true };

/** Sorts as host-core does. */
function memoryStore(): QueueStore {
  // Kept in the order of arrival. `list` sorts a copy, and as that sort is stable, records of
  // equal rank stay in this order.
  const records: QueueRecord[] = [];
  // A record without a priority, or with `undefined` for one, ranks behind those that have one.
  // Lower numbers come first, so priorities 1 and 2 precede the rest.
  const rank = ({ priority = Number.MAX_VALUE }: QueueRecord) => priority;
  const find = (id: string) => records.find((record) => record.id === id);
  return {
    list: async () => [...records].sort((left, right) => rank(left) - rank(right)),
    async push(record) {
      records.push({ ...record, createdAt: '' });
    },
    has: async (_sessionId, id) => find(id) !== undefined,
    async remove(id) {
      const record = find(id);
      if (record) records.splice(records.indexOf(record), 1);
      return record !== undefined;
    },
    async prioritize(id) {
      // One more than the highest in use, so a newly prioritised turn goes behind those
      // prioritised earlier. With none in use, `Math.max(0, ...)` gives 0 and the first gets 1;
      // the next gets 2.
      const priority = 1 + Math.max(0, ...records.map((record) => record.priority ?? 0));
      Object.assign(find(id) ?? {}, { priority });
      return priority;
    },
    async demote(id) {
      const record = find(id);
      if (!record) return;
      // Without its priority the record would fall back to its place of arrival. Putting it at the
      // start of the array makes it first among those without priority, yet still behind those
      // that have one.
      records.splice(records.indexOf(record), 1);
      records.unshift({ ...record, priority: undefined });
    },
    async reorder(id, direction) {
      const from = records.findIndex((record) => record.id === id);
      const [record] = records.splice(from, 1);
      if (record) records.splice(from + (direction === 'up' ? -1 : 1), 0, record);
      return true;
    },
  };
}

/** An engine over one agent, which runs a turn of session "s" until it is told to `end` it. */
function setUp(queueStore = memoryStore()) {
  // Holds the contents the agent has accepted, in order. A refused prompt throws before it gets
  // here, so a missing entry means the turn did not start through the default `prompt`.
  const delivered: string[] = [];
  const complaints: unknown[] = [];
  const session = { permissionMode: 'ask', planningState: 'inactive' } as const;
  // The runtime's id of the turn in progress, or undefined when the agent is idle. `isBusy`,
  // `prompt`, `begin` and `end` share it.
  let running: string | undefined;
  let turns = 0;

  // Counts up, so the first turn of a setup is `runtime-1`, the next `runtime-2`. It leaves
  // `delivered` alone, which lets tests tell a turn begun this way from one that was prompted.
  const begin = () => {
    turns += 1;
    running = `runtime-${turns}`;
    return running;
  };
  const options = {
    runtime: {
      isBusy: () => running !== undefined,
      prompt: vi.fn(async ({ content, queuedId }: PromptRequest) => {
        // Checked before the record is removed, so a prompt refused as busy leaves the queue in
        // the store as it was.
        if (running) throw new CodedError('AGENT_BUSY', 'the session already runs a turn');
        // The agent's side takes the record out of the store when it accepts the prompt. A record
        // that is gone therefore means that its turn was accepted, which the engine can ask about
        // with `has` after a lost answer.
        if (queuedId) await queueStore.remove(queuedId);
        delivered.push(content);
        return { turnId: begin() };
      }),
      steer: async () => ({ accepted: true }),
      stop: async () => ({ requested: true }),
      abort: async () => {},
      respondInput: vi.fn(async () => {}),
    },
    sessions: {
      get: vi.fn(
        async (id: string): Promise<SessionSummary> => ({
          id,
          title: id,
          mode: 'agent' as const,
          ...session,
          createdAt: '',
          updatedAt: '',
        }),
      ),
    },
    approvals: {
      resolveTool: vi.fn(async () => {}),
      resolveContract: vi.fn(async () => {}),
      listPendingTools: async () => [],
    },
    queueStore,
    onQueueChange: () => {},
    onStartFailed: (_sessionId, error) => complaints.push(error),
  } satisfies AgentHostOptions;
  const engine = new AgentHost(options);

  return {
    engine,
    options,
    delivered,
    complaints,
    /** Another turn takes the session, past the engine. */
    begin,
    // Starts at once if the session is free and its queue may move, and otherwise waits. A
    // `messageId` marks the text as sent by another session, which the engine treats differently
    // from the user's own prompts in several tests below.
    push: async (text: string, extra: { key?: string; messageId?: string } = {}) => {
      const { turn } = await engine.startTurn(USER, {
        sessionId: 's',
        admission: 'queue',
        idempotencyKey: extra.key,
        input: { text, ...(extra.messageId && { sessionMessageId: extra.messageId }) },
        context: { requestId: 'r' },
      });
      return turn;
    },
    // The engine's own view of the queue; the store's order has to be checked separately through
    // `list`.
    waiting: () => engine.queueEntries('s').map(({ content }) => content),
    async end(status: 'completed' | 'failed' = 'completed') {
      const ended = running;
      // Cleared before the engine hears of the end, because the engine may start the next turn in
      // response and `prompt` refuses while an id is set. With nothing running `endTurn` is
      // skipped, so tests can call `end` more often than there are turns.
      running = undefined;
      if (ended) engine.endTurn('s', ended, status);
      // Long enough for the next turn to start, if it can.
      await new Promise(setImmediate);
    },
    // The viewer stays attached, so the returned array goes on filling after this method has
    // returned.
    async events() {
      const events: RacpEvent[] = [];
      await engine.attach(
        { subject: 'x', roles: ['viewer'] },
        {
          sessionId: 's',
          onEvent: (event) => events.push(event),
        },
      );
      return events;
    },
  };
}

it('answers who waits only so long, and tells them later of an agent that has not begun', async () => {
  const { engine, options } = setUp();
  // A placeholder until the promise below is built. Its executor runs synchronously, so `fail` is
  // the real `reject` well before it is called.
  let fail = (_error: unknown) => {};
  options.runtime.prompt.mockReturnValueOnce(
    new Promise((_, reject) => {
      fail = reject;
    }),
  );
  const onLateFailure = vi.fn();
  const { turn } = await engine.startTurn(USER, {
    sessionId: 's',
    admission: 'reject_if_busy',
    input: { text: 'slow' },
    context: { requestId: 'r' },
    patience: { ms: 10, onLateFailure },
  });
  // The prompt has not been answered yet. After the 10 ms of patience the caller gets the turn as
  // running, and the later rejection reaches `onLateFailure` with the same turn, now failed.
  expect(turn.status).toBe('running');
  const error = new CodedError('HOST_UNAVAILABLE', 'gone');
  fail(error);
  const failed = expect.objectContaining({ id: turn.id, status: 'failed' });
  await vi.waitFor(() => expect(onLateFailure).toHaveBeenCalledWith(error, failed));
});

describe('the queue', () => {
  it('delivers one turn after the other, those at the front first', async () => {
    const { engine, push, end, waiting, delivered } = setUp();
    await expect(push('now')).resolves.toMatchObject({ status: 'running' });
    const ids = new Map<string, string>();
    for (const text of ['a', 'b', 'c', 'd']) ids.set(text, (await push(text)).id);
    const id = (text: string) => ids.get(text) ?? '';

    // `now` is running, so a, b, c and d wait. Prioritising d and then b gives d, b, a, c; asking
    // again for b is a conflict, since it has its priority already.
    await engine.prioritizeTurn(USER, id('d'));
    await engine.prioritizeTurn(USER, id('b'));
    await expect(engine.prioritizeTurn(USER, id('b'))).rejects.toMatchObject({ code: 'CONFLICT' });
    // c passes a, which gives d, b, c, a. It cannot go further up, because b above it is
    // prioritised, and d does not move down past b either: reordering works among turns without
    // priority.
    expect(await engine.reorderTurn(USER, id('c'), 'up')).toEqual({ moved: true });
    expect(await engine.reorderTurn(USER, id('c'), 'up')).toEqual({ moved: false });
    expect(await engine.reorderTurn(USER, id('d'), 'down')).toEqual({ moved: false });
    expect(waiting()).toEqual(['d', 'b', 'c', 'a']);

    await engine.cancelTurn(USER, id('b'));
    // Cancelling twice gives the same answer instead of an error. A turn that has been delivered,
    // like a below, can no longer be cancelled and is a conflict.
    expect(await engine.cancelTurn(USER, id('b'))).toMatchObject({ status: 'canceled' });
    for (let turn = 0; turn < 5; turn += 1) await end();
    expect(delivered).toEqual(['now', 'd', 'c', 'a']);
    await expect(engine.cancelTurn(USER, id('a'))).rejects.toMatchObject({ code: 'CONFLICT' });
  });

  it.each([
    ['has made room', 'completed', false, true],
    ['has made room for one that was removed', 'completed', true, true],
    ['was stopped', 'failed', false, undefined],
  ] as const)('tells a turn whether the one before it %s', async (...row) => {
    const [, status, isRemoved, interrupts] = row;
    const { engine, options, push, end } = setUp();
    // `rename` runs while the other two wait, and the changelog is then moved to the front. If
    // `rename` completes, the next prompt carries `interrupts: true`, even when the changelog was
    // cancelled and `tidy up` follows instead. After a failed end the flag is absent, though the
    // prioritised turn still starts.
    await push('rename');
    await push('tidy up');
    const { id } = await push('and the changelog');
    await engine.prioritizeTurn(USER, id);
    if (isRemoved) await engine.cancelTurn(USER, id);
    await end(status);
    await end();
    const sent = options.runtime.prompt.mock.calls.map(([request]) => request.interrupts);
    // The length counts too: three prompts are expected when nothing was removed, two when the
    // changelog was. The turn that follows the interrupting one has no flag again.
    expect(sent.slice(0, 3)).toEqual([undefined, interrupts, ...(isRemoved ? [] : [undefined])]);
  });

  it('takes eight turns', async () => {
    const { push, end } = setUp();
    // Nine pushes fill the queue: the first runs at once and eight wait. The tenth is refused with
    // `queueFull`, and after one turn has left, seven wait and the new one takes position 8.
    for (let turn = 0; turn < 9; turn += 1) await push(`${turn}`);
    const refusal = { code: 'AGENT_BUSY', details: { queueFull: true } };
    await expect(push('one more')).rejects.toMatchObject(refusal);
    await end();
    await expect(push('one more')).resolves.toMatchObject({ queuePosition: 8 });
  });

  it('waits while a plan waits for its answer', async () => {
    const { engine, options, push, delivered } = setUp();
    // Read before the one-time answer is set up, or this call would use it up. The push then sees
    // a plan awaiting approval and waits although the agent is idle, while the kick reads the
    // ordinary session and delivers.
    const session = await options.sessions.get('s');
    options.sessions.get.mockResolvedValueOnce({
      ...session,
      planningState: 'awaiting_approval',
    } as never);
    await push('later');
    expect(delivered).toEqual([]);
    engine.kick('s');
    await vi.waitFor(() => expect(delivered).toEqual(['later']));
  });

  it('leaves to the user what other sessions send after their Stop, not their own prompts', async () => {
    const { engine, push, end, waiting, delivered } = setUp();
    await push('now');
    await push('report', { messageId: 'm' });
    await push('mine');
    // From here on `report` is held back, as it came with a message id, while `mine` is the user's
    // and still runs. `news` arrives with the agent idle and is held back as well.
    engine.leaveToUser('s');
    await end();
    await end();
    const news = await push('news', { messageId: 'n' });
    expect(engine.isLeftToUser(news.id)).toBe(true);
    expect([delivered, waiting()]).toEqual([
      ['now', 'mine'],
      ['report', 'news'],
    ]);
    // A prompt of the user's own releases what was held. It joins at the end, so `report` and
    // `news` go before it.
    await push('go on');
    for (let turn = 0; turn < 3; turn += 1) await end();
    expect(delivered.slice(2)).toEqual(['report', 'news', 'go on']);
  });

  it('rests in a session that was put away, though somebody looks at it', async () => {
    const { engine, push, end, delivered } = setUp();
    await push('now');
    const { id } = await push('later');
    // With `queueRests` even the user's own prompt stays, which would have gone on in the test
    // above. Attaching a viewer does not wake the queue; prioritising a turn does.
    engine.leaveToUser('s', { queueRests: true });
    await end();
    await engine.attach(USER, { sessionId: 's', onEvent() {} });
    await end();
    expect(delivered).toEqual(['now']);
    await engine.prioritizeTurn(USER, id);
    await vi.waitFor(() => expect(delivered).toEqual(['now', 'later']));
  });

  it('goes on in an archived session with what the user writes there, and nothing else', async () => {
    const { options, push, end, waiting, delivered } = setUp();
    await push('now');
    await push('old');
    const summary = await options.sessions.get('s');
    // Set for every later read, unlike a one-time answer. `old` was queued before the session was
    // archived and stays; what the user pushes afterwards runs past it, and a message from another
    // session waits.
    options.sessions.get.mockResolvedValue({ ...summary, isArchived: true });
    await end();
    await push('again');
    await push('and more');
    await push('report', { messageId: 'm' });
    for (let turn = 0; turn < 3; turn += 1) await end();
    expect([delivered, waiting()]).toEqual([
      ['now', 'again', 'and more'],
      ['old', 'report'],
    ]);
  });

  it('stands still after a restart until one of its turns is moved, and loses nothing', async () => {
    const store = memoryStore();
    const before = setUp(store);
    for (const text of ['now', 'b', 'c', 'a']) await before.push(text, { key: text });
    // The key `a` is in use, so this returns the turn queued a line earlier rather than adding a
    // second one. Its priority is stored, which is why it leads the queue after the restart.
    const { id } = await before.push('a', { key: 'a' });
    await before.engine.prioritizeTurn(USER, id);

    const { engine, push, end, waiting, delivered } = setUp(store);
    // Two starts at once must not load the records twice. The new engine has an idle agent of its
    // own, yet neither the kick nor the pushes start anything: the restored queue stands still,
    // and d joins it at the end.
    await Promise.all([engine.start(), engine.start()]);
    engine.kick('s');
    const again = await push('a', { key: 'a' });
    await push('d');
    expect([waiting(), delivered]).toEqual([['a', 'b', 'c', 'd'], []]);

    // The turn already carries a priority from the earlier run, but here this is no conflict: it
    // sets the resting queue going. The store ends up empty because each accepted prompt removes
    // its record.
    await engine.prioritizeTurn(USER, again.id);
    for (let turn = 0; turn < 5; turn += 1) await end();
    expect(delivered).toEqual(['a', 'b', 'c', 'd']);
    expect(await store.list()).toEqual([]);
  });

  it.each([
    ['only that is left', [], ['go on', 'report', 'more']],
    ['prompts of their own wait, too', ['mine'], ['go on']],
  ])(
    'follows the user after a restart with what other sessions have sent, if %s',
    async (...row) => {
      const [, own, expected] = row;
      const store = memoryStore();
      const before = setUp(store);
      await before.push('now');
      await before.push('report', { messageId: 'm' });
      for (const text of own) await before.push(text);

      const { engine, push, end, delivered } = setUp(store);
      await engine.start();
      engine.leaveToUser('s');
      engine.kick('s');
      // `reject_if_busy` goes past the resting queue. When only `report` was left over, the queue
      // then follows with `report` and `more`. When `mine` waits too, the whole queue keeps
      // resting, `more` included, so one prompt does not set off the user's old ones.
      await engine.startTurn(USER, {
        sessionId: 's',
        admission: 'reject_if_busy',
        input: { text: 'go on' },
        context: { requestId: 'r' },
      });
      await push('more');
      for (let turn = 0; turn < 4; turn += 1) await end();
      expect(delivered).toEqual(expected);
    },
  );

  it('goes on by itself once nothing is left of what an earlier run has queued', async () => {
    const store = memoryStore();
    const before = setUp(store);
    for (const text of ['now', 'old']) await before.push(text);

    const { engine, push, end, delivered } = setUp(store);
    await engine.start();
    const [old] = engine.queueEntries('s');
    // `old` is the sole record left from the earlier run; `now` had already been accepted there.
    // Once it is cancelled nothing holds the queue, so a starts immediately and b follows it.
    await engine.cancelTurn(USER, old?.turn.id ?? '');
    for (const text of ['a', 'b']) await push(text);
    await end();
    expect(delivered).toEqual(['a', 'b']);
  });
});

it('keeps the limit of a turn that waits across a restart', async () => {
  const store = memoryStore();
  const before = setUp(store);
  await before.push('now');
  const { turn } = await before.engine.startTurn(USER, {
    sessionId: 's',
    admission: 'queue',
    permissionMode: 'ask',
    input: { text: 'later' },
    context: { requestId: 'r' },
  });
  // The limit is the `permissionMode` the turn was asked for with. The second engine has only the
  // store to learn it from.
  expect(before.engine.limitOf(turn.id)).toBe('ask');

  const { engine } = setUp(store);
  await engine.start();
  expect(engine.limitOf(turn.id)).toBe('ask');
});

describe('a turn that does not wait', () => {
  const now = (engine: AgentHost, text: string) =>
    engine.startTurn(USER, {
      sessionId: 's',
      admission: 'reject_if_busy',
      input: { text },
      context: { requestId: 'r' },
    });

  it('passes a queue that stands still, but none that is due', async () => {
    const { engine, push, end, waiting, delivered, options } = setUp();
    await push('a');
    await push('b');
    await expect(now(engine, 'c')).rejects.toMatchObject({ code: 'AGENT_BUSY' });
    // While a runs, c is refused. Resting the queue keeps b from starting when a ends, and c may
    // then go past it. The call count below shows that b was not even tried: the two prompts are a
    // and c.
    engine.rest();
    await end();
    await now(engine, 'c');
    expect([delivered, waiting()]).toEqual([['a', 'c'], ['b']]);
    await end();
    expect(waiting()).toEqual(['b']);
    expect(options.runtime.prompt).toHaveBeenCalledTimes(2);
  });

  it('replaces none that has come out of the queue since, however short that was', async () => {
    const { engine, options, push, end, delivered } = setUp();
    await push('a');
    await push('b');
    const prompt = options.runtime.prompt.getMockImplementation();
    // Applies to b, since a has been prompted already. b starts and ends within its own start, so
    // the agent may look idle again. The replacement must still be refused, because it was meant
    // for a and would otherwise follow b.
    options.runtime.prompt.mockImplementationOnce(async (request) => {
      const started = await prompt?.(request);
      await end();
      return started as never;
    });
    const [replaced] = await Promise.allSettled([engine.replaceTurn(USER, 's', vi.fn()), end()]);
    expect(replaced).toMatchObject({ status: 'rejected', reason: { code: 'AGENT_BUSY' } });
    expect(delivered).toEqual(['a', 'b']);
  });

  it('takes the place of others before anything that comes meanwhile', async () => {
    const { engine, push, end, waiting, delivered, begin } = setUp();
    let joined: Promise<unknown> | undefined;
    await engine.replaceTurn(USER, 's', async () => {
      // b arrives while the replacement is being prepared and no turn is set as running yet. It
      // has to queue rather than start. `begin` then stands for the replacing turn, which is why
      // `delivered` stays empty until that one ends.
      joined = push('b');
      await joined;
      expect(waiting()).toEqual(['b']);
      begin();
    });
    expect(delivered).toEqual([]);
    await end();
    expect(delivered).toEqual(['b']);
  });
});

it('keeps what waits when the account signs out, until somebody asks for it', async () => {
  const { engine, push, end, waiting, delivered } = setUp();
  await push('now');
  const { id } = await push('later');
  engine.rest();
  await end();
  // After `rest` neither a kick nor a new prompt starts anything, even with the agent idle.
  // Prioritising `later` sets the queue going again, and the remaining turn follows by itself.
  engine.kick('s');
  await push('of the next account');
  expect([waiting(), delivered]).toEqual([['later', 'of the next account'], ['now']]);
  await engine.prioritizeTurn(USER, id);
  await vi.waitFor(() => expect(delivered).toEqual(['now', 'later']));
  await end();
  expect(delivered).toEqual(['now', 'later', 'of the next account']);
});

it('takes no turn twice that is being stored while the queue is read again', async () => {
  const store = memoryStore();
  const { engine, push, end, delivered } = setUp({
    ...store,
    // Rereads the queue when the record is in the store but the engine's own push has not
    // returned, so the turn could be taken in from both sides. `engine` is assigned by then, as
    // this runs no earlier than the first push.
    async push(record) {
      await store.push(record);
      await engine.start();
    },
  });
  for (const text of ['now', 'later']) await push(text);
  for (let turn = 0; turn < 3; turn += 1) await end();
  expect(delivered).toEqual(['now', 'later']);
});

describe('a turn that is asked for again', () => {
  it('is the same turn, unless the input is another', async () => {
    const { push, delivered } = setUp();
    // Both requests are under way together, so the key must be claimed before the first has an
    // answer. The agent gets one prompt, and the same key with different text is refused.
    const turns = await Promise.all([push('a', { key: 'k' }), push('a', { key: 'k' })]);
    expect(turns[0]).toEqual(turns[1]);
    await expect(push('b', { key: 'k' })).rejects.toMatchObject({ code: 'IDEMPOTENCY_CONFLICT' });
    expect(delivered).toEqual(['a']);
  });

  it('is a new one when the first could not start', async () => {
    const { options, push, delivered } = setUp();
    // A failed start must release its key; otherwise the retry would be answered with the failed
    // turn and nothing would be delivered.
    options.runtime.prompt.mockRejectedValueOnce(new Error('no model'));
    await expect(push('a', { key: 'k' })).rejects.toThrow('no model');
    await push('a', { key: 'k' });
    expect(delivered).toEqual(['a']);
  });
});

describe('a start that goes wrong', () => {
  it('waits behind a turn that came first after all', async () => {
    const { options, push, begin, end, waiting, delivered } = setUp();
    const prompt = options.runtime.prompt.getMockImplementation();
    options.runtime.prompt.mockImplementationOnce(async (request) => {
      // Another turn slips in between the engine's check and the prompt, so the default
      // implementation throws `AGENT_BUSY`. The engine queues a instead of failing it, and a stays
      // ahead of b, which came later.
      begin();
      return prompt?.(request) as never;
    });
    await expect(push('a')).resolves.toMatchObject({ queuePosition: 1 });
    await push('b');
    expect(waiting()).toEqual(['a', 'b']);
    await end();
    await end();
    expect(delivered).toEqual(['a', 'b']);
  });

  it('keeps what the user has queued, and says why it stands still', async () => {
    const { engine, options, push, end, waiting, delivered, complaints } = setUp();
    for (const text of ['now', 'a', 'b']) await push(text);
    // This refusal is used up by the first attempt at a. Had the kick tried again, a would have
    // been delivered, so the list of waiting turns proves that it did not. `retry` is what starts
    // it.
    options.runtime.prompt.mockRejectedValueOnce(new Error('sidecar unavailable'));
    await end();
    engine.kick('s');
    await new Promise(setImmediate);
    expect([waiting(), complaints]).toEqual([['a', 'b'], [new Error('sidecar unavailable')]]);
    engine.retry();
    await vi.waitFor(() => expect(delivered).toEqual(['now', 'a']));
  });

  it('lets a turn that was to be sent at once be moved, and sent at once again', async () => {
    const { engine, options, push, end, waiting, delivered } = setUp();
    for (const text of ['now', 'a', 'b']) await push(text);
    const [, { id = '' } = {}] = engine.queueEntries('s').map(({ turn }) => turn);
    await engine.prioritizeTurn(USER, id);
    options.runtime.prompt.mockRejectedValueOnce(new Error('no'));
    // The failed start takes the priority from b but leaves it at the front, in the engine and,
    // through `demote`, in the store. If it kept the priority, asking for it again would be a
    // conflict.
    await end();
    expect(waiting()).toEqual(['b', 'a']);
    expect(engine.queueEntries('s')[0]).not.toHaveProperty('priority');
    expect((await options.queueStore.list()).map(({ content }) => content)).toEqual(['b', 'a']);
    await engine.prioritizeTurn(USER, id);
    await vi.waitFor(() => expect(delivered).toEqual(['now', 'b']));
  });

  it('rests behind a turn that has failed, until the user lets it go on', async () => {
    const { engine, push, end, delivered, waiting } = setUp();
    for (const text of ['port it', 'delete the old one', 'commit']) await push(text);
    await end('failed');
    // Back ends that are there again are no reason to go on.
    engine.retry();
    engine.kick('s');
    await end();
    expect([delivered, waiting()]).toEqual([['port it'], ['delete the old one', 'commit']]);
    // A new prompt from the user goes past the resting queue and also releases it: once `continue`
    // completes, the two older turns follow in their order.
    await engine.startTurn(USER, {
      sessionId: 's',
      admission: 'reject_if_busy',
      input: { text: 'continue' },
      context: { requestId: 'r' },
    });
    await end();
    await end();
    expect(delivered).toEqual(['port it', 'continue', 'delete the old one', 'commit']);
  });

  it('rests also when it turns out late that a turn had no answer', async () => {
    const { engine, options, push, delivered } = setUp();
    const { id } = await push('ask first');
    await push('then this');
    const runtimeId = engine.runtimeIdOf(id);
    options.runtime.isBusy = () => true;
    engine.endTurn('s', runtimeId, 'completed');
    engine.endTurn('s', runtimeId, 'failed');
    options.runtime.isBusy = () => false;
    engine.kick('s');
    await new Promise(setImmediate);
    expect(delivered).toEqual(['ask first']);
  });

  it('passes over the message of another session, whose sender learns of it', async () => {
    const { engine, options, push, end, delivered } = setUp();
    await push('now');
    const { id } = await push('a', { messageId: 'm' });
    await push('b');
    // Unlike the user's own prompt, a message from another session does not block the queue when
    // its start fails. It is dropped, b goes next, and the turn keeps the error for whoever looks
    // it up.
    options.runtime.prompt.mockRejectedValueOnce(new Error('no'));
    await end();
    expect(delivered).toEqual(['now', 'b']);
    expect(engine.getTurn(id)).toMatchObject({ status: 'failed', error: { message: 'no' } });
  });

  it('does not take a turn for running that ended before its start was answered', async () => {
    const { engine, options, push, delivered } = setUp();
    const prompt = options.runtime.prompt.getMockImplementation();
    options.runtime.isBusy = () => false;
    options.runtime.prompt.mockImplementationOnce(async (request) => {
      const started = await prompt?.(request);
      // The end is reported before the start is answered. The engine must remember it, or the late
      // answer would mark a finished turn as running and block the session.
      engine.endTurn('s', started?.turnId ?? '', 'failed');
      return started as never;
    });
    const turn = await push('a');
    expect(turn.status).toBe('failed');
    // Bypasses the default `prompt`, which would refuse because this test does not clear its
    // running id. That is also why b is missing from `delivered`.
    options.runtime.prompt.mockResolvedValueOnce({ turnId: 'next' });
    await expect(push('b')).resolves.toMatchObject({ status: 'running' });
    expect(delivered).toEqual(['a']);
  });

  it('takes back what was refused although the store has it', async () => {
    const store = memoryStore();
    const { engine, push } = setUp(store);
    await push('now');
    const { push: keep } = store;
    // The record is stored, but the caller sees an error. The engine has to remove it again, as a
    // prompt reported as refused would otherwise turn up after a restart.
    store.push = async (record) => {
      await keep(record);
      throw new Error('the answer was lost');
    };
    await expect(push('a')).rejects.toThrow('lost');
    engine.retry();
    expect(await store.list()).toEqual([]);
  });

  it.each(['at once', 'when the store is back'])(
    'does not deliver again what is in the transcript, which it learns %s',
    async (time) => {
      const store = memoryStore();
      const { engine, options, push, end, delivered, complaints } = setUp(store);
      for (const text of ['now', 'a', 'b']) await push(text);
      const { has } = store;
      options.runtime.prompt.mockImplementationOnce(async ({ queuedId = '' }) => {
        // The record is gone, so the prompt was accepted although its answer was lost. In the
        // second case the first `has` fails and the engine can find this out only on a later try.
        // Either way a must not be prompted again, and b comes next.
        await store.remove(queuedId);
        if (time !== 'at once') store.has = vi.fn(has).mockRejectedValueOnce(new Error('away'));
        throw new Error('the answer was lost');
      });
      await end();
      expect(complaints).toHaveLength(1);
      engine.retry();
      await vi.waitFor(() => expect(delivered).toEqual(['now', 'b']));
    },
  );
});

describe('what the agent waits for', () => {
  const asked: AgentEvent[] = [
    { type: 'agent_start' },
    {
      type: 'tool_permission_request',
      request: {
        requestId: 'p',
        sessionId: 's',
        toolCallId: 'call',
        toolName: 'Bash',
        argsPreview: {},
        risk: 'high',
        reason: 'runs a command',
      },
    },
    {
      type: 'asktool_request',
      request: { requestId: 'q', sessionId: 's', toolCallId: 'ask', questions: [] },
    },
    { type: 'planning_state', state: 'awaiting_approval', proposalId: 'plan', title: 'Tidy up' },
  ];

  async function ask() {
    const { engine, options, begin, end, events } = setUp();
    const tell = (event: AgentEvent) =>
      engine.ingest({ sessionId: 's', ts: 0, turnId: 'runtime-1', event }, { interrupted: false });
    const seen = await events();
    begin();
    asked.forEach(tell);
    // Reads `seen` anew on each call, and the viewer is attached before the requests come in, so
    // it covers every settlement reported up to then.
    const results = () =>
      seen.flatMap(({ kind, payload }) =>
        kind.endsWith('.resolved') ? [payload as { id: string; status: string }] : [],
      );
    const allow = { approvalId: 'p', decision: 'allow-once' } as const;
    return { engine, options, tell, end, results, allow };
  }

  it('is settled by the first answer, wherever the answers come from', async () => {
    const { engine, options, results, allow } = await ask();
    // Given at the same moment, yet the denial gets the result of the first answer, and so does a
    // later one from outside. The approval service is called once and one event goes out; an
    // unknown id gives null.
    const answers = await Promise.all([
      engine.respondApproval(USER, allow),
      engine.respondApproval(USER, { approvalId: 'p', decision: 'deny' }),
    ]);
    expect(answers[1]).toEqual(answers[0]);
    expect(engine.settleApprovalExternally('p', { decision: 'deny' })).toEqual(answers[0]);
    expect(options.approvals.resolveTool.mock.calls).toEqual([['p', 'allow-once']]);
    expect(results()).toEqual([{ id: 'p', status: 'resolved', decision: 'allow-once' }]);
    expect(engine.settleApprovalExternally('unknown', {})).toBeNull();
  });

  it('stays open when an answer cannot be given', async () => {
    const { engine, options, results, allow } = await ask();
    // The request must not count as settled before the service has taken the answer. After the
    // failure no event has gone out, and the same answer can be given again.
    options.approvals.resolveTool.mockRejectedValueOnce(new Error('host unavailable'));
    await expect(engine.respondApproval(USER, allow)).rejects.toThrow('host unavailable');
    expect(results()).toEqual([]);
    await expect(engine.respondApproval(USER, allow)).resolves.toMatchObject({
      status: 'resolved',
    });
  });

  it('ends with the call or the turn that waits, but a plan outlives its turn', async () => {
    const { engine, options, tell, end, results } = await ask();
    // The end of its tool call expires the permission, and the end of the turn cancels the
    // question. The plan is in neither list and can still be approved, with the session id
    // supplied by the engine.
    tell({ type: 'tool_end', toolCallId: 'call', result: '', isError: true });
    await end();
    expect(results()).toEqual([
      { id: 'p', status: 'expired' },
      { id: 'q', status: 'canceled' },
    ]);
    const approval = { approvalId: 'plan', decision: 'approve', permissionMode: 'auto' } as const;
    await engine.respondApproval(USER, approval);
    expect(options.approvals.resolveContract).toHaveBeenCalledWith({
      proposalId: 'plan',
      sessionId: 's',
      action: 'approve',
      permissionMode: 'auto',
    });
  });

  it('is answered only by those who may', async () => {
    const { engine, allow } = await ask();
    const forbidden = { code: 'FORBIDDEN' };
    const as = (...roles: RacpRole[]) => ({ subject: 'phone', roles });
    // A controller may not decide approvals, and an approver may neither allow for the whole
    // session nor answer questions. The refused answer leaves the question open, so the controller
    // can still settle it.
    await expect(engine.respondApproval(as('controller'), allow)).rejects.toMatchObject(forbidden);
    const always = { ...allow, decision: 'allow-session' } as const;
    await expect(engine.respondApproval(as('approver'), always)).rejects.toMatchObject(forbidden);
    const answer = { inputId: 'q', answers: [['yes']] };
    await expect(engine.respondInput(as('approver'), answer)).rejects.toMatchObject(forbidden);
    await expect(engine.respondInput(as('controller'), answer)).resolves.toEqual({
      status: 'resolved',
    });
  });
});

it('tells who comes back what they have missed', async () => {
  const { engine, push, end } = setUp();
  const watcher: RacpPrincipal = { subject: 'x', roles: ['viewer'] };
  const watch = async (after?: RacpCursor) => {
    const kinds: string[] = [];
    const onEvent = ({ kind }: RacpEvent) => kinds.push(kind);
    const found = await engine.attach(watcher, { sessionId: 's', after, onEvent });
    return { kinds, ...found };
  };
  // Its cursor dates from before a was pushed. Resuming from there replays the whole story,
  // including the start of a, which the first watcher had seen itself before it detached.
  const first = await watch();
  await push('a');
  first.detach();
  await push('b');
  await end();
  expect(first.kinds).toEqual(['turn.started']);
  const second = await watch(first.cursor);
  expect(second.kinds).toEqual(['turn.started', 'turn.queued', 'turn.completed', 'turn.started']);
  // A sequence number has meaning within its own epoch, so a cursor from another one is refused
  // instead of being replayed from the wrong place.
  await expect(watch({ epoch: 'of an earlier run', sequence: 1 })).rejects.toMatchObject({
    code: 'CURSOR_EXPIRED',
  });
});
