/*
 * Tests the commands that act on a session beside its prompts: abort, steer, compact, plan answers
 * and the cleanup at sign-out. Each test sets the answers of host and sidecar, invokes a command,
 * and then reads the recorded steps and their details. Many start from a turn that is registered
 * directly in the coordination, so no prompt has to run first.
 */
import { expect, it } from 'vitest';
import { createTurns, failing } from '#test/turns';

/**
 * Registers turn "t" of session "s" without a prompt, so the recorded steps begin empty.
 */
const running = () => {
  const turns = createTurns();
  turns.coordination.beginTurn('s', 't');
  return turns;
};

it('aborts the turn that is named, and no other', async () => {
  const turns = running();
  // A name that doesn't match is answered, not thrown, and the empty steps show that neither
  // process was told.
  const other = await turns.invoke('agentAbort', { sessionId: 's', turnId: 'earlier' });
  expect([other, turns.steps]).toEqual([{ ok: false, aborted: false }, []]);
  turns.sidecarAnswers['agent.abort'] = { aborted: true };
  const answer = await turns.invoke('agentAbort', { sessionId: 's', turnId: 't' });
  expect(answer).toEqual({ aborted: true });
  expect(turns.detail('session.endTurn')).toMatchObject({
    status: 'aborted',
    errorCode: 'TURN_ABORTED',
  });
});

it('ends the turn also when the agent cannot be told', async () => {
  const turns = running();
  turns.sidecarAnswers['agent.abort'] = failing('INTERNAL', 'agent sidecar exited');
  const abort = turns.invoke('agentAbort', { sessionId: 's' });
  await expect(abort).rejects.toThrow('agent sidecar exited');
  // The caller gets the sidecar's error, yet the turn is still marked as interrupted; otherwise
  // the session would stay busy with a turn that nobody can end.
  expect(turns.steps).toContain('t interrupted');
});

// The first two rows fail on the request itself, as blank content or an empty turn id; the third
// is well formed but names a turn that isn't running.
it.each([
  [{ expectedTurnId: 't', content: ' ' }, 'INVALID_ARGUMENT'],
  [{ expectedTurnId: '', content: 'x' }, 'INVALID_ARGUMENT'],
  [{ expectedTurnId: 'earlier', content: 'x' }, 'TURN_NOT_FOUND'],
])('refuses to steer with %j', async (request, errorCode) => {
  const steering = running().invoke('agentSteer', { sessionId: 's', ...request });
  await expect(steering).rejects.toMatchObject({ errorCode });
});

it('steers the running turn until it is aborted', async () => {
  const turns = running();
  turns.sidecarAnswers['agent.steer'] = { accepted: true };
  const request = { sessionId: 's', expectedTurnId: 't', content: '/as typed' };
  expect(await turns.invoke('agentSteer', request)).toEqual({ accepted: true });
  // The slash text reaches the agent unexpanded, both as content and in the message, which is
  // marked as steering.
  expect(turns.detail('agent.steer')).toMatchObject({
    content: '/as typed',
    message: { content: '/as typed', steering: true },
  });
  // The turn hasn't ended yet, but once its abort is settled it takes no more messages.
  turns.coordination.lockAbortReason('s', 't');
  await expect(turns.invoke('agentSteer', request)).rejects.toMatchObject({
    errorCode: 'TURN_NOT_FOUND',
  });
});

// A refusal proves that the agent won't read the message, so the hold is released. After a timeout
// the agent may still read it, so the hold has to stay.
it.each([
  ['refuses it', 'The target turn has ended', ['hold', 'let go']],
  ['is slow to answer', 'sidecar RPC timeout: agent.steer', ['hold']],
])(
  "lets go of what was said to the agent only if that can't read it any more: it %s",
  async (...row) => {
    const [, failure, steps] = row;
    const turns = running();
    turns.sidecarAnswers['agent.steer'] = () => {
      throw new Error(failure);
    };
    const request = { sessionId: 's', expectedTurnId: 't', content: 'left' };
    await expect(turns.invoke('agentSteer', request)).rejects.toThrow(failure);
    expect(turns.order('hold', 'let go')).toEqual(steps);
  },
);

