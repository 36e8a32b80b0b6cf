// What one session's change of state costs in a sidebar of 5,000 sessions beside one of 20, and how
// soon the results of a search over 100,000 messages stand behind host-core's own answer.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { build } from 'esbuild';
import { launch } from 'puppeteer-core';
import { startHostCore } from '#test/host-core';
import { fillLargeStore } from '#test/large-store';
import { findBrowser } from '../../src/platform/chromium/find-browser.mjs';

const WORDS = ['w1', 'w25', 'w300', 'w4000', 'w7', 'w12', 'w150'];

const sorted = (times: number[]) => times.toSorted((left, right) => left - right);
/**
 * For an even count this takes the upper of the two middle values: of 6 times, index 3, the fourth
 * smallest. An empty list gives NaN, which shows in the output, where a zero would pass for a
 * result.
 */
const middle = (times: number[]) => sorted(times)[times.length >> 1] ?? Number.NaN;
const worst = (times: number[]) => Math.max(...times);
const ms = (time: number) => `${time.toFixed(2)} ms`;

/**
 * Nothing is written to disk, yet `outdir` is needed: the styles come out as a second file beside
 * the script, and both get names that `textOf` can tell apart by their endings.
 */
const { outputFiles } = await build({
  entryPoints: ['test/bench/page-sidebar.ts'],
  outdir: 'bench',
  bundle: true,
  write: false,
  format: 'iife',
  jsx: 'automatic',
  loader: { '.svg': 'text', '.woff2': 'dataurl' },
  define: { 'process.env.NODE_ENV': '"production"' },
});
const textOf = (end: string) => outputFiles.find(({ path }) => path.endsWith(end))?.text ?? '';

/**
 * Chromium refuses to start as root with its sandbox on. `getuid` does not exist on Windows, hence
 * the optional call.
 */
const browser = await launch({
  executablePath: findBrowser(),
  pipe: true,
  args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
});
const dataDir = mkdtempSync(join(tmpdir(), 'bench-sidebar-'));
try {
  const page = await browser.newPage();
  page.on('pageerror', (error) => console.error(error));
  await page.setViewport({ width: 1440, height: 900 });
  await page.goto('data:text/html,<!doctype html><html data-theme="light"><body></body></html>');
  // The styles go in before the script, so whatever the bundle renders is laid out with them. The
  // script has to run before `changeStatus` and `search` can be called by name.
  await page.addStyleTag({ content: textOf('.css') });
  await page.evaluate(textOf('.js'));

  const measure = (sessions: number, projects: number) =>
    page.evaluate(`changeStatus(${sessions}, ${projects})`) as Promise<number[]>;
  // In turns, so that a busy machine does not decide.
  const few: number[] = [];
  const many: number[] = [];
  for (let turn = 0; turn < 3; turn += 1) {
    few.push(...(await measure(20, 2)));
    many.push(...(await measure(5000, 200)));
  }
  console.log(`a turn begins, 20 sessions: ${ms(middle(few))}`);
  const times = (middle(many) / middle(few)).toFixed(2);
  console.log(`a turn begins, 5,000 sessions: ${ms(middle(many))}, ${times} times as much`);

  await fillLargeStore(dataDir);
  const host = await startHostCore(dataDir);
  const hostTimes: number[] = [];
  // The clock runs in this process, around the host's call alone, so the way between page and Node
  // is not in `hostTimes`. The function must be exposed before `search` runs, which gets it as the
  // bare name `askHost`.
  await page.exposeFunction('askHost', async (query: string) => {
    const began = performance.now();
    const answer = await host.call('search.sessions', { query, limit: 30 });
    hostTimes.push(performance.now() - began);
    return answer;
  });
  const found = (await page.evaluate(`search(${JSON.stringify(WORDS)}, askHost)`)) as {
    typing: number[];
    standing: number[];
  };
  console.log(`host-core finds in 100,000 messages: ${ms(middle(hostTimes))}`);
  console.log(
    `results stand after that: ${ms(middle(found.standing))}, worst ${ms(worst(found.standing))}`,
  );
  console.log(`a letter is typed: ${ms(middle(found.typing))}, worst ${ms(worst(found.typing))}`);
  // The host ends before `finally` deletes the directory that holds its store.
  await host.end();
} finally {
  await browser.close();
  rmSync(dataDir, { recursive: true });
}
