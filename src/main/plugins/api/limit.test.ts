/*
 * Checks the limiter with work that the test ends by hand, and with runs whose `isBehind` and end
 * it controls. The first test follows the order of starts, the second the waiting for a plugin
 * that does not read.
 */
import { setImmediate as settled } from 'node:timers/promises';
import { expect, it, vi } from 'vitest';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';
import { createRunLimit } from './limit.ts';

function startRun() {
  const end = new AbortController();
  const run = { isBehind: false, ended: end.signal };
  return {
    run: run as { isBehind: boolean } & LoadedPlugin,
    end: () => end.abort(new Error('ended')),
  };
}

it('does so much at once for each plugin, and the rest in its order', async () => {
  const limit = createRunLimit(2);
  const [one, two] = [startRun().run, startRun().run];
  const started: string[] = [];
  const ends: (() => void)[] = [];
  const work = (name: string) => () =>
    new Promise<void>((resolve, reject) => {
      started.push(name);
      // "a" fails, which shows that failed work gives its place back too.
      ends.push(name === 'a' ? () => reject(new Error('a failed')) : resolve);
    });
  const first = limit(one, work('a'));
  for (const name of ['b', 'c', 'd']) void limit(one, work(name));
  void limit(two, work('other'));
  await settled();
  // With two places, "a" and "b" start while "c" and "d" wait; "other" belongs to another run,
  // which has its own count.
  expect(started).toEqual(['a', 'b', 'other']);
  ends[0]?.();
  await expect(first).rejects.toThrow('a failed');
  await settled();
  expect(started).toEqual(['a', 'b', 'other', 'c']);
});

it('reads nothing more for a plugin that takes no answers', async () => {
  const limit = createRunLimit(2);
  const { run, end } = startRun();
  run.isBehind = true;
  const work = vi.fn(async () => 'read');
  const calls = Array.from({ length: 5 }, () => limit(run, work));
  await new Promise((resolve) => setTimeout(resolve, 30));
  expect(work).not.toHaveBeenCalled();
  run.isBehind = false;
  expect(await Promise.all(calls)).toHaveLength(5);

  run.isBehind = true;
  const late = limit(run, work);
  // The late call already holds a place and sleeps, so the end of the run rejects it before its
  // work starts.
  end();
  await expect(late).rejects.toThrow();
  expect(work).toHaveBeenCalledTimes(5);
});
