/*
 * Plays conversations from prompt to stored transcript and disturbs them on the way with aborts,
 * steering, crashes, hangs and plans. Each test has its own application, service, project folder
 * and session. prompt returns the id of the turn as soon as it is accepted. speaks and hasEnded
 * then wait for that turn to reach the point where the test steps in or checks. The transcript is
 * read from host-core, mostly after agent.stored, so that it is compared once everything has
 * arrived there.
 */
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type DesktopAgent, startDesktopAgent } from '#test/desktop-agent';
import { freeze } from '#test/frozen-programs';
import { temporaryFolder } from '#test/host-core';
import { type RunningService, startService } from '#test/service';

// The main process with its real children: host-core, the agent sidecar and the service's model.

let folder: ReturnType<typeof temporaryFolder>;
let service: RunningService;
let agent: DesktopAgent;
let sessionId: string;

beforeEach(async () => {
  folder = temporaryFolder();
  service = await startService(join(folder.path, 'service'));
  agent = await startDesktopAgent(join(folder.path, 'data'), service);
  const projectPath = join(folder.path, 'project');
  mkdirSync(projectPath);
  const { session } = await agent.host().call('session.create', { title: 'List', projectPath });
  sessionId = session.id;
});
afterEach(async () => {
  // The application goes before the service it depends on, and the folder last, when nobody writes
  // to it any more.
  await agent.stop();
  await service.stop();
  folder.remove();
});

const prompt = async (content: string) =>
  (await agent.invoke('agentPrompt', { sessionId, content })).turnId;
/**
 * Waits until the model has begun to write, so that what follows hits a reply in the middle and
 * leaves a beginning to keep. It searches all the events so far, so an update that came before the
 * call counts too.
 */
const speaks = (turn: string) =>
  agent.until(() =>
    agent.events.some(({ turnId, event }) => turnId === turn && event.type === 'message_update'),
  );
/**
 * Any reason counts, also an abort. Tests that care about the reason look at agent.ended.
 */
const hasEnded = (turn: string) =>
  agent.until(() => agent.ended.some((end) => end.turnId === turn));

/** The transcript as host-core keeps it, and how many different messages it has. */
async function transcript() {
  // A missing session gives an empty transcript, which then fails the comparison in the test.
  const { session } = await agent.host().call('session.get', { id: sessionId });
  const messages = session?.messages ?? [];
  // Rows are plain lists, so a whole conversation can be compared at once. A message stored twice
  // under one id makes ids smaller than the number of rows.
  return {
    rows: messages.map(({ role, content, status, turnId }) => [turnId, role, status, content]),
    ids: new Set(messages.map(({ id }) => id)).size,
  };
}

const text = expect.any(String);
/**
 * How far a reply came before it was cut off differs from run to run, so only its first word is
 * fixed.
 */
const beginning = expect.stringMatching(/^This/);

