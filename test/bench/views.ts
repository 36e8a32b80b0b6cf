// What a page costs that is laid into a window: how soon it is seen, what flashes before, and what it
// does to the window while it is busy. Needs a display (DISPLAY) without other windows on it.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { performance } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from '#platform';
import { createShell } from '#platform/chromium';
import { pageFolder } from '#test/pages';
import { connectScreen } from '#test/screen';

const ROUNDS = 15;
/**
 * The two must differ, and differ from whatever else may show: `watch` knows the window from the
 * view by colour alone.
 */
const [WINDOW, VIEW] = [0x1e8c5a, 0x8c1e5a];
/**
 * Padding keeps leading zeros, without which 0x00ff00 would become `#ff00`, another colour in CSS.
 */
const hex = (color: number) => `#${color.toString(16).padStart(6, '0')}`;
const pageOf = (color: number) => `<!doctype html><title>Bench</title>
  <style>body { margin: 0; background: ${hex(color)} }</style>`;

if (!process.env.DISPLAY) {
  console.error('This benchmark needs a display, which DISPLAY names.');
  process.exit(1);
}
const screen = await connectScreen();
const folder = mkdtempSync(join(tmpdir(), 'tessary-bench-'));
const files = pageFolder({ 'app/index.html': pageOf(WINDOW), 'view/index.html': pageOf(VIEW) });
const shell = createShell({ applicationPath: files.path('app'), endProcess: () => {} });
shell.application.setFolder('userData', join(folder, 'data'));
await shell.application.whenReady();

const window = shell.windows.create({
  title: 'Bench',
  size: { width: 900, height: 600 },
  page: { bridge: { path: files.path('bridge.js') } },
});
await window.page.loadFile(files.path('app/index.html'));
// The window has to be on the screen before the first `watch`, or its colour would be counted as a
// flash.
await screen.shows(WINDOW);

/** How long until the middle of the screen has the colour, and what else it had before. */
async function watch(wanted: number, act: () => void) {
  const began = performance.now();
  // Read before `act`, so that the old colour is not taken for a flash. Going from #1e8c5a over
  // #ffffff to #8c1e5a reports only #ffffff. The reading itself lies within the measured time.
  const before = await screen.color();
  act();
  const flashes = new Set<string>();
  // There is no time limit: the loop ends only when the colour is there. What shows for less than
  // the gap between two readings can go unnoticed.
  for (let seen = await screen.color(); seen !== wanted; seen = await screen.color()) {
    if (seen !== before) flashes.add(hex(seen));
    await sleep(1);
  }
  return { time: performance.now() - began, flashes: [...flashes] };
}

const view = shell.windows.createView({
  backgroundColor: hex(VIEW),
  site: {
    name: 'bench',
    folder: files.path('view'),
    hosts: [],
    schemes: [],
    mayListen: false,
  },
});
// Covers the middle of the 900 by 600 window, at 450, 300, and leaves a border of the window's own
// page.
view.setBounds({ x: 50, y: 50, width: 800, height: 500 });
window.views.add(view);
const first = await watch(VIEW, () => {
  view.page.loadFile(files.path('view/index.html')).catch(() => {});
});
console.log(`first view: ${Math.round(first.time)} ms, flashes: ${first.flashes.join() || 'none'}`);

const back: number[] = [];
const flashes = new Set<string>();
for (let round = 0; round < ROUNDS; round += 1) {
  // Waits until the window's page is seen again, so each round starts from the same picture and
  // the next `watch` really sees a change.
  await watch(WINDOW, () => window.views.remove(view));
  await sleep(100);
  const shown = await watch(VIEW, () => window.views.add(view));
  back.push(shown.time);
  for (const flash of shown.flashes) flashes.add(flash);
}
back.sort((one, other) => one - other);
/**
 * Relies on the sort above: with 15 rounds index 7 is the median, and the last entry the longest.
 */
const [median = 0, worst = 0] = [back[ROUNDS >> 1], back.at(-1)];
console.log(
  `shown again: ${median.toFixed(1)} ms, at worst ${worst.toFixed(1)} of 50, flashes: ${[...flashes].join() || 'none'}`,
);

/**
 * Counts the animation frames of two seconds, about 120 on a display with 60 a second.
 */
const countFrames = (page: Page) =>
  page.evaluate(`new Promise((done) => {
    let frames = 0;
    const end = performance.now() + 2000;
    const next = (now) => (now < end ? (frames++, requestAnimationFrame(next)) : done(frames));
    requestAnimationFrame(next);
  })`) as Promise<number>;
const calm = await countFrames(window.page);
// This script never returns, so its promise must not be awaited; the `catch` takes the rejection
// when the page goes away. With 120 frames before and 114 beside the loop, the line below prints
// 0.95.
view.page.evaluate('for (;;);').catch(() => {});
const busy = await countFrames(window.page);
console.log(
  `frames of the window while the view loops: ${(busy / calm).toFixed(2)} of those before`,
);

await shell.dispose();
screen.close();
files.remove();
rmSync(folder, { recursive: true, force: true });
process.exit();
