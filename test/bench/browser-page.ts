// A page in the built-in browser against the same page in the bare browser: how soon it paints, as the
// page itself measures it, and how many frames it draws while it scrolls.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { Worker } from 'node:worker_threads';
import { createShell } from '#platform/chromium';
import { BrowserPane } from '../../src/main/browser/pane.ts';
import { Connection } from '../../src/platform/chromium/browser/connection.ts';
import { findBrowser } from '../../src/platform/chromium/find-browser.mjs';

/**
 * The loop runs from 0 up to and including this number and drops round 0, so each browser gives 40
 * paint times. Frame rates come from rounds 8, 16, 24, 32 and 40 alone, five for each.
 */
const ROUNDS = 40;
/** What a page of the built-in browser has before it is on the screen. */
const SIZE = { width: 1280, height: 800 };
/**
 * Each number names one stylesheet and one image, so a single load of the page asks the server for
 * 80 files besides the page itself.
 */
const FILES = Array.from({ length: 40 }, (_, index) => index);
const PAGE = `<!doctype html><title>Bench</title>
${FILES.map((index) => `<link rel="stylesheet" href="/${index}.css">`).join('')}
${FILES.map((index) => `<img src="/${index}.svg" width="9" height="9">`).join('')}
${'<p style="box-shadow:0 0 9px #0003">A boat leaves the harbour at noon.</p>'.repeat(2_000)}`;
/**
 * Polls, because the page may be asked before it has painted. The paint entry carries its own
 * time, counted from the start of the navigation, so the 5 ms between two looks do not blur the
 * result.
 */
const PAINT = `new Promise((tell) => {
  const look = () => {
    const [paint] = performance.getEntriesByType('paint');
    if (paint) tell(paint.startTime);
    else setTimeout(look, 5);
  };
  look();
})`;
/**
 * Divides by the time that really passed, since the last frame comes a little after 1500 ms: 91
 * frames in 1517 ms are 60 a second.
 */
const SCROLL = `new Promise((tell) => {
  const began = performance.now();
  let frames = 0;
  const next = () => {
    frames += 1;
    scrollBy(0, 12);
    const time = performance.now() - began;
    if (time < 1500) requestAnimationFrame(next);
    else tell((frames * 1000) / time);
  };
  requestAnimationFrame(next);
})`;

/** In a thread of its own: the one here has enough to do with the browsers. */
const SERVER = `
const { parentPort, workerData } = require('node:worker_threads');
const types = { css: 'text/css', svg: 'image/svg+xml' };
const server = require('node:http').createServer(({ url }, response) => {
  const type = types[url.split('.').at(-1)];
  response.setHeader('content-type', type ?? 'text/html');
  response.setHeader('cache-control', 'no-store');
  response.end(type ? '' : workerData);
});
server.listen(0, '127.0.0.1', () => parentPort.postMessage(server.address().port));`;
/**
 * With `eval` the string runs as a CommonJS script, which is why it uses `require`. The page
 * travels along as `workerData`.
 */
const server = new Worker(SERVER, { eval: true, workerData: PAGE });
/**
 * Port 0 lets the system choose a free one, so the address is known only after this message.
 */
const [port] = await once(server, 'message');
const address = `http://127.0.0.1:${port}/`;
const folder = mkdtempSync(join(tmpdir(), 'tessary-bench-'));

interface Subject {
  open(url: string): Promise<unknown>;
  ask(script: string): Promise<unknown>;
  end(): Promise<unknown>;
}

/**
 * Steers the browser through two pipes instead of a port. The browser reads commands from
 * descriptor 3 and writes its answers to descriptor 4, so the order of the `stdio` list matters.
 * Chromium does not start as root with its sandbox on, hence the switch that depends on the user.
 */
