/*
 * Drives the refresh by hand: the test decides when each reading settles and which host is
 * current, and one list records what was applied, cleared or reported. The order of that list is
 * what the tests compare.
 */
import { expect, it } from 'vitest';
import type { HostClient } from '#shared/host';
import { fakeBackends } from '#test/fake-host';
import { createHostRefresh } from './host-refresh.ts';

function start() {
  // Each call makes a new object, because a replaced host is recognised by identity.
  const client = () => ({ isAvailable: () => true }) as HostClient;
  const world = { host: client() as HostClient | null, quitting: false };
  // One entry for each reading, in the order they began; a reading hangs until the test settles
  // it.
  const readings: { resolve(value: string): void; reject(error: Error): void }[] = [];
  const seen: string[] = [];
  const refresh = createHostRefresh({
    backends: fakeBackends(() => world.host),
    isQuitting: () => world.quitting,
    read: () => new Promise<string>((resolve, reject) => readings.push({ resolve, reject })),
    apply: (answer) => void seen.push(answer),
    clear: () => void seen.push('cleared'),
    failed: (error) => void seen.push(String(error)),
  });
  return { world, client, readings, seen, refresh };
}

/**
 * Lets the pending promise callbacks run, so that the next reading has begun before the test
 * settles it.
 */
const turn = () => new Promise(setImmediate);

it('reads once more for any number of changes during a reading', async () => {
  const { readings, seen, refresh } = start();
  // The first call reads at once for revision 1. The other two raise it to 3, so "old" is dropped
  // and a single second reading serves all three.
  const asked = [refresh(), refresh(), refresh()];
  readings[0]?.resolve('old');
  await turn();
  expect(seen).toEqual([]);
  readings[1]?.resolve('new');
  await Promise.all(asked);
  expect(seen).toEqual(['new']);
  expect(readings).toHaveLength(2);
});

it('takes no answer, and no failure, from a host-core that was replaced', async () => {
  const { world, client, readings, seen, refresh } = start();
  const asked = refresh();
  world.host = client();
  // The failure belongs to the host that was replaced, so it leads to another reading instead of a
  // report.
  readings[0]?.reject(new Error('exited'));
  await turn();
  world.host = client();
  readings[1]?.resolve('of the second');
  await turn();
  readings[2]?.resolve('of the third');
  await asked;
  expect(seen).toEqual(['of the third']);
});

it('clears without host-core, tells of a failure, and starts anew each time', async () => {
  const { world, client, readings, seen, refresh } = start();
  world.host = null;
  await refresh();
  world.host = client();
  const failing = refresh();
  readings[0]?.reject(new Error('busy'));
  await failing;
  const quitting = refresh();
  // Quitting during a reading ends the run without applying the answer, and without clearing
  // either: "cleared" stays in the list once.
  world.quitting = true;
  readings[1]?.resolve('too late');
  await quitting;
  expect(seen).toEqual(['cleared', 'Error: busy']);
});
