/*
 * Lets one session, the lead, hand a task to another and follows the report on its way back, in a
 * desktop agent with a service behind it. Each test gets a fresh folder, service, agent and lead
 * session. The tests differ in what happens to the lead before the report arrives: it is idle,
 * stopped, archived, or the whole agent is restarted. The seconds in the prompts decide which
 * session finishes first, so they cannot be changed at will.
 */
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { type DesktopAgent, startDesktopAgent } from '#test/desktop-agent';
import { temporaryFolder } from '#test/host-core';
import { startService } from '#test/service';

let agent: DesktopAgent;
/**
 * Uses the same data folder each time, so a second call is a restart and not a new installation.
 */
let start: () => Promise<DesktopAgent>;
let sessionId: string;

beforeEach(async () => {
  const folder = temporaryFolder();
  // These hooks run in reverse order: the agent stops first, then the service, and the folder goes
  // last, when nobody writes to it any more.
  onTestFinished(folder.remove);
  const service = await startService(join(folder.path, 'service'));
  onTestFinished(() => service.stop());
  start = () => startDesktopAgent(join(folder.path, 'data'), service);
  agent = await start();
  // Reads `agent` only when the test is over, so after a restart it stops the new one.
  onTestFinished(() => agent.stop());
  const lead = { title: 'Lead', permissionMode: 'auto' } as const;
  sessionId = (await agent.host().call('session.create', lead)).session.id;
});

/** Has the lead hand out a task while it works for some seconds, and wait to hear how it ends. */
async function handOut(task: string, seconds: number) {
  // The lead has to be busy while it hands the task out, because the spawn names its running turn.
  const content = `be slow for ${seconds} seconds`;
  const prompt = { sessionId, content, permissionMode: 'ask' } as const;
  const { turnId } = await agent.invoke('agentPrompt', prompt);
  return (await agent.collaboration.invoke({
    operation: 'session/collaboration/spawn',
    args: [{ task, title: 'Helper', notifyOnCompletion: true }],
    source: 'plugin',
    pluginContext: { pluginId: 'team', sessionId, turnId, invocationId: 'call' },
  })) as { sessionId: string; messageId: string };
}

async function read(id: string) {
  // Waits for the messages to be stored; otherwise the host might give an older state.
  await agent.stored();
  return (await agent.host().call('session.get', { id })).session?.messages ?? [];
}

/** The report that waits at the lead, as soon as there is one. */
async function waitingReport() {
  // Searches all pushes so far, so a report that came before this call is found too.
  const waits = () =>
    agent.pushes.some(
      ({ key, payload }) =>
        key === 'agentQueueChanged' && (payload as { sessionId: string }).sessionId === sessionId,
    );
  await agent.until(waits);
  const { entries } = await agent.invoke('agentQueueList', { sessionId });
  expect(entries).toMatchObject([{ sessionMessageId: expect.any(String) }]);
  return entries[0]?.id ?? '';
}

const endsOf = (id: string) => agent.ended.filter((turn) => turn.sessionId === id).length;

it('has another session do a task, and tells the session that asked how it went', async () => {
  const delivery = await handOut('say milk', 3);
  expect(delivery).toMatchObject({ status: 'running', turnId: expect.any(String) });
  // What a phone has begun, say, asks also where its session need not.
  const helper = await agent.host().call('session.get', { id: delivery.sessionId });
  expect(helper.session?.permissionMode).toBe('ask');

  // The helper's turn, the one that asked, and the one that takes the notice.
  await agent.until(() => agent.ended.length === 3);
  expect(await read(delivery.sessionId)).toMatchObject([
    { role: 'user', content: 'say milk', sessionMessage: { sourceTitle: 'Lead', kind: 'task' } },
    { role: 'assistant', content: expect.stringMatching(/^milk/) },
  ]);
  const [, , notice] = await read(sessionId);
  expect(notice?.sessionMessage).toMatchObject({ kind: 'completion', sourceTitle: 'Helper' });
  expect(notice?.content).toMatch(/completed\.\s+milk/);
});

it('wakes no session that the user has stopped, until they go on there', async () => {
  // The helper is done after 2 seconds, long before the lead would be, so the report finds a lead
  // that was stopped.
  await handOut('be slow for 2 seconds', 60);
  await agent.invoke('agentAbort', { sessionId });
  await waitingReport();
  expect(endsOf(sessionId)).toBe(1);

  await agent.invoke('agentPrompt', { sessionId, content: 'say on' });
  // The three turns are the one that was stopped, "say on", and the one that takes the report.
  await agent.until(() => endsOf(sessionId) === 3);
  const prompts = (await read(sessionId)).filter(({ role }) => role === 'user');
  expect(prompts.slice(1)).toMatchObject([
    { content: 'say on' },
    { sessionMessage: { kind: 'completion' } },
  ]);
});

it('wakes no archived session, but one that was taken back', async () => {
  // The lead ends after 1 second and the helper after 3, which leaves time to archive the lead in
  // between.
  await handOut('be slow for 3 seconds', 1);
  await agent.until(() => endsOf(sessionId) === 1);
  agent.archive(sessionId);
  await waitingReport();
  expect(endsOf(sessionId)).toBe(1);
  agent.archive(sessionId, false);
  await agent.until(() => endsOf(sessionId) === 2);
});

it('tells a session after a restart what has become of its task, when the user goes on', async () => {
  await handOut('be slow for 60 seconds', 1);
  await agent.until(() => endsOf(sessionId) === 1);
  await agent.stop();

  agent = await start();
  const turnId = await waitingReport();
  // The report waits, but has not started a turn by itself.
  expect(agent.ended).toEqual([]);
  await agent.invoke('agentQueuePrioritize', { turnId });
  // The new agent counts from zero, so the first end is that of the report's turn.
  await agent.until(() => endsOf(sessionId) === 1);
  // The last message is the lead's answer; the notice is the one before it.
  expect((await read(sessionId)).at(-2)?.content).toMatch(/Helper.*interrupted/);
});
