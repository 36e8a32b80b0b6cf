/*
 * Drives approved plans through the plans runtime with a simulated host and agent, and checks the
 * recorded steps: which calls were made, in what order and with what details. The cases follow a
 * plan from its claim through a turn of its own to the end that host-core is told, including
 * stops, failures and a host that is away for a while. Each test builds its own turns, so answers
 * changed in one do not reach another.
 */
import { expect, it, vi } from 'vitest';
import type { PlanExecution } from '#shared/chat';
import { createTurns, failing } from '#test/turns';

const execution: PlanExecution = {
  id: 'e',
  proposalId: 'p',
  sessionId: 's',
  kind: 'plan',
  plan: '# Plan',
  title: 'Plan',
  question: '',
  artifact: { relativePath: 'plan.md', sha256: '', sizeBytes: 1 },
  targetPermissionMode: 'auto',
  state: 'queued',
};

it('claims an approved plan, and carries it out in a turn of its own', async () => {
  const turns = createTurns();
  await turns.plans.dispatchApprovedPlan(execution);
  // The same plan arrives twice, yet each step is expected once.
  await turns.plans.dispatchApprovedPlan(execution);
  const road = ['plans.claimExecution', 'session.beginTurn', 'agent.executeApprovedPlan'];
  expect(turns.order(...road)).toEqual(road);
  expect(turns.detail('agent.executeApprovedPlan')).toMatchObject({
    mode: 'agent',
    turnId: 'turn-1',
    execution: { ...execution, state: 'running' },
  });
  turns.tell({ type: 'agent_end' });
  // The end is told some time after the event, hence the waiting. An errorCode that is undefined
  // would not matter here, as toEqual passes over such keys.
  await vi.waitFor(() =>
    expect(turns.detail('plans.finishExecution')).toEqual({
      executionId: 'e',
      status: 'completed',
    }),
  );
});

it('waits for the turn that submitted the plan, and does not keep it from being ended', async () => {
  const turns = createTurns();
  // Another turn holds the session, so the dispatch must leave no step behind, not even a claim.
  // Once that turn is aborted, the plan goes ahead without a second dispatch.
  turns.coordination.beginTurn('s', 't');
  await turns.plans.dispatchApprovedPlan(execution);
  expect(turns.steps).toEqual([]);
  await turns.invoke('agentAbort', { sessionId: 's', turnId: 't' });
  await vi.waitFor(() => expect(turns.steps).toContain('agent.executeApprovedPlan'));
  // The engine was not asked to start a prompt in between.
  expect(turns.steps).not.toContain('kick');
});

// The last column counts the calls of session.endTurn. A launch that fails comes before the turn
// has begun, so there is none to end; a refusal by the agent comes after, so there is one.
it.each([
  ['the launch fails', { 'session.get': {} }, {}, 'NOT_FOUND', 0],
  ['the agent refuses', {}, { 'agent.executeApprovedPlan': {} }, 'PLAN_EXECUTION_INTERRUPTED', 1],
])(
  'ends what it has claimed, and says so, when %s',
  async (_, hostAnswers, sidecarAnswers, errorCode, ends) => {
    const turns = createTurns();
    Object.assign(turns.host.answers, hostAnswers);
    Object.assign(turns.sidecarAnswers, sidecarAnswers);
    await turns.plans.dispatchApprovedPlan(execution);
    const end = { executionId: 'e', status: 'interrupted', errorCode };
    expect(turns.detail('event error')).toMatchObject({ error: { code: errorCode } });
    expect(turns.detail('plans.finishExecution')).toEqual(end);
    expect(turns.steps.filter((step) => step === 'session.endTurn')).toHaveLength(ends);
    // A session that stayed busy would keep later turns waiting, so both failures must free it.
    expect(turns.coordination.isSessionBusy('s')).toBe(false);
  },
);

