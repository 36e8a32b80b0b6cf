/*
 * Checks which prompts of a session run, and in what order, when turns end, fail, are cut off or
 * meet a prompt that comes from outside the queue. Each test gets a fresh agent and session. It
 * fills the queue with push, counts finished turns in agent.ended, and reads from host-core with
 * prompts what was really said. Slow prompts keep a turn open while the others line up behind it.
 */
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { type DesktopAgent, startDesktopAgent } from '#test/desktop-agent';
import { temporaryFolder } from '#test/host-core';
import { startService } from '#test/service';

let agent: DesktopAgent;
/**
 * Kept so that a test can open the application again over the same data and service.
 */
let start: () => Promise<DesktopAgent>;
let sessionId: string;

beforeEach(async () => {
  const folder = temporaryFolder();
  onTestFinished(folder.remove);
  const service = await startService(join(folder.path, 'service'));
  onTestFinished(() => service.stop());
  start = () => startDesktopAgent(join(folder.path, 'data'), service);
  agent = await start();
  // The variable is read when the test is over, so this stops the agent that was started last,
  // even after a restart.
  onTestFinished(() => agent.stop());
  const { session } = await agent.host().call('session.create', { title: 'Busy' });
  sessionId = session.id;
});

const push = (content: string) => agent.invoke('agentQueuePush', { sessionId, content });
/**
 * Matches the end of the user's own message, not of the reply, so it resolves while the turn is
 * still running.
 */
const begins = (prompt: string) =>
  agent.next('message_end', ({ message }) => message.content === prompt);

async function prompts() {
  const { session } = await agent.host().call('session.get', { id: sessionId });
  const ofUser = session?.messages.filter(({ role }) => role === 'user');
  return ofUser?.map(({ content }) => content);
}

it('sends each queued prompt once and in order, though the application ends in between', async () => {
  await push('say one');
  for (const text of ['be slow for 60 seconds', 'say two', 'say three']) await push(text);
  await begins('be slow for 60 seconds');
  await agent.stop();

  agent = await start();
  const { entries } = await agent.invoke('agentQueueList', { sessionId });
  expect(entries.map(({ content }) => content)).toEqual(['say two', 'say three']);
  // The queue is still there after the restart, but it has not moved on by itself.
  expect(agent.ended).toEqual([]);

  // Setting the first entry going is enough: "say three" follows on its own, which makes two ended
  // turns for two entries.
  await agent.invoke('agentQueuePrioritize', { turnId: entries[0]?.id ?? '' });
  await agent.until(() => agent.ended.length === entries.length);
  expect(await prompts()).toEqual(['say one', 'be slow for 60 seconds', 'say two', 'say three']);
});

it('lets no prompt overtake the one whose turn it is', async () => {
  for (const text of ['be slow for 1 second', 'say two']) await push(text);
  await agent.until(() => agent.ended.length === 1);
  // The first turn has ended and it is the turn of "say two". A direct prompt is refused here,
  // while one with admission "queue" takes its place behind.
  const hurried = agent.invoke('agentPrompt', { sessionId, content: 'say three' });
  await expect(hurried).rejects.toMatchObject({ errorCode: 'AGENT_BUSY' });
  const patient = await agent.invoke('agentPrompt', {
    sessionId,
    content: 'say four',
    admission: 'queue',
  });
  expect(patient.queued).toMatchObject({ content: 'say four', position: 1 });
  await agent.until(() => agent.ended.length === 3);
  expect(await prompts()).toEqual(['be slow for 1 second', 'say two', 'say four']);
});

it('replaces no prompt that came out of the queue since somebody asked for another answer', async () => {
  for (const text of ['be slow for 1 second', 'be slow for 5 seconds']) await push(text);
  await agent.until(() => agent.ended.length === 1);
  const { session } = await agent.host().call('session.get', { id: sessionId });
  const again = agent.invoke('agentPrompt', {
    sessionId,
    content: 'say one',
    truncateFromMessageId: session?.messages[0]?.id,
  });
  await expect(again).rejects.toMatchObject({ errorCode: 'AGENT_BUSY' });
  // The refused request must have left the running turn alone: it still completes, and both
  // prompts stay in the transcript.
  await agent.until(() => agent.ended.length === 2);
  expect(agent.ended[1]).toMatchObject({ reason: 'completed' });
  expect(await prompts()).toEqual(['be slow for 1 second', 'be slow for 5 seconds']);
});

it('goes on with the queue when the agent is back after a crash', async () => {
  for (const text of ['be slow for 60 seconds', 'say two']) await push(text);
  await begins('be slow for 60 seconds');
  agent.state.sidecar?.killForRestart();
  await agent.until(() => agent.ended.length === 2);
  // The prompt that was cut off counts as aborted and is not sent again. Only the one behind it
  // still runs.
  expect(agent.ended).toMatchObject([{ reason: 'aborted' }, { reason: 'completed' }]);
  expect(agent.pushes.filter(({ key }) => key === 'toast')).toEqual([]);
  expect(await prompts()).toEqual(['be slow for 60 seconds', 'say two']);
});

it('keeps what waits behind a prompt that has failed, and goes on behind the next one', async () => {
  // The first prompt fails only after 3 seconds, which leaves time to queue the other two.
  const steps = [
    'be slow for 3 seconds, then fail with 400',
    'say the old file can go',
    'say done',
  ];
  for (const text of steps) await push(text);
  await agent.until(() => agent.ended.length === 1);
  expect(agent.ended[0]).toMatchObject({ reason: 'error' });
  // Gives a queue that wrongly went on the time to show it.
  await new Promise((over) => setTimeout(over, 1000));
  const { entries } = await agent.invoke('agentQueueList', { sessionId });
  expect(entries.map(({ content }) => content)).toEqual(steps.slice(1));
  await agent.invoke('agentPrompt', { sessionId, content: 'say it again' });
  // One turn failed, "say it again" runs ahead of the queue, and its success releases the two that
  // waited: 1 + 1 + 2 = 4.
  await agent.until(() => agent.ended.length === 4);
  expect(await prompts()).toEqual([steps[0], 'say it again', ...steps.slice(1)]);
});
