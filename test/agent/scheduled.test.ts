/*
 * Runs a scheduled task at once in a fresh application and checks the record that is kept of the
 * run.
 */
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { type DesktopAgent, startDesktopAgent } from '#test/desktop-agent';
import { temporaryFolder } from '#test/host-core';
import { type RunningService, startService } from '#test/service';

let folder: ReturnType<typeof temporaryFolder>;
let service: RunningService;
let agent: DesktopAgent;

beforeEach(async () => {
  folder = temporaryFolder();
  service = await startService(join(folder.path, 'service'));
  agent = await startDesktopAgent(join(folder.path, 'data'), service);
});
// The agent stops before the service it talks to, and the folder goes last because both have their
// files in it.
afterEach(async () => {
  await agent.stop();
  await service.stop();
  folder.remove();
});

it('runs a task in a session of its own, and closes the run with its turn', async () => {
  const { task } = await agent.invoke('scheduledCreate', { title: 'Greet', prompt: 'say hello' });
  const { sessionId, runId } = await agent.invoke('scheduledExecute', task.id);
  // Nothing else runs in this application, so the first turn to end is that of the task.
  await agent.until(() => agent.ended.length > 0);
  const { runs } = await agent.invoke('scheduledListRuns');
  // Matching against a list of one also proves that there is no second run.
  expect(runs).toMatchObject([{ id: runId, taskId: task.id, sessionId, status: 'completed' }]);
});