async function bareBrowser(): Promise<Subject> {
  const child = spawn(
    findBrowser() ?? '',
    [
      `--user-data-dir=${join(folder, 'bare')}`,
      '--no-first-run',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      '--headless=new',
      `--window-size=${SIZE.width},${SIZE.height}`,
      '--remote-debugging-pipe',
      '--no-startup-window',
    ],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] },
  );
  const [, , , input, output] = child.stdio;
  const connection = new Connection(input as Writable, output as Readable);
  const { browser } = connection;
  // No window opens at the start, so the page to be measured gets one here, in the size that
  // `SIZE` gives.
  const options = { url: 'about:blank', newWindow: true, ...SIZE };
  const { targetId } = await browser.send('Target.createTarget', options);
  // Flattened, the messages of the page share the browser's connection and are told apart by their
  // session id, so one pair of pipes is enough.
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
  const page = connection.session(sessionId);
  return {
    // The answer comes before the page has loaded, so the scripts asked next have to wait for what
    // they need by themselves.
    open: (url) => page.send('Page.navigate', { url }),
    async ask(expression) {
      // Both scripts are promises. The browser waits for them and sends back the number itself
      // rather than a handle to an object.
      const call = { expression, awaitPromise: true, returnByValue: true };
      return (await page.send('Runtime.evaluate', call)).result.value;
    },
    async end() {
      browser.post('Browser.close');
      // The profile lies in the folder that is deleted at the end, so the process has to be gone
      // first.
      await once(child, 'exit');
    },
  };
}

async function builtInBrowser(): Promise<Subject> {
  const shell = createShell({ applicationPath: folder, headless: true, endProcess: () => {} });
  // Lies beside the profile of the bare browser in a new folder, so both start without anything
  // stored.
  shell.application.setFolder('userData', join(folder, 'shell'));
  const pane = new BrowserPane({
    windows: shell.windows,
    session: shell.sessions.of('persist:bench'),
    async openExternal() {},
    async openFile() {},
    windowKeys: () => [],
    leavesKeyboard: () => false,
    isFrameUsed: () => false,
    onChange() {},
    onOpenUrl() {},
    onAddressKey() {},
  });
  return {
    open: (url) => pane.navigateAndWait(url),
    ask: async (script) => pane.page?.evaluate(script),
    async end() {
      // The pane was made from the shell's windows and session, so it goes before the shell does.
      pane.dispose();
      await shell.dispose();
    },
  };
}

/**
 * Sorts the list it is given in place. With an even count it takes the upper of the two in the
 * middle: of 40 values the one at index 20. An empty list gives 0.
 */
const middle = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] ?? 0;

const bare = await bareBrowser();
const own = await builtInBrowser();
const paints = new Map<Subject, number[]>([
  [bare, []],
  [own, []],
]);
const frames = new Map<Subject, number[]>([
  [bare, []],
  [own, []],
]);
for (let round = 0; round <= ROUNDS; round += 1) {
  // The two take turns at going first, so that over the rounds neither gains from its place.
  for (const subject of round % 2 ? [bare, own] : [own, bare]) {
    // The query makes each round a new address. The server looks only at what follows the last
    // dot: "/7.css" gives an empty stylesheet, while "/?7" has no known ending and gets the page.
    await subject.open(`${address}?${round}`);
    const paint = Number(await subject.ask(PAINT));
    // Scrolling takes a second and a half each time, so only every eighth round does it.
    const pace = round % 8 ? undefined : Number(await subject.ask(SCROLL));
    // The first round starts the processes.
    if (round === 0) continue;
    paints.get(subject)?.push(paint);
    if (pace !== undefined) frames.get(subject)?.push(pace);
  }
}
await Promise.all([bare.end(), own.end()]);
await server.terminate();
rmSync(folder, { recursive: true, force: true });

function show(what: string, unit: string, values: Map<Subject, number[]>): void {
  // The last column is the built-in browser divided by the bare one: 120 ms against 100 ms prints
  // 1.20. Below 1 is better for the paint, above 1 for the frames.
  const [baseline = 0, ours = 0] = [bare, own].map((subject) => middle(values.get(subject) ?? []));
  const numbers = `${baseline.toFixed(0).padStart(5)} ${ours.toFixed(0).padStart(5)} ${unit}`;
  console.log(`${what.padEnd(24)}${numbers}  ${(ours / baseline).toFixed(2)}`);
}
show('first paint', 'ms', paints);
show('frames while scrolling', '/s', frames);
