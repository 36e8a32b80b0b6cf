/*
 * Checks the rules by which turns and operations share a session: one operation at a time, one end
 * per turn, nothing more for an aborted turn, and changes only at rest. Each test builds its own
 * coordination through `setUp`, whose `kicks` list records the sessions reported free, so that a
 * missing or doubled report shows.
 */
import { expect, it } from 'vitest';
import { createMainProcessState } from '#main/core';
import type { AgentEvent } from '#shared/chat';
import { createSessionCoordination } from './coordination.ts';

function setUp() {
  const kicks: string[] = [];
  const coordination = createSessionCoordination({
    state: createMainProcessState(false),
    onSessionFree: (sessionId) => kicks.push(sessionId),
  });
  return { coordination, kicks };
}

it('lets one operation after the other change a session', async () => {
  const { coordination, kicks } = setUp();
  const order: string[] = [];
  const operate = async (name: string, sessionId: string) => {
    const release = await coordination.acquireSessionOperation(sessionId);
    order.push(`${name} begins`);
    await Promise.resolve();
    order.push(`${name} ends`);
    release();
    // Released twice on purpose: the second call must neither let another operation in early nor
    // report the session free again.
    release();
  };
  // The padded id must land in the same line as `s`, since ids are trimmed before they are used.
  const work = [operate('first', 's'), operate('second', ' s '), operate('other', 'o')];
  expect(coordination.isSessionBusy('s')).toBe(true);
  await Promise.all(work);
  const ofSession = order.filter((step) => !step.startsWith('other'));
  expect(ofSession).toEqual(['first begins', 'first ends', 'second begins', 'second ends']);
  // Sessions do not wait for each other, so `o` gets going while the second operation on `s` is
  // still held back.
  expect(order.indexOf('other begins')).toBeLessThan(order.indexOf('second begins'));
  expect(coordination.isSessionBusy('s')).toBe(false);
  expect(kicks.toSorted()).toEqual(['o', 's']);
});

it('ends a turn once, and then lets those go on who waited for it', async () => {
  const { coordination, kicks } = setUp();
  const order: string[] = [];
  coordination.beginTurn('s', 't');
  coordination.addActiveTurnUsage('s', { inputTokens: 1, outputTokens: 2, totalTokens: 3 });
  coordination.markPlanSubmission('s', 't');
  coordination.scheduledRunsBySession.set('s', 'run');
  coordination.waitForTurnSettlement('s', 't', () => order.push('settled'));
  // This turn does not run, so its callback is called at once and comes first in the order,
  // although it was registered last.
  coordination.waitForTurnSettlement('s', 'earlier', () => order.push('not running'));
  expect(coordination.isTurnDispatchable('s', 't')).toBe(true);

  // Holds the recording open, so that the time between the told end and the recorded one can be
  // looked at.
  let recorded = () => {};
  const ending = coordination.finalizeTurn('s', 't', (turn) => {
    expect(turn).toMatchObject({
      aborted: false,
      submittedPlan: true,
      usage: { totalTokens: 3 },
      scheduledRunId: 'run',
    });
    return new Promise((resolve) => {
      recorded = () => resolve(() => order.push('announced'));
    });
  });
  // This record would reject if it were called. The turn is already ending, so it is ignored and
  // the first promise comes back.
  const second = coordination.finalizeTurn('s', 't', () => Promise.reject(new Error('twice')));
  expect(second).toBe(ending);
  expect(coordination.isTurnDispatchable('s', 't')).toBe(false);
  // The turn takes nothing more in by now, yet it keeps the session busy until its end is
  // recorded.
  expect(coordination.isSessionBusy('s')).toBe(true);
  recorded();
  await ending;
  // Whoever waited for the turn is woken before the end is announced, and the session is reported
  // free after both.
  expect(order).toEqual(['not running', 'settled', 'announced']);
  expect([coordination.isSessionBusy('s'), coordination.scheduledRunsBySession.size]).toEqual([
    false,
    0,
  ]);
  expect(kicks).toEqual(['s']);
});

it('does not let an aborted turn take anything in', () => {
  const { coordination } = setUp();
  coordination.beginTurn('s', 't');
  // Names a turn that is not the active one, so the running turn stays as it is.
  coordination.lockAbortReason('s', 'earlier');
  expect(coordination.isTurnDispatchable('s', 't')).toBe(true);
  coordination.lockAbortReason('s', 't');
  expect(coordination.isTurnDispatchable('s', 't')).toBe(false);
  // Replaces a turn that was never finalized; the new one starts with its own record, not aborted.
  coordination.beginTurn('s', 'next');
  expect(coordination.isTurnDispatchable('s', 'next')).toBe(true);
});

it('changes a session only at rest', async () => {
  const { coordination } = setUp();
  const change = () => coordination.changeIdleSession('s', 'It works', async () => 'changed');
  coordination.beginTurn('s', 't');
  await expect(change()).rejects.toMatchObject({ errorCode: 'AGENT_BUSY', message: 'It works' });
  // Not awaited: the change itself has to wait for the end under way, and then goes through
  // instead of being refused.
  void coordination.finalizeTurn('s', 't', async () => () => {});
  expect(await change()).toBe('changed');
});

const end: AgentEvent = { type: 'agent_end' };
const error: AgentEvent = { type: 'error', error: { code: 'X', message: '' } };

// The columns are the event, the rest of its envelope and whether it is stale while `t` runs. An
// error without a turn id matches no running turn, and a parent tool call makes an end stale even
// under `t`. The last row is no end at all, so its old turn id does not count.
it.each([
  [end, { turnId: 't' }, false],
  [error, { turnId: 't' }, false],
  [end, { turnId: 'earlier' }, true],
  [error, {}, true],
  [end, { turnId: 't', parentToolCallId: 'c' }, true],
  [{ type: 'turn_start' } as const, { turnId: 'earlier' }, false],
])('the end %j of %j is stale: %s', (event, envelope, stale) => {
  const { coordination } = setUp();
  coordination.beginTurn('s', 't');
  const told = { sessionId: 's', ts: 0, event, ...envelope };
  expect(coordination.isStaleTerminalEvent(told)).toBe(stale);
});