it('keeps a conversation whole through a permission, steering, an abort and a crash', async () => {
  const first = await prompt('write list.txt with bread');
  const { request } = await agent.next('tool_permission_request');
  const { requestId } = request;
  // While the question is open the turn still counts as running, with one confirmation pending.
  expect(await agent.invoke('agentGetStatus', sessionId)).toMatchObject({
    status: { isRunning: true, pendingToolConfirmations: 1 },
  });
  await agent.invoke('toolResolvePermission', { requestId, decision: 'allow-once' });
  await hasEnded(first);
  expect(readFileSync(join(folder.path, 'project/list.txt'), 'utf8')).toContain('bread');

  const second = await prompt('be slow for 60 seconds');
  await speaks(second);
  // Steering stays within the turn: the slow reply is closed as complete, and "say milk" and its
  // answer follow under the same turn id.
  await agent.invoke('agentSteer', { sessionId, expectedTurnId: second, content: 'say milk' });
  await hasEnded(second);

  const third = await prompt('be slow for 60 seconds');
  await speaks(third);
  const aborted = await agent.invoke('agentAbort', { sessionId, turnId: third });
  expect(aborted).toEqual({ aborted: true });

  const fourth = await prompt('be slow for 60 seconds');
  await speaks(fourth);
  agent.state.sidecar?.killForRestart();
  await hasEnded(fourth);
  // The end of the turn does not mean that a new sidecar is there, so the next prompt waits for
  // the news of the restart.
  await agent.until(() => agent.pushes.some(({ payload }) => isRestart(payload, 'sidecar')));

  const fifth = await prompt('say eggs');
  await hasEnded(fifth);

  // Compared in full, so each turn must have ended exactly once and in the order of the prompts.
  expect(agent.ended).toEqual([
    { sessionId, turnId: first, reason: 'completed' },
    { sessionId, turnId: second, reason: 'completed' },
    { sessionId, turnId: third, reason: 'aborted' },
    { sessionId, turnId: fourth, reason: 'aborted' },
    { sessionId, turnId: fifth, reason: 'completed' },
  ]);
  await agent.stored();
  const { rows, ids } = await transcript();
  expect(rows).toEqual([
    [first, 'user', 'complete', 'write list.txt with bread'],
    [first, 'assistant', 'complete', "I'll write `list.txt`."],
    [first, 'tool', 'complete', text],
    [first, 'assistant', 'complete', '`list.txt` is written.'],
    [second, 'user', 'complete', 'be slow for 60 seconds'],
    [second, 'assistant', 'complete', beginning],
    [second, 'user', 'complete', 'say milk'],
    [second, 'assistant', 'complete', 'milk'],
    [third, 'user', 'complete', 'be slow for 60 seconds'],
    [third, 'assistant', 'aborted', beginning],
    [fourth, 'user', 'complete', 'be slow for 60 seconds'],
    [fourth, 'assistant', 'aborted', beginning],
    [fifth, 'user', 'complete', 'say eggs'],
    [fifth, 'assistant', 'complete', 'eggs'],
  ]);
  // All 14 rows must have ids of their own, also those written around the abort and the crash.
  expect(ids).toBe(rows.length);
});

it('ends a turn at a press when the agent hangs, and goes on with another agent', async () => {
  const turnId = await prompt('be slow for 60 seconds');
  await speaks(turnId);
  // A frozen sidecar is still there but answers nothing, so the abort has to work without its
  // help.
  freeze('agent-sidecar');
  const stoppedAt = performance.now();
  expect(await agent.invoke('agentAbort', { sessionId })).toEqual({ aborted: true });
  // The reply would take 60 seconds, so an end within 30 cannot be the reply finishing by itself.
  expect(performance.now() - stoppedAt).toBeLessThan(30_000);
  // Checked without waiting: the turn must be closed by the time the abort is answered.
  expect(agent.ended).toMatchObject([{ turnId, reason: 'aborted' }]);
  await agent.until(() => agent.pushes.some(({ payload }) => isRestart(payload, 'sidecar')));
  await hasEnded(await prompt('say eggs'));
  await agent.stored();
  const { rows } = await transcript();
  // The first row, the slow prompt itself, is left out. The id of the last turn was not kept, so
  // any string will do there.
  expect(rows.slice(1)).toMatchObject([
    [turnId, 'assistant', 'aborted', beginning],
    [text, 'user', 'complete', 'say eggs'],
    [text, 'assistant', 'complete', 'eggs'],
  ]);
});

it('replaces back ends that hang in a turn', async () => {
  const turnId = await prompt('be slow for 60 seconds');
  await speaks(turnId);
  // Nobody presses stop here. That both programs hang has to be noticed without the user.
  freeze('host-core');
  freeze('agent-sidecar');
  // Pushes are kept, so it does not matter which of the two comes back first.
  for (const kind of ['host', 'sidecar']) {
    await agent.until(() => agent.pushes.some(({ payload }) => isRestart(payload, kind)));
  }
  await hasEnded(turnId);
  await hasEnded(await prompt('say eggs'));
});