// Both rows lose the answer to a timeout. Only the id found afterwards differs: "new" against the
// earlier "old" counts as success, "old" again does not.
it.each([
  ['a summary that was stored all the same', 'new', { accepted: true }],
  ['no new summary', 'old', undefined],
])('after a lost answer finds %s', async (_, id, answer) => {
  const turns = createTurns();
  const stored = { compaction: { id: 'old' } };
  // A function, so that each read spreads `stored` afresh and the second one sees the compaction
  // set below.
  turns.host.answers['session.get'] = () => ({ session: { id: 's', ...stored } });
  turns.sidecarAnswers['agent.compact'] = () => {
    // Stored before the throw, like a summary that lands while its answer is lost.
    stored.compaction = { id };
    throw new Error('sidecar RPC timeout: agent.compact');
  };
  const compaction = turns.invoke('agentCompact', { sessionId: 's' });
  if (answer) expect(await compaction).toEqual(answer);
  else await expect(compaction).rejects.toThrow('sidecar RPC timeout');
});

it('compacts nothing while a turn runs, but as soon as its end is told', async () => {
  const turns = running();
  turns.sidecarAnswers['agent.compact'] = { accepted: true };
  const compact = () => turns.invoke('agentCompact', { sessionId: 's' });
  await expect(compact()).rejects.toMatchObject({ errorCode: 'AGENT_BUSY' });
  // The agent's own end event is enough to free the session; the same call then succeeds.
  turns.tell({ type: 'agent_end' });
  expect(await compact()).toEqual({ accepted: true });
});

/**
 * A complete identity; each row below spoils one part of it or of the action.
 */
const proposal = { proposalId: 'p', sessionId: 's', turnId: 't', toolCallId: 'c' };

it.each([
  [{ ...proposal, proposalId: ' ', action: 'reject' }, 'proposalId required'],
  [{ ...proposal, toolCallId: '', action: 'reject' }, 'toolCallId required'],
  [{ ...proposal, action: 'maybe' }, 'invalid plan approval action'],
  [{ ...proposal, action: 'approve' }, 'targetPermissionMode is required for approval'],
])('refuses the answer %j', async (resolution, message) => {
  const turns = createTurns();
  await expect(turns.invoke('plansResolve', resolution as never)).rejects.toThrow(message);
  // The check comes before the host call, so a refused answer leaves no trace.
  expect(turns.steps).toEqual([]);
});

it('passes on what counts of an answer to a plan', async () => {
  const turns = createTurns();
  turns.host.answers['plans.resolve'] = () => ({ state: 'inactive' });
  // Version 0 isn't positive and a rejection needs no mode, so both must be missing from what the
  // host and the bridge receive.
  const rejection = { ...proposal, action: 'reject', version: 0, targetPermissionMode: 'auto' };
  expect(await turns.invoke('plansResolve', rejection as never)).toEqual({ state: 'inactive' });
  expect(turns.detail('plans.resolve')).toEqual({ ...proposal, action: 'reject' });
  expect(turns.detail('settleApproval')).toEqual(['p', { decision: 'reject' }]);
});

it('ends what runs when the account signs out, whatever fails on the way', async () => {
  const turns = running();
  turns.host.answers['session.list'] = () => ({ sessions: [{ id: 's' }, { id: 'other' }] });
  turns.sidecarAnswers['agent.disposeSession'] = failing('INTERNAL');
  // Turns the rejection into a value, so that the collected errors can be counted.
  const failure = await turns.chat.clearAccountSessions().catch((error) => error);
  expect(failure).toMatchObject({ message: 'Account runtime cleanup failed' });
  // Disposing fails for "s" and for "other", which gives two errors: the first failure must not
  // keep the second session from being cleaned up.
  expect(failure.errors).toHaveLength(2);
  expect(turns.steps).toEqual(expect.arrayContaining(['rest', 't interrupted']));
});
