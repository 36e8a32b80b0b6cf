/*
 * Checks how often `SyncEngine` tries again while the server keeps failing, with fake timers in
 * place of real hours. `folder` counts each call and throws the chosen failure, so `tries` counts
 * the runs that got as far as the server. The ledger stub reports an unpublished skill each time,
 * so every look finds a change.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { SyncEngine } from './engine.ts';
import { SyncError, type SyncFailure } from './failure.ts';

const HOUR_MS = 60 * 60_000;
let engine: SyncEngine;
/** How the server can't be had. */
let failure: SyncFailure;
let tries = 0;
const log = vi.spyOn(console, 'error');

beforeEach(() => {
  vi.useFakeTimers();
  log.mockReset();
  engine = new SyncEngine({
    notify() {},
    now: () => new Date(),
    opening() {},
    memory: { get() {}, set() {} },
    settler: { approvals: () => [], arrived: new Map() },
    ledger: { async capture() {}, unpublished: () => new Map([['skills', ['skill:tidy']]]) },
    connection: {
      isConfigured: true,
      key: () => ({}),
      requireKey: () => ({}),
      categories: () => [],
      async folder() {
        tries += 1;
        throw new SyncError(failure, 'not now');
      },
    },
  } as never);
});
afterEach(() => {
  engine.stop();
  vi.useRealTimers();
});

async function triesIn(ms: number): Promise<number> {
  tries = 0;
  await vi.advanceTimersByTimeAsync(ms);
  return tries;
}

it('looks every few minutes for a server that is out of reach, and spares one that fails', async () => {
  failure = 'NETWORK';
  // The pauses have ten hours to reach their full length before one hour is measured.
  await triesIn(10 * HOUR_MS);
  const unreached = await triesIn(HOUR_MS);
  // 12 to 21 tries in an hour mean pauses of about three to five minutes.
  expect(unreached).toBeGreaterThanOrEqual(12);
  expect(unreached).toBeLessThanOrEqual(21);
  expect(log).toHaveBeenCalledTimes(1);
  engine.noticed();
  expect(await triesIn(10_000)).toBeGreaterThanOrEqual(1);

  // It is just starting, and needs a moment more.
  failure = 'SERVER';
  expect(await triesIn(HOUR_MS / 2)).toBeGreaterThanOrEqual(2);
  await triesIn(10 * HOUR_MS);
  let spared = 0;
  for (let hour = 0; hour < 10; hour += 1) {
    // A local change must not cut short the pause after a `SERVER` failure.
    engine.noticed();
    spared += await triesIn(HOUR_MS);
  }
  expect(spared).toBeLessThanOrEqual(14);
  expect(log).toHaveBeenCalledTimes(2);
});
