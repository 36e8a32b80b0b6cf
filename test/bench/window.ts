// How soon a window shows its page, against the browser's own blank application window.
// With a display (DISPLAY, without other windows on it) both are watched from outside: the clock
// stops when the middle of the screen has the page's colour. Without one it stops when the page has
// painted, and the blank window is one that the debugging protocol opens.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { performance } from 'node:perf_hooks';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { createShell } from '#platform/chromium';
import { pageFolder } from '#test/pages';
import { connectScreen } from '#test/screen';
import { Connection } from '../../src/platform/chromium/browser/connection.ts';
import { findBrowser } from '../../src/platform/chromium/find-browser.mjs';

const ROUNDS = 7;
const COLOR = 0x1e8c5a;
/**
 * The colour has six hexadecimal digits without padding; one below 0x100000 would need it.
 */
const page = `<!doctype html><title>Bench</title><body style="background:#${COLOR.toString(16)}">`;

/**
 * Whether this is set decides, in both kinds of browser, what stops the clock.
 */
const screen = process.env.DISPLAY ? await connectScreen() : undefined;
const folder = mkdtempSync(join(tmpdir(), 'tessary-bench-'));
const files = pageFolder({ 'app/index.html': page });
const switches = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : [];

/**
 * The clock starts before the process does, so the browser's own start is part of the time. All
 * rounds use one profile folder, which is why each waits for the exit before it returns.
 */
async function bareBrowser(): Promise<number> {
  const began = performance.now();
  const args = [`--user-data-dir=${join(folder, 'bare')}`, '--no-first-run', ...switches];
  // Unencoded, the `#` of the colour would begin the fragment of the address and cut the page off
  // there.
  const address = `data:text/html,${encodeURIComponent(page)}`;
  if (!screen) return barePage(began, args, address);
  const child = spawn(findBrowser() ?? '', [...args, `--app=${address}`], { stdio: 'ignore' });
  await screen.shows(COLOR);
  const time = performance.now() - began;
  child.kill();
  await once(child, 'exit');
  // Until the old window is gone from the screen, the next `shows` would find its colour and stop
  // at once.
  await screen.isClear(COLOR);
  return time;
}

async function barePage(began: number, args: string[], url: string): Promise<number> {
  const child = spawn(
    findBrowser() ?? '',
    [...args, '--headless=new', '--remote-debugging-pipe', '--no-startup-window'],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] },
  );
  const [, , , input, output] = child.stdio;
  const connection = new Connection(input as Writable, output as Readable);
  const { browser } = connection;
  const { targetId } = await browser.send('Target.createTarget', { url, newWindow: true });
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
  const session = connection.session(sessionId);
  // The listener stands before the events are switched on, so that the first paint cannot pass
  // unheard.
  const painted = new Promise<void>((resolve) => {
    session.on('Page.lifecycleEvent', ({ name }) => name === 'firstPaint' && resolve());
  });
  session.post('Page.enable');
  session.post('Page.setLifecycleEventsEnabled', { enabled: true });
  await painted;
  const time = performance.now() - began;
  browser.post('Browser.close');
  await once(child, 'exit');
  return time;
}

/**
 * Opens two windows one after the other in the same shell: the first has to wait for whatever is
 * still starting, the second finds it running. The shell is disposed before the next round uses
 * the `shell` folder again.
 */
async function shellWindow(): Promise<{ first: number; next: number }> {
  const shell = createShell({
    applicationPath: files.path(''),
    headless: !screen,
    endProcess: () => {},
  });
  shell.application.setFolder('userData', join(folder, 'shell'));
  const open = async () => {
    const began = performance.now();
    const window = shell.windows.create({
      title: 'Bench',
      size: { width: 1200, height: 800 },
      show: false,
      page: { bridge: { path: files.path('bridge.js') } },
    });
    // Registered before the page is loaded, so the event cannot come too early. The window is
    // created hidden, and without `show` here its colour would not reach the screen.
    const ready = new Promise<void>((resolve) =>
      window.onReadyToShow(() => {
        window.show();
        resolve();
      }),
    );
    const loaded = window.page.loadFile(files.path('app/index.html'));
    await (screen ? screen.shows(COLOR) : ready);
    const time = performance.now() - began;
    // Awaited only after the time is taken, so the end of loading does not count, but the window
    // is not destroyed in the middle of it.
    await loaded;
    window.destroy();
    await screen?.isClear(COLOR);
    return time;
  };
  const first = await open();
  const next = await open();
  await shell.dispose();
  return { first, next };
}

/**
 * Sorts the list in place, which is harmless as the order of the rounds is not used again. Of 7
 * times it takes index 3, the fourth smallest.
 */
const middle = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1] ?? 0;
const bare: number[] = [];
const first: number[] = [];
const next: number[] = [];
// One round more than `ROUNDS`, since round 0 is thrown away: 8 are run and 7 are kept. The two
// kinds take turns, so a machine that slows down meanwhile affects both.
for (let round = 0; round <= ROUNDS; round += 1) {
  const own = await bareBrowser();
  const ours = await shellWindow();
  await sleep(200);
  // The first round writes the profiles.
  if (round === 0) continue;
  bare.push(own);
  first.push(ours.first);
  next.push(ours.next);
}
screen?.close();
files.remove();
rmSync(folder, { recursive: true, force: true });

const baseline = middle(bare);
/**
 * The last column is the ratio to the blank window: 420 ms against 300 prints 1.40, and the
 * baseline itself 1.00.
 */
const show = (name: string, time: number) =>
  console.log(
    `${name.padEnd(36)}${time.toFixed(0).padStart(5)} ms  ${(time / baseline).toFixed(2)}`,
  );
show("the browser's own blank window", baseline);
show('first window, browser started with it', middle(first));
show('next window', middle(next));
