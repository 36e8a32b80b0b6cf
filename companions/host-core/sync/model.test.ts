/*
 * Plays histories of synchronisation through a model, one for each seed from `first` to `last` in
 * both modes, then a fixed one in which a pack is damaged.
 */
import process from 'node:process';
import { expect, it } from 'vitest';
import { play, playOrShorten } from '#test/sync-model';

/** More of them are played with, for example, `SYNC_HISTORIES=1000-3000`. */
const [first = 1, last = 30] = (process.env.SYNC_HISTORIES ?? '').match(/\d+/g)?.map(Number) ?? [];

// With `SYNC_HISTORIES` set, each mode gets an hour for its seeds, otherwise the usual timeout of
// vitest.
it.each(['strict', 'appendOnly'] as const)(
  'loses nothing and ends equal, whatever happens to the devices and the server: %s',
  async (mode) => {
    // No `expect` may run here: a history fails the test by rejecting.
    expect.assertions(0);
    for (let seed = first; seed <= last; seed += 1) await playOrShorten(seed, mode);
  },
  process.env.SYNC_HISTORIES ? 3_600_000 : undefined,
);

it('brings what lay in a damaged pack to the others all the same', async () => {
  expect.assertions(0);
  const steps = [
    { what: 'edit', numbers: [0, 0, 0] },
    { what: 'synchronise', numbers: [0] },
    { what: 'damage', numbers: [] },
  ] as const;
  await play(steps, 'strict');
});
