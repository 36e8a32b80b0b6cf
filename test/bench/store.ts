// What the page's store costs while an agent talks and 200 tools report, and when the user switches
// between sessions of 1,000 messages; in a real browser.
import process from 'node:process';
import { build } from 'esbuild';
import { launch } from 'puppeteer-core';
import { findBrowser } from '../../src/platform/chromium/find-browser.mjs';

/**
 * About 16.67 ms, one frame at 60 a second; a time of 8.33 ms is printed as 0.50 frames.
 */
const FRAME_MS = 1000 / 60;

const { outputFiles } = await build({
  entryPoints: ['test/bench/page-store.ts'],
  bundle: true,
  write: false,
  format: 'iife',
  define: { 'process.env.NODE_ENV': '"production"' },
});
const browser = await launch({
  executablePath: findBrowser(),
  pipe: true,
  args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
});
try {
  const page = await browser.newPage();
  page.on('pageerror', (error) => console.error(error));
  // Running the bundle has to come first, since the next line calls `measure` as a global of the
  // page.
  await page.evaluate(outputFiles[0]?.text ?? '');
  const measured = (await page.evaluate('measure()')) as Record<string, number[]>;
  let baseline: number | undefined;
  for (const [name, times] of Object.entries(measured)) {
    const sorted = times.toSorted((left, right) => left - right);
    const middle = sorted[sorted.length >> 1] ?? 0;
    const worst = sorted.at(-1) ?? 0;
    // Set once, by the first entry, so the order in which the page fills its result decides what
    // the others are compared with. After a first median of 0.50 ms, one of 2.00 ms prints as
    // 4.0000.
    baseline ??= middle;
    const part = (time: number) => `${time.toFixed(2)} ms (${(time / FRAME_MS).toFixed(2)} frames)`;
    console.log(
      `${name.padEnd(28)}${part(middle)}, worst ${part(worst)}, ${(middle / baseline).toFixed(4)} of the first`,
    );
  }
} finally {
  await browser.close();
}
