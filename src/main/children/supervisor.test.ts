import { expect, it } from 'vitest';
import {
  RuntimeSupervisor,
  type RuntimeSupervisorEvent,
  type RuntimeSupervisorOptions,
} from './supervisor.ts';

/** A supervisor on a clock that its own sleeps move, and a log of what it does. */
function setUp(start: () => void | Promise<void>, options: Partial<RuntimeSupervisorOptions> = {}) {
  const log: string[] = [];
  const clock = { now: 1_000_000 };
  const supervisor = new RuntimeSupervisor({
    start: {
      host: async () => {
        log.push(`start ${clock.now - 1_000_000}`);
        await start();
      },
      sidecar: async () => {},
    },
    now: () => clock.now,
    sleep: async (milliseconds) => {
      clock.now += milliseconds;
    },
    onEvent: (event: RuntimeSupervisorEvent) => {
      log.push(event.phase === 'fatal' ? event.reason : event.phase);
      throw new Error('a listener that fails');
    },
    ...options,
  });
  return { supervisor, clock, log };
}

const fail = () => {
  throw new Error('no');
};

it('tries three times within a window, with growing waits', async () => {
  const { supervisor, log } = setUp(fail);
  await supervisor.superviseRestart('host');
  expect(log).toEqual([
    ...['restarting', 'start 500', 'restart_failed'],
    ...['restarting', 'start 1500', 'restart_failed'],
    ...['restarting', 'start 3500', 'restart_failed'],
    'limit',
  ]);
});

it('counts the restarts of a window, not of a loop', async () => {
  const { supervisor, clock, log } = setUp(() => {});
  for (let crash = 0; crash < 4; crash += 1) await supervisor.superviseRestart('host');
  expect(log.filter((entry) => !entry.startsWith('start'))).toEqual([
    ...['restarting', 'restarted', 'restarting', 'restarted', 'restarting', 'restarted'],
    'limit',
  ]);
  log.length = 0;
  clock.now += 120_001;
  await supervisor.superviseRestart('host');
  expect(log).toEqual(['restarting', expect.stringMatching('start'), 'restarted']);
});

it('starts over after a pause, until the child stays', async () => {
  let attempts = 0;
  const { supervisor, log } = setUp(
    () => {
      attempts += 1;
      if (attempts < 5) fail();
    },
    { retryAfterFatalMs: 180_000 },
  );
  await supervisor.superviseRestart('host');
  expect(log.filter((entry) => entry.startsWith('start'))).toEqual([
    ...['start 500', 'start 1500', 'start 3500'],
    ...['start 184000', 'start 185000'],
  ]);
  expect(log.at(-1)).toBe('restarted');
});

it('never reports a child that has died during its start', async () => {
  let deaths = 1;
  const { supervisor, log } = setUp(() => {
    if (deaths > 0) {
      deaths -= 1;
      void supervisor.superviseRestart('host');
    }
  });
  await Promise.all([supervisor.superviseRestart('host'), supervisor.superviseRestart('host')]);
  expect(log).toEqual(['restarting', 'start 500', 'restarting', 'start 1500', 'restarted']);
});

it('gives up at once on what no restart can cure', async () => {
  const { supervisor, log } = setUp(fail, { isUnrecoverable: () => true });
  await supervisor.superviseRestart('host');
  expect(log).toEqual(['restarting', 'start 500', 'unrecoverable']);
});

it('counts a failure after the start as a failed restart', async () => {
  const { supervisor, log } = setUp(() => {}, { afterRestart: async () => fail() });
  await supervisor.superviseRestart('host');
  expect(log.filter((entry) => entry === 'restart_failed')).toHaveLength(3);
});

it('ends silently when the application quits during a wait', async () => {
  const { supervisor, clock, log } = setUp(() => {}, {
    isShuttingDown: () => clock.now > 1_000_000,
  });
  await supervisor.superviseRestart('host');
  expect(log).toEqual(['restarting']);
});

it('blames no child for a start that the end of the application has cut short', async () => {
  let isQuitting = false;
  const quitMeanwhile = () => {
    isQuitting = true;
    fail();
  };
  const { supervisor, log } = setUp(quitMeanwhile, { isShuttingDown: () => isQuitting });
  await supervisor.superviseRestart('host');
  expect(log).toEqual(['restarting', 'start 500']);
});
