/*
 * Checks how save fills a folder with built files when several builds overlap and when builds
 * follow one another over days. Both tests work in a temporary folder of their own and compare its
 * listing with what was handed to save. The listing includes built.json, which save adds itself.
 */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { save } from '../../scripts/built.mjs';

test('two that build at the same time do not disturb each other', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'tessary-built-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const names = Array.from({ length: 300 }, (_, index) => `piece-${index}.js`);
  // Each file is some 10,000 characters long, its own name repeated, so that writing 300 of them
  // takes long enough for builds to overlap.
  const files = names.map((name) => ({ path: join(folder, name), contents: name.repeat(1000) }));
  const build = () => save('sources', async () => files, folder);
  await build();
  // Fifteen further builds, three at a time, go over a folder that is already full.
  for (let round = 0; round < 5; round += 1) await Promise.all([build(), build(), build()]);
  // The exact comparison also catches temporary files left behind. Both sides are sorted, as the
  // listing has no promised order.
  expect((await readdir(folder)).sort()).toEqual(['built.json', ...names].sort());
});

test('a window that is open finds its pieces for days after the application was built anew', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'tessary-built-'));
  // Only the date is false; timers stay real, so waiting and file access go on as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(async () => {
    vi.useRealTimers();
    await rm(folder, { recursive: true });
  });
  const start = Date.now();
  // Sets the date, builds the named files with the day as their content, and returns what is in
  // the folder apart from built.json.
  async function buildAfter(days: number, ...names: string[]): Promise<string[]> {
    vi.setSystemTime(start + days * 24 * 60 * 60 * 1000);
    const files = names.map((name) => ({ path: join(folder, name), contents: `day ${days}` }));
    await save('sources', async () => files, folder);
    return (await readdir(folder)).filter((name) => name !== 'built.json').sort();
  }

  await buildAfter(-10, 'main.js', 'settings-1.js', 'settings-1.js.map');
  // The old settings piece is no longer part of the build but stays for open windows. Its source
  // map goes at once, and main.js is overwritten.
  expect(await buildAfter(0, 'main.js', 'settings-2.js')).toEqual([
    'main.js',
    'settings-1.js',
    'settings-2.js',
  ]);
  expect(await readFile(join(folder, 'main.js'), 'utf8')).toBe('day 0');
  // The days count from when a piece was dropped, not from when it was made: on day 2
  // settings-1.js is 12 days old and still there, on day 4 it is gone.
  expect(await buildAfter(2, 'main.js', 'settings-2.js')).toContain('settings-1.js');
  expect(await buildAfter(4, 'main.js', 'settings-2.js')).not.toContain('settings-1.js');
});
