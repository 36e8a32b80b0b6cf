/*
 * Feeds agent events to the event persistence and checks what comes of them: rows stored or held
 * in the outbox, checkpoints of a streaming reply, events sent on and the end of the turn.
 * `running` opens the turn, `tell` passes an event in, and `steps`, `all` and `detail` read back
 * what was recorded, `detail` giving the latest entry of a kind. Events build on each other,
 * because the persistence remembers streaming replies, cut replies and running calls, so their
 * order within a test matters.
 */
import { expect, it, vi } from 'vitest';
import { outboxEntry } from '#main/outbox';
import type { AgentEvent, TranscriptMessage } from '#shared/chat';
import { createTurns } from '#test/turns';

const reply = (message: Partial<TranscriptMessage> = {}): TranscriptMessage => ({
  id: 'm',
  role: 'assistant',
  content: 'Hello',
  createdAt: '',
  status: 'complete',
  ...message,
});
const ended = (message: TranscriptMessage): AgentEvent => ({ type: 'message_end', message });
/**
 * Put on an envelope, `parentToolCallId` alone decides that an event is not the main agent's. Both
 * fields then have to turn up in the stored row.
 */
const subagent = { parentToolCallId: 'task', agentName: 'helper' };

function running() {
  const turns = createTurns();
  turns.coordination.beginTurn('s', 't');
  return turns;
}

// Only a failed or aborted reply can be dropped, and only if it has neither content nor an error.
// Blank text counts as nothing, thinking counts as content, and an error object counts even with
// an empty message.
it.each([
  [{}, true],
  [{ content: ' ', status: 'aborted' }, false],
  [{ content: '', status: 'error' }, false],
  [{ content: '', status: 'aborted', thinking: 'Hm' }, true],
  [{ content: '', status: 'error', error: { code: 'X', message: '' } }, true],
] as [Partial<TranscriptMessage>, boolean][])('stores the reply %j: %s', (message, isStored) => {
  const turns = running();
  turns.tell(ended(reply(message)));
  expect(turns.steps.includes('store')).toBe(isStored);
});

// The steering message stores two rows, the reply before it and itself, and remembers the id `m`.
// The first empty end of `m` uses up that mark and is stored as the third row. The second end
// finds no mark and is dropped like any other empty aborted reply.
it('keeps the place of a reply that the user has cut short', () => {
  const turns = running();
  const cut = reply({ content: '', status: 'aborted' });
  const said = reply({ id: 'u', role: 'user', content: 'Stop', steering: true });
  turns.tell({ type: 'message_end', message: said, precedingAssistant: reply() });
  turns.tell(ended(cut));
  turns.tell(ended(cut));
  expect(turns.steps.filter((step) => step === 'store')).toHaveLength(3);
  expect(turns.detail('store')).toMatchObject({ key: 'message:s:m', turnId: 't', message: cut });
});

it('saves what a reply has come to, and nothing of a subagent', () => {
  const turns = running();
  const start = reply({ content: 'He', status: 'streaming' });
  const update = { type: 'message_update', message: start, stream: 'delta' } as const;
  turns.tell({ type: 'message_start', message: start });
  // The delta is added to the state kept since `message_start`: "He" and "llo" give "Hello". The
  // subagent's "!" must not get into that state, which is kept by session and belongs to the main
  // agent.
  turns.tell({ ...update, deltaText: 'llo' });
  expect(turns.detail('checkpoint')).toBe('Hello');
  turns.tell({ ...update, deltaText: '!' }, subagent);
  expect(turns.detail('checkpoint')).toBe('Hello');
  const usage = { inputTokens: 1, outputTokens: 1, totalTokens: 2 };
  turns.tell(ended(reply({ usage })), subagent);
  expect(turns.detail('store')).toMatchObject({ message: subagent });
  // Usage is added before main agent and subagent are told apart, so the turn's total is 2 + 2 =
  // 4.
  turns.tell(ended(reply({ usage })));
  turns.tell({ type: 'agent_end' });
  expect(turns.detail('session.endTurn')).toMatchObject({ usage: { totalTokens: 4 } });
});

it('keeps what was said when the agent is gone, behind the reply that it cut off', () => {
  const turns = running();
  const start = reply({ content: 'Half', status: 'streaming' });
  const said = reply({ id: 'u', role: 'user', content: 'Stop', steering: true });
  // Stands for a steering message that the agent had not read. The cut reply is not in this list;
  // it comes from the streaming state and has to go first.
  turns.common.persistenceOutbox.held = () => [outboxEntry('s', said, 't')];
  turns.tell({ type: 'message_start', message: start });
  turns.tell({ type: 'message_update', message: start, stream: 'delta', deltaText: ' a loaf' });
  turns.persistence.keepLastWords();
  const cut = reply({ content: 'Half a loaf', status: 'aborted' });
  expect(turns.all('store')).toMatchObject([
    { turnId: 't', message: cut },
    { turnId: 't', message: said },
  ]);
  expect(turns.all('event message_end')).toMatchObject([{ message: cut }, { message: said }]);
});