it.each(['sidecar', 'host'] as const)(
  'remembers a command that the %s took with it',
  async (kind) => {
    // The command touches a file named after the kind in the project folder, so its existence
    // shows that the command has begun.
    const begun = join(folder.path, 'project', kind);
    await agent.host().call('session.configure', { id: sessionId, permissionMode: 'auto' });
    // The shell works out 6 * 7, so "lock 42" can only come from the output. The command itself,
    // which may appear in the pushes too, has the sum unsolved.
    const command = `touch ${kind} && echo lock $((6 * 7)) && sleep 60`;
    const turnId = await prompt(`run ${command}`);
    await vi.waitFor(() => expect(existsSync(begun)).toBe(true));
    // The output must have reached the main process before the kill, or there would be nothing to
    // remember.
    await agent.until(() => JSON.stringify(agent.pushes).includes('lock 42'));
    agent.state[kind]?.killForRestart();
    await hasEnded(turnId);
    await agent.until(() => agent.pushes.some(({ payload }) => isRestart(payload, kind)));
    await agent.stored();
    const { messages } = await agent.host().call('session.context', { sessionId });
    // The result keeps both the output so far and a note that the command may have taken effect.
    // The s flag lets the pattern run across the line breaks between them.
    expect(messages.findLast(({ role }) => role === 'tool')).toMatchObject({
      toolArgs: { command },
      toolDurationMs: expect.toSatisfy((duration: number) => duration > 0),
      toolResult: { content: [{ text: expect.stringMatching(/lock 42.*may have taken effect/s) }] },
    });
  },
);

/**
 * Compares the JSON text, so the keys must come in this order and no other key may be there. Being
 * a const, it can stand below the tests that use it only because they run after the module has
 * loaded.
 */
const isRestart = (payload: unknown, component: string) =>
  JSON.stringify(payload) === JSON.stringify({ ok: true, component, restarted: true });

it('tells host-core later what it missed while it was away', async () => {
  const turnId = await prompt('be slow for 1 second');
  await speaks(turnId);
  // Host-core is lost in the middle of the reply while the sidecar lives on, so the turn can still
  // complete.
  agent.host().killForRestart();
  await hasEnded(turnId);
  await agent.until(() => agent.pushes.some(({ payload }) => isRestart(payload, 'host')));
  await agent.stored();

  const news = agent.pushes.filter(({ key }) => key === 'notificationChanged');
  // Exactly one notification: the end of the turn is neither lost nor told twice.
  expect(news).toMatchObject([
    { payload: { notification: { sessionId, kind: 'task.completed', turnId } } },
  ]);
  // The reply has to be complete in host-core although it was partly written while host-core was
  // away.
  expect((await transcript()).rows).toEqual([
    [turnId, 'user', 'complete', 'be slow for 1 second'],
    [turnId, 'assistant', 'complete', beginning],
  ]);
  await hasEnded(await prompt('say hello again'));
});

