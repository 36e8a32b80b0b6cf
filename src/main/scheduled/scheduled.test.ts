import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { CodedError } from '#shared/errors';
import type { HostClient, ScheduledTask } from '#shared/host';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { createRequests } from '#test/requests';
import { createScheduledRunner, registerScheduledIpc } from './index.ts';

const LAUNCH = { sessionId: 's', runId: 'r', prompt: 'Tidy up' };
const LOST: ScheduledTask = {
  id: 'lost',
  title: 'Tidy up',
  prompt: 'Tidy up',
  cadence: 'daily',
  schedule: null,
  enabled: true,
  workspacePath: '/no/such/folder',
};
const FAILED = { runId: 'r', status: 'error', errorCode: 'SCHEDULE_DISPATCH_FAILED' };

function setUp() {
  const host = createFakeHost({
    'scheduled.list': () => ({ tasks: [LOST] }),
    'scheduled.refused': { ok: true },
    'scheduled.run': LAUNCH,
    'scheduled.finishRun': { ok: true },
    'scheduled.create': (task) => ({ task }),
    'session.get': () => ({ session: { messages: [] } }),
    'session.appendMessage': { ok: true },
  });
  const { registrar, invoke } = createRequests();
  const scheduledRunsBySession = new Map<string, string>();
  const prompt = vi.fn(async (_request: unknown) => ({ turnId: 't', accepted: true }));
  const surroundings = { host: host as HostClient | null, isQuitting: false };
  const assertChatAccount = vi.fn(async () => {});
  registerScheduledIpc({
    registrar,
    backends: fakeBackends(() => surroundings.host),
    scheduledRunsBySession,
    assertChatAccount,
    prompt,
    isQuitting: () => surroundings.isQuitting,
  });
  return { host, invoke, scheduledRunsBySession, prompt, surroundings, assertChatAccount };
}

describe('a task that is run', () => {
  it('has its prompt sent, in a run that the turn will close', async () => {
    const { host, invoke, scheduledRunsBySession, prompt } = setUp();
    expect(await invoke('scheduledExecute', 'task')).toEqual(LAUNCH);
    expect(host.calls.at(-1)).toEqual(['scheduled.run', { id: 'task', automatic: false }]);
    expect(prompt).toHaveBeenCalledWith({ sessionId: 's', content: 'Tidy up' });
    expect(scheduledRunsBySession).toEqual(new Map([['s', 'r']]));
  });

  it.each([
    ['nobody is signed in', 'task', 'auth_required'],
    ['its folder is gone', 'lost', 'PROJECT_FOLDER_MISSING'],
  ])('makes no session while %s, and has that noted', async (_, id, errorCode) => {
    const { host, invoke, assertChatAccount } = setUp();
    if (id === 'task') assertChatAccount.mockRejectedValue(new CodedError(errorCode, 'no'));
    await expect(invoke('scheduledExecute', id, true)).rejects.toMatchObject({ errorCode });
    expect(host.calls.at(-1)).toEqual(['scheduled.refused', { id, errorCode }]);
    expect(host.calls.map(([method]) => method)).not.toContain('scheduled.run');
    // Who has pressed the button hears it at once.
    await expect(invoke('scheduledExecute', id)).rejects.toMatchObject({ errorCode });
    expect(host.calls.filter(([method]) => method === 'scheduled.refused')).toHaveLength(1);
  });

  it('leaves no open run and no empty session behind when its prompt is refused', async () => {
    const { host, invoke, scheduledRunsBySession, prompt } = setUp();
    prompt.mockRejectedValue(new Error('sign in first'));
    await expect(invoke('scheduledExecute', 'task', true)).rejects.toThrow('sign in first');
    const stored = host.calls.flatMap(([name, request]) =>
      name === 'session.appendMessage' ? [request] : [],
    );
    expect(stored).toMatchObject([
      { sessionId: 's', message: { role: 'user', content: 'Tidy up' } },
      { message: { status: 'error', error: { message: 'sign in first' } } },
    ]);
    expect(host.calls.at(-1)).toEqual(['scheduled.finishRun', FAILED]);
    expect(scheduledRunsBySession.size).toBe(0);

    host.answers['scheduled.finishRun'] = () => Promise.reject(new Error('gone'));
    await expect(invoke('scheduledExecute', 'task')).rejects.toMatchObject({
      message: 'Scheduled dispatch and failure recording both failed',
      errors: [{ message: 'sign in first' }, { message: 'gone' }],
    });
  });

  it.each([
    { name: 'the application quits', change: { isQuitting: true } },
    { name: 'host-core is another', change: { host: createFakeHost({}) } },
  ])('is not prompted when meanwhile $name', async ({ change }) => {
    const { host, invoke, prompt, surroundings } = setUp();
    host.answers['scheduled.run'] = () => {
      Object.assign(surroundings, change);
      return LAUNCH;
    };
    await expect(invoke('scheduledExecute', 'task')).rejects.toThrow('scheduled runtime stopped');
    expect(prompt).not.toHaveBeenCalled();
    expect(host.calls.at(-1)).toEqual(['scheduled.finishRun', FAILED]);
  });

  it.each([[7], ['task', 'true']])('is not taken for a task: %j', async (...request) => {
    const { host, invoke } = setUp();
    const wrong = request as unknown as [string, boolean];
    await expect(invoke('scheduledExecute', ...wrong)).rejects.toThrow('invalid task request');
    expect(host.calls).toEqual([]);
  });
});

it('needs something to send', async () => {
  const { invoke } = setUp();
  await expect(invoke('scheduledCreate', { title: 'a', prompt: '  ' })).rejects.toThrow(
    'prompt required',
  );
  expect(await invoke('scheduledCreate', { title: 'a', prompt: ' go ' })).toEqual({
    task: { title: 'a', prompt: 'go' },
  });
});

describe('the runner', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  function setUpRunner(execute: (id: string) => Promise<unknown>) {
    const host = createFakeHost({ 'scheduled.due': { ids: ['a', 'b'] } });
    const surroundings = { host: host as HostClient | null };
    const started: string[] = [];
    const logger = { app: vi.fn() };
    const runner = createScheduledRunner({
      backends: fakeBackends(() => surroundings.host),
      async execute(id) {
        started.push(id);
        await execute(id);
      },
      logger,
    });
    return { host, surroundings, started, logger, runner };
  }

  it('runs what is due, but not what still runs', async () => {
    const { runner, started, surroundings, logger } = setUpRunner((id) =>
      id === 'a' ? new Promise(() => {}) : Promise.reject(new Error('refused')),
    );
    runner.start();
    runner.start();
    await vi.advanceTimersByTimeAsync(30_000);
    expect(started).toEqual(['a', 'b', 'b']);
    expect(logger.app).toHaveBeenCalledTimes(2);

    surroundings.host = createFakeHost({ 'scheduled.due': { ids: ['a'] } });
    await vi.advanceTimersByTimeAsync(30_000);
    expect(started).toEqual(['a', 'b', 'b', 'a']);
  });

  it('does not ask twice at a time, and asks no more once it is stopped', async () => {
    const { runner, host, started } = setUpRunner(async () => {});
    let answer = (_due: { ids: string[] }) => {};
    host.answers['scheduled.due'] = () => new Promise((resolve) => (answer = resolve));
    runner.start();
    await vi.advanceTimersByTimeAsync(60_000);
    expect(host.calls).toHaveLength(1);
    runner.stop();
    answer({ ids: ['a'] });
    runner.start();
    await vi.advanceTimersByTimeAsync(60_000);
    expect([host.calls.length, started]).toEqual([1, []]);
  });
});
