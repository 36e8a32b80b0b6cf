/*
 * Drives finishTurn through test back ends whose answers each test chooses, and judges it by the
 * recorded steps: what was called or emitted, in which order and with which details. Session 's'
 * with turn 't' is the running one. Several tests follow one pattern for an end that host-core
 * missed: let session.endTurn fail, finish the turn, mend the answer, empty the steps, then see
 * when the end is told again.
 */
import { expect, it, vi } from 'vitest';
import { CodedError } from '#shared/errors';
import { createTurns, failing } from '#test/turns';

/**
 * Begins the turn in the coordination alone, so the list of steps is still empty when a test
 * starts to finish it.
 */
function running() {
  const turns = createTurns();
  turns.coordination.beginTurn('s', 't');
  return turns;
}

it('tells everybody of the end, host-core first', async () => {
  const turns = running();
  const notification = { id: 'n' };
  const recovered = { id: 'm', role: 'assistant' };
  turns.host.answers['session.endTurn'] = () => ({ notification, recovered });
  turns.coordination.scheduledRunsBySession.set('s', 'run');
  // finishTurn trims both ids, so ' s' and 't ' still name the running turn, and the details below
  // carry 's' and 't'.
  await turns.plans.finishTurn(' s', 'error', 'BROKEN', { turnId: 't ', recoverInflight: true });
  expect(turns.steps[0]).toBe('session.endTurn');
  expect(turns.steps).toEqual(
    expect.arrayContaining(['notificationChanged', 'event message_end', 'settled']),
  );
  // The next prompt starts only when nobody takes this turn for the running one.
  const end = ['scheduled.finishRun', 't failed', 'kick'];
  expect(turns.order(...end)).toEqual(end);
  expect(turns.detail('session.endTurn')).toEqual({
    turnId: 't',
    status: 'error',
    errorCode: 'BROKEN',
    createNotification: true,
    recoverInflight: true,
  });
  const run = { runId: 'run', status: 'error', errorCode: 'BROKEN' };
  expect(turns.detail('scheduled.finishRun')).toEqual(run);
  expect(turns.detail('announce')).toEqual({ sessionId: 's', turnId: 't', reason: 'error' });
  expect(turns.detail('t failed')).toMatchObject({ code: 'BROKEN', message: 'BROKEN' });
});

it('counts a turn as aborted that was being aborted, and makes no news of a submitted plan', async () => {
  const turns = running();
  // The locked reason beats the status passed in: 'completed' becomes 'aborted' for host-core and
  // 'interrupted' for the engine.
  turns.coordination.lockAbortReason('s', 't');
  turns.coordination.markPlanSubmission('s', 't');
  // No createNotification is given here, so the submitted plan decides and turns it off; a value
  // from the caller would win.
  await turns.plans.finishTurn('s', 'completed', undefined, { turnId: 't' });
  const end = { status: 'aborted', createNotification: false };
  expect(turns.detail('session.endTurn')).toMatchObject(end);
  expect(turns.steps).toContain('t interrupted');
});

it('has nothing to end in a turn that does not run', async () => {
  const turns = running();
  await turns.plans.finishTurn('s', 'completed', undefined, { turnId: 'earlier' });
  await turns.plans.finishTurn('s', 'completed', undefined, { turnId: ' ' });
  expect(turns.steps).toEqual([]);
});

it('starts nothing new while the application quits', async () => {
  const turns = running();
  turns.state.quitting = true;
  await turns.plans.finishTurn('s', 'aborted', 'TURN_ABORTED', { turnId: 't' });
  expect(turns.order('session.endTurn', 'kick')).toEqual(['session.endTurn']);
});

// Each row makes host-core fail in its own way and returns the function that mends it. All three
// must end in the list of unheard reports, with the session freed all the same.
it.each([
  [
    'is away',
    (turns: ReturnType<typeof running>) => {
      const { host } = turns.running;
      turns.running.host = null;
      return () => {
        turns.running.host = host;
      };
    },
  ],
  [
    'does not answer',
    ({ host }: ReturnType<typeof running>) => {
      host.answers['session.endTurn'] = () => {
        throw new Error('host RPC timeout: session.endTurn');
      };
      return () => {
        host.answers['session.endTurn'] = {};
      };
    },
  ],
  [
    'exits',
    ({ host }: ReturnType<typeof running>) => {
      host.answers['session.endTurn'] = failing('HOST_UNAVAILABLE');
      return () => {
        host.answers['session.endTurn'] = {};
      };
    },
  ],
])('frees the session when host-core %s, and tells it later', async (_, lose) => {
  const turns = running();
  const find = lose(turns);
  await turns.plans.finishTurn('s', 'completed', undefined, { turnId: 't' });
  expect(turns.order('t completed', 'kick')).toEqual(['t completed', 'kick']);
  find();
  turns.steps.length = 0;
  // The first drain takes the report out of the list and sends it; the second must find nothing,
  // or session.endTurn and settled would show up twice.
  await turns.plans.drainApprovedPlanExecutions();
  await turns.plans.drainApprovedPlanExecutions();
  expect(turns.steps.filter((step) => step !== 'plans.queuedExecutions')).toEqual([
    'session.endTurn',
    'settled',
  ]);
});