it('carries out an approved plan, and then the prompt that has waited for it', async () => {
  await agent.host().call('session.configure', { id: sessionId, mode: 'plan' });
  const planning = await prompt('make a plan for a garden');
  await hasEnded(planning);
  const { plans } = await agent.invoke('plansPending', { sessionId });
  expect(plans).toMatchObject([{ status: 'pending', turnId: planning }]);

  // No turn is running at this point, yet the prompt is queued at position 1, because the plan is
  // still undecided.
  const waiting = await agent.invoke('agentQueuePush', { sessionId, content: 'say finished' });
  expect(waiting.position).toBe(1);
  // The defaults only satisfy the types. An empty list of plans has already failed the check
  // above.
  const { id: proposalId = '', toolCallId = '' } = plans[0] ?? {};
  await agent.invoke('plansResolve', {
    proposalId,
    sessionId,
    turnId: planning,
    toolCallId,
    action: 'approve',
    targetPermissionMode: 'auto',
  });
  // The three turns are the planning, the execution of the plan and the prompt that waited.
  await agent.until(() => agent.ended.length === 3);

  expect(agent.ended.map(({ reason }) => reason)).toEqual(['completed', 'completed', 'completed']);
  expect(readFileSync(join(folder.path, 'project/notes/a-garden.md'), 'utf8')).toContain('garden');
  expect(await agent.invoke('plansPending', { sessionId })).toMatchObject({
    plans: [{ status: 'approved', executionState: 'completed' }],
  });
  await agent.stored();
  const { rows } = await transcript();
  // Both rows carry the id of the third turn, so the waiting prompt ran after the plan and not
  // within it.
  expect(rows.slice(-2)).toMatchObject([
    [agent.ended[2]?.turnId, 'user', 'complete', 'say finished'],
    [agent.ended[2]?.turnId, 'assistant', 'complete', 'finished'],
  ]);
});

it('goes on with an approved plan when host-core is lost over it', async () => {
  await agent.host().call('session.configure', { id: sessionId, mode: 'plan' });
  // The work in this plan is itself slow, which leaves about 2 seconds in which to kill host-core.
  const planning = await prompt('make a plan for be slow for 2 seconds');
  await hasEnded(planning);
  const { plans } = await agent.invoke('plansPending', { sessionId });
  const { id: proposalId = '', toolCallId = '' } = plans[0] ?? {};
  await agent.invoke('plansResolve', {
    proposalId,
    sessionId,
    turnId: planning,
    toolCallId,
    action: 'approve',
    targetPermissionMode: 'auto',
  });
  // An update from another turn than the planning one, with the first word of the slow reply,
  // shows that the execution is under way.
  await agent.until(() =>
    agent.events.some(
      ({ turnId, event }) =>
        turnId !== planning &&
        event.type === 'message_update' &&
        JSON.stringify(event).includes('This'),
    ),
  );
  agent.host().killForRestart();
  await agent.until(() => agent.ended.length === 2);
  expect(agent.ended[1]).toMatchObject({ reason: 'completed' });
  // The turn can end before host-core has noted that the plan is completed, so this is asked until
  // it is.
  await vi.waitFor(async () =>
    expect(await agent.invoke('plansPending', { sessionId })).toMatchObject({
      plans: [{ status: 'approved', executionState: 'completed' }],
    }),
  );
});

it('puts a new answer in the place of the one that is being written', async () => {
  const replaced = await prompt('be slow for 60 seconds');
  await speaks(replaced);
  const { session } = await agent.host().call('session.get', { id: sessionId });
  // Cutting from the first message while its reply is still being written aborts that turn and
  // starts the new one in its place.
  const { turnId } = await agent.invoke('agentPrompt', {
    sessionId,
    content: 'say milk',
    truncateFromMessageId: session?.messages[0]?.id,
  });
  await hasEnded(turnId);
  await agent.stored();
  expect(agent.ended.map(({ reason }) => reason)).toEqual(['aborted', 'completed']);
  // Nothing of the replaced turn is left in the visible conversation, not even its prompt.
  expect((await transcript()).rows).toEqual([
    [turnId, 'user', 'complete', 'say milk'],
    [turnId, 'assistant', 'complete', 'milk'],
  ]);
  // The id of the replaced prompt still leads to the revisions, though the message has left the
  // transcript.
  const rootUserId = session?.messages[0]?.id ?? '';
  const { revisions } = await agent.host().call('session.listRevisions', { sessionId, rootUserId });
  // The old prompt with its unfinished reply is kept as revision 1 with 2 messages, and the new
  // pair is the active one.
  expect(revisions).toMatchObject([
    { index: 1, messageCount: 2, active: false },
    { index: 2, messageCount: 2, active: true },
  ]);
});
