/*
 * Tests when a crashed plugin is loaded again and when it stays down. setUp wires real restart
 * logic to a fake loader and collects the reported failures; crash reports a crash and measures
 * the delay in faked seconds.
 */
import { tmpdir } from 'node:os';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { PluginServiceContribution } from '#shared/plugins';
import { createCrashRestarts } from './crash-restarts.ts';
import type { LoadedPlugin } from './loaded-plugin.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

function setUp(services: PluginServiceContribution[] = [{ id: 'watch' }]) {
  // The path has to exist, because a restart is dropped when the plugin's folder is gone.
  const run = {
    id: 'a',
    path: tmpdir(),
    permissions: new Set(['background.service']),
    manifest: { id: 'a', contributes: { services } },
  } as unknown as LoadedPlugin;
  const failures: string[] = [];
  // Stands for a successful start, after which the healthy timer runs.
  const load = vi.fn(async () => restarts.scheduleHealthyReset('a'));
  const restarts = createCrashRestarts({
    services: { fail: (_, count, message) => failures.push(`${count} ${message}`) },
    audit() {},
    load,
  });
  /** The seconds after which the plugin is loaded again; nothing when it stays down. */
  async function crash(): Promise<number | undefined> {
    load.mockClear();
    restarts.superviseCrash(run, 'exit code 1');
    // Forty seconds exceed the longest possible delay of 30, so a plugin not loaded by then has no
    // restart pending.
    for (let seconds = 1; seconds <= 40; seconds++) {
      await vi.advanceTimersByTimeAsync(1000);
      if (load.mock.calls.length > 0) return seconds;
    }
    return undefined;
  }
  return { restarts, crash, failures };
}

it('waits longer after each crash, and gives up after five', async () => {
  const { crash, failures } = setUp();
  const delays = [];
  // Each crash follows the load at once, so the healthy timer never fires and the count goes on to
  // six, one above the limit.
  for (let n = 0; n < 6; n++) delays.push(await crash());
  expect(delays).toEqual([1, 2, 4, 8, 16, undefined]);
  expect(failures[0]).toBe('0 plugin host process exited (exit code 1)');
  expect(failures.at(-1)).toBe('5 restart limit reached');
});

// After 50 seconds the first crash still counts, so the delay is 2 seconds. After 60 the record is
// gone, and the delay is 1 again.
it('counts anew once a plugin has run for a minute', async () => {
  const { crash } = setUp();
  await crash();
  await vi.advanceTimersByTimeAsync(50_000);
  expect(await crash()).toBe(2);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await crash()).toBe(1);
});

// In the last case "e" leaves autoRestart out, which would allow a restart, so the test holds only
// if declaredServices does not return it.
it.each([
  ['without services', []],
  ['whose services want none', [{ id: 'a', autoRestart: false }]],
  [
    'whose fifth service alone wants one',
    [...'abcd'].map((id) => ({ id, autoRestart: false })).concat({ id: 'e' } as never),
  ],
])('does not restart a plugin %s', async (_, services) => {
  expect(await setUp(services).crash()).toBeUndefined();
});