// `Read` changes nothing and leaves no held row. `Bash` is held from its start with the status
// `error`, so the row is already right if the call never ends.
it('notes what may change something before it is done', () => {
  const turns = running();
  turns.tell({ type: 'tool_start', toolCallId: 'r', toolName: 'Read', args: {} });
  turns.tell({ type: 'tool_start', toolCallId: 'c', toolName: 'Bash', args: {} }, subagent);
  expect(turns.all('hold')).toMatchObject([
    { key: 'message:s:c', turnId: 't', message: { toolStatus: 'error', ...subagent } },
  ]);
});

it('notes the delegation of a running call, by which it can go on after a crash', () => {
  const turns = running();
  turns.tell({ type: 'tool_start', toolCallId: 'c', toolName: 'Task', args: {} });
  const details = { delegationId: 'fixer-30f6', status: 'running' };
  // The update holds the row a second time, now with the delegation's id, which was unknown at the
  // start. Its details say `running`, but the row has to say `aborted`.
  turns.tell({ type: 'tool_update', toolCallId: 'c', partialResult: { content: [], details } });
  const { message } = turns.all('hold').at(-1) as { message: TranscriptMessage };
  expect(message.toolResult).toMatchObject({
    content: [{ text: expect.stringContaining('fixer-30f6 may have changed something.') }],
    details: { delegationId: 'fixer-30f6', status: 'aborted', code: 'TOOL_ABORTED' },
  });
});

it('gives a tool row to the turn that made the call', () => {
  const turns = running();
  const call = { toolCallId: 'c', toolName: 'Read', args: { path: 'a' } };
  turns.tell({ type: 'tool_start', ...call }, { ...subagent, ts: 1000 });
  expect(turns.coordination.activeToolCalls.find('s', 'c')).toMatchObject({
    turnId: 't',
    ...subagent,
  });
  // The call outlives its turn. Its row still goes to `t`, and the subagent's fields come from the
  // remembered start, since the end's envelope lacks them. The duration is 3500 - 1000 = 2500 ms.
  turns.coordination.beginTurn('s', 'next');
  const end = { type: 'tool_end', toolCallId: 'c', result: { ok: 1 }, isError: false } as const;
  const row = turns.tell(end, { ts: 3500 });
  expect(row).toEqual({
    id: 'c',
    role: 'tool',
    callPlace: 0,
    content: '{"ok":1}',
    createdAt: '1970-01-01T00:00:01.000Z',
    status: 'complete',
    toolCallId: 'c',
    toolName: 'Read',
    toolArgs: { path: 'a' },
    toolStatus: 'success',
    toolResult: { ok: 1 },
    toolCompletedAt: '1970-01-01T00:00:03.500Z',
    toolDurationMs: 2500,
    isError: false,
    ...subagent,
  });
  expect(turns.detail('store')).toMatchObject({ turnId: 't', message: row });
  // Without a remembered start there is no time to count from and no turn of its own, so the row
  // has no duration and falls to the active turn.
  const unknown = turns.tell({ ...end, toolCallId: 'other', isError: true, result: 'no' });
  expect(unknown).toMatchObject({ content: 'no', toolStatus: 'error' });
  expect(unknown).not.toHaveProperty('toolDurationMs');
  expect(turns.detail('store')).toMatchObject({ turnId: 'next' });
});

it.each([
  [{ type: 'agent_end' } as const, 'completed'],
  [{ type: 'error', error: { code: 'TURN_ABORTED', message: '' } } as const, 'aborted'],
  [{ type: 'error', error: { code: 'NETWORK', message: '' } } as const, 'error'],
])('ends the turn on %j as %s', (event, status) => {
  const turns = running();
  // An end from another turn or from a subagent must neither close the running turn nor reach the
  // receivers.
  turns.tell(event, { turnId: 'earlier' });
  turns.tell(event, subagent);
  expect(turns.steps).not.toContain('session.endTurn');
  expect(turns.steps).not.toContain(`event ${event.type}`);
  turns.tell(event);
  expect(turns.detail('session.endTurn')).toMatchObject({ turnId: 't', status });
});

it('files the branch of a regenerated prompt, and shows it', async () => {
  const turns = running();
  const root = reply({ id: 'root', role: 'user' });
  turns.host.answers['session.saveActiveRevision'] = { saved: { root } };
  turns.tell({ type: 'agent_end' });
  // The branch is filed without `tell` waiting for it, so the event can arrive after `tell` has
  // returned.
  await vi.waitFor(() =>
    expect(turns.detail('event message_end')).toMatchObject({ message: root }),
  );
});