it('does not carry out a plan that was stopped before its turn had begun', async () => {
  const turns = createTurns();
  // The answer to session.get serves as the moment of the stop: the plan is claimed by then, but
  // has no turn yet, which is why the abort names none. The session is still returned, so that the
  // stop alone, and not a failed launch, keeps the plan from running.
  turns.host.answers['session.get'] = async () => {
    await turns.invoke('agentAbort', { sessionId: 's' });
    return { session: { id: 's' } };
  };
  await turns.plans.dispatchApprovedPlan(execution);
  expect(turns.steps).not.toContain('agent.executeApprovedPlan');
  expect(turns.order('session.beginTurn')).toEqual([]);
  expect(turns.detail('plans.finishExecution')).toMatchObject({ status: 'interrupted' });
});

it('leaves alone what is not to be started', async () => {
  const turns = createTurns();
  turns.host.answers['plans.claimExecution'] = {
    execution: { ...execution, state: 'interrupted' },
  };
  // The first is already running and the second lacks nearly all fields, so neither is claimed.
  // Only the third gets as far as the claim, whose answer says interrupted, and so no turn begins.
  await turns.plans.dispatchApprovedPlan({ ...execution, state: 'running' });
  await turns.plans.dispatchApprovedPlan({ id: 'e' });
  await turns.plans.dispatchApprovedPlan(execution);
  expect(turns.all('plans.claimExecution')).toHaveLength(1);
  expect(turns.steps).not.toContain('session.beginTurn');
});

it('tells the end that came first, as soon as host-core can hear it', async () => {
  const turns = createTurns();
  await turns.plans.dispatchApprovedPlan(execution);
  const { host } = turns.running;
  // With no host, the end can be recorded but not told.
  turns.running.host = null;
  turns.tell({ type: 'error', error: { code: 'BROKEN', message: '', retriable: false } });
  await vi.waitFor(() => expect(turns.coordination.isSessionBusy('s')).toBe(false));
  // This second end comes too late: the error has already recorded interrupted, and a recorded end
  // is not replaced.
  await turns.plans.executions.finishApprovedExecution('e', 'completed');
  turns.running.host = host;
  // The queued plan has another id, so that it counts as new and shows that the drain goes on to
  // start it.
  turns.host.answers['plans.queuedExecutions'] = {
    executions: [{ ...execution, id: 'next' }],
  };
  // Empties the record, so that the order below is that of the drain alone: missed ends are told
  // before the queue is read.
  turns.steps.length = 0;
  await turns.plans.drainApprovedPlanExecutions();
  const road = ['session.endTurn', 'plans.finishExecution', 'plans.queuedExecutions'];
  expect(turns.order(...road)).toEqual(road);
  expect(turns.detail('plans.finishExecution')).toMatchObject({ status: 'interrupted' });
  expect(turns.steps).toContain('agent.executeApprovedPlan');
});

it('keeps a plan carried out when host-core is lost over the end of its turn', async () => {
  const turns = createTurns();
  await turns.plans.dispatchApprovedPlan(execution);
  const { host } = turns.running;
  // The agent has done its work, and only the report of it fails. The drain must later tell both
  // ends as completed, not as interrupted.
  turns.host.answers['session.endTurn'] = failing('HOST_UNAVAILABLE', 'host-core exited');
  turns.tell({ type: 'agent_end' });
  turns.running.host = null;
  await vi.waitFor(() => expect(turns.coordination.isSessionBusy('s')).toBe(false));

  turns.running.host = host;
  turns.host.answers['session.endTurn'] = {};
  await turns.plans.drainApprovedPlanExecutions();
  expect(turns.detail('session.endTurn')).toMatchObject({ status: 'completed' });
  expect(turns.detail('plans.finishExecution')).toMatchObject({ status: 'completed' });
});

it('keeps the drain going after a queue that could not be read', async () => {
  const turns = createTurns();
  turns.host.answers['plans.queuedExecutions'] = failing('INTERNAL', 'broken');
  // The failure reaches the caller of this drain. The next call has to resolve, which it would not
  // if the failed one were still in its way.
  await expect(turns.plans.drainApprovedPlanExecutions()).rejects.toThrow('broken');
  turns.host.answers['plans.queuedExecutions'] = { executions: [] };
  await turns.plans.drainApprovedPlanExecutions();
});