it('does not repeat an end that host-core refuses', async () => {
  const turns = running();
  turns.host.answers['session.endTurn'] = () => {
    throw new CodedError('TURN_NOT_FOUND', 'gone');
  };
  await turns.plans.finishTurn('s', 'completed', undefined, { turnId: 't' });
  turns.steps.length = 0;
  await turns.plans.drainApprovedPlanExecutions();
  expect(turns.steps).toEqual(['plans.queuedExecutions']);
});

it('tells an end that host-core could not write before the next turn begins', async () => {
  const turns = running();
  turns.host.answers['session.endTurn'] = failing('INTERNAL', 'database or disk is full');
  await turns.plans.finishTurn('s', 'completed', undefined, { turnId: 't' });
  turns.host.answers['session.endTurn'] = {};
  turns.steps.length = 0;
  await turns.invoke('agentPrompt', { sessionId: 's', content: 'next' });
  expect(turns.steps.filter((step) => step.endsWith('Turn'))).toEqual([
    'session.endTurn',
    'session.beginTurn',
  ]);
});

it('says that the disk is full, and tells an end by itself once there is room again', async () => {
  // Faked before the turn ends, so that the retry which follows a missed end runs on the fake
  // clock.
  vi.useFakeTimers();
  const turns = running();
  turns.host.answers['session.endTurn'] = failing('INTERNAL', 'database or disk is full');
  await turns.plans.finishTurn('s', 'completed', undefined, { turnId: 't' });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(turns.steps).not.toContain('settled');
  const prompt = turns.invoke('agentPrompt', { sessionId: 's', content: 'next' });
  // assertWritten throws the stored obstacle itself, which is how the disk message reaches the
  // prompt.
  await expect(prompt).rejects.toThrow('database or disk is full');
  turns.host.answers['session.endTurn'] = {};
  turns.steps.length = 0;
  await vi.advanceTimersByTimeAsync(2000);
  // The queue goes on behind it.
  expect(turns.order('settled', 'retry')).toEqual(['settled', 'retry']);
  turns.steps.length = 0;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(turns.steps).toEqual([]);
  vi.useRealTimers();
});

it('begins no turn while somebody else tells the end of the one before', async () => {
  const turns = running();
  turns.host.answers['session.endTurn'] = failing('INTERNAL', 'database or disk is full');
  await turns.plans.finishTurn('s', 'completed', undefined, { turnId: 't' });
  let hear = () => {};
  turns.host.answers['session.endTurn'] = () =>
    new Promise((resolve) => {
      hear = () => resolve({});
    });
  // While this telling is under way the report is already out of the list, so assertWritten alone
  // would let the prompt pass. It has to wait on the shared chain of tellings.
  const other = turns.plans.tellMissedEnds();
  turns.steps.length = 0;
  const prompt = turns.invoke('agentPrompt', { sessionId: 's', content: 'next' });
  // Lets the pending promise callbacks run, so the prompt gets as far as it can before the check.
  await new Promise(setImmediate);
  expect(turns.steps).not.toContain('session.beginTurn');
  // Must come before the wait below: both promises hang until session.endTurn is answered.
  hear();
  await Promise.all([other, prompt]);
  expect(turns.steps).toContain('session.beginTurn');
});

it('tells the queue of a turn whose user has not answered that it has failed', async () => {
  const turns = running();
  turns.host.answers['session.endTurn'] = () => ({ errorCode: 'PERMISSION_TIMEOUT' });
  await turns.plans.finishTurn('s', 'completed', undefined, { turnId: 't' });
  // The answer's code overrules the status: the engine gets 'failed' although the turn was
  // finished as 'completed', which is what the turns event still says.
  expect(turns.detail('t failed')).toMatchObject({ code: 'PERMISSION_TIMEOUT' });
});
