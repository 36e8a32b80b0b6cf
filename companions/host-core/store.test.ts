/*
 * Runs a scheduled task three times through a whole store with in-memory databases and fake
 * timers. Each run begins a turn, lets a command ask for permission, and then ends both turn and
 * run as completed. What the store makes of that depends on whether the question got its answer.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { openDatabase } from './database/open.ts';
import { createStore } from './store.ts';
import { createReviewKeeper, REVIEW_MIGRATIONS } from './tools/index.ts';

const dataDir = mkdtempSync(join(tmpdir(), 'store-'));
afterEach(() => {
  vi.useRealTimers();
  rmSync(dataDir, { recursive: true, force: true });
});

it('calls no scheduled run complete that had to do without an answer', async () => {
  vi.useFakeTimers();
  const database = openDatabase(':memory:');
  const reviews = createReviewKeeper(openDatabase(':memory:', REVIEW_MIGRATIONS));
  const asked = vi.fn();
  const core = { database, dataDir, now: () => new Date(), notify: asked };
  const { handlers, tasks, stop } = createStore(core, reviews, []);
  const task = { title: 'Test', prompt: 'Run the tests', permissionMode: 'ask' } as const;
  const { id } = handlers['scheduled.create'](task).task;

  const run = async (decision?: 'allow-once' | 'dies') => {
    const { sessionId, runId } = handlers['scheduled.run']({ id });
    const turn = { sessionId, providerId: 'p', modelId: 'm' };
    const { turnId } = handlers['session.beginTurn'](turn);
    const command = async (answer?: 'allow-once') => {
      asked.mockReset();
      const args = { command: 'true' };
      const call = { sessionId, turnId, toolCallId: 'c', toolName: 'Bash', args };
      // Not awaited yet, since the call stays open until the permission is settled.
      const result = tasks['tools.execute'](call);
      // The id of the request is known only from the notification, so this has to come before any
      // answer.
      await vi.waitFor(() => expect(asked).toHaveBeenCalled());
      const { requestId } = asked.mock.lastCall?.[1] ?? {};
      // Another program hears of the end when this one dies meanwhile, and finds only what is stored.
      if (decision === 'dies') return;
      // With no answer the fake clock moves on by 120 seconds, enough for the request to run out.
      if (answer) await tasks['permissions.resolve']({ requestId, decision: answer });
      else await vi.advanceTimersByTimeAsync(120_000);
      await result;
    };
    await command();
    // The same command is asked for again and allowed this time, which makes up for the first one.
    if (decision === 'allow-once') await command(decision);
    // Turn and run both report success, so a failure in the result can only come from what the
    // store noted itself.
    const end = { turnId, status: 'completed', createNotification: true } as const;
    const { notification } = handlers['session.endTurn'](end);
    handlers['scheduled.finishRun']({ runId, status: 'completed' });
    const [last] = handlers['scheduled.listRuns']({}).runs;
    return [notification?.kind, last?.status, last?.errorCode];
  };
  expect(await run()).toEqual(['task.failed', 'aborted', 'PERMISSION_TIMEOUT']);
  expect(await run('allow-once')).toEqual(['task.completed', 'completed', undefined]);
  expect(await run('dies')).toEqual(['task.failed', 'aborted', 'PERMISSION_TIMEOUT']);
  stop();
});
