// What a reply of code, tables and lists costs the page while it streams in at 200 pieces a second,
// on the whole way through store, conversation and Markdown; in a real browser.
import type { Page } from 'puppeteer-core';
import { openGallery } from '#test/gallery';

const SECONDS = 10;

interface TraceEvent {
  name: string;
  ph: string;
  tid: number;
  /** Microseconds, by the clock and of the thread's own work. */
  ts: number;
  dur?: number;
  tdur?: number;
}

const SCRIPTS = new Set([
  'EvaluateScript',
  'EventDispatch',
  'FireAnimationFrame',
  'FunctionCall',
  'RunMicrotasks',
  'TimerFire',
]);
const LAYOUT = new Set(['Layout', 'UpdateLayoutTree']);

/** What the page's own thread does, in its order. */
function workOfPage(events: readonly TraceEvent[]): TraceEvent[] {
  const frame = events.find(({ name }) => name === 'FireAnimationFrame');
  return events
    .filter(({ ph, tid }) => ph === 'X' && tid === frame?.tid)
    .sort((left, right) => left.ts - right.ts);
}

/** The milliseconds of script in each frame, without the layout that the browser owes anyway. */
function scriptOfFrames(own: readonly TraceEvent[]): number[] {
  const frames: number[] = [];
  let [scriptEnd, layoutEnd] = [0, 0];
  for (const { name, ts, dur = 0, tdur = dur } of own) {
    if (name === 'FireAnimationFrame') frames.push(0);
    const spend = (time: number) => {
      frames[frames.length - 1] = (frames.at(-1) ?? 0) + time / 1000;
    };
    if (SCRIPTS.has(name) && ts >= scriptEnd) {
      scriptEnd = ts + dur;
      if (frames.length > 0) spend(tdur);
    } else if (LAYOUT.has(name) && ts < scriptEnd && ts >= layoutEnd) {
      layoutEnd = ts + dur;
      if (frames.length > 0) spend(-tdur);
    }
  }
  return frames;
}

/** The milliseconds of a frame in which the page does anything at all, layout and paint included. */
function workPerFrame(own: readonly TraceEvent[]): number {
  let [end, total] = [0, 0];
  for (const { ts, dur = 0, tdur = dur } of own) {
    if (ts < end) continue;
    end = ts + dur;
    total += tdur / 1000;
  }
  return total / own.filter(({ name }) => name === 'FireAnimationFrame').length;
}

async function traceOf(page: Page, script: string): Promise<TraceEvent[]> {
  await page.tracing.start({ categories: ['devtools.timeline'] });
  await page.evaluate(script);
  const written = new TextDecoder().decode(await page.tracing.stop());
  return workOfPage(JSON.parse(written).traceEvents);
}

async function trace(page: Page, characters: number, isOfLines = false): Promise<TraceEvent[]> {
  // Once for the browser to learn its way, and for the grammar of the code.
  await page.evaluate('stream(20000, 1)');
  return await traceOf(page, `stream(${characters}, ${SECONDS}, ${isOfLines})`);
}

async function measure(page: Page, characters: number): Promise<number> {
  const frames = scriptOfFrames(await trace(page, characters));
  const sorted = frames.toSorted((left, right) => left - right);
  const at = (share: number) => (sorted[Math.floor(sorted.length * share)] ?? 0).toFixed(1);
  const total = frames.reduce((sum, time) => sum + time, 0);
  console.log(
    `${characters / 1000} KB in ${frames.length} frames: median ${at(0.5)} ms of script, ` +
      `99 % within ${at(0.99)} ms, longest ${sorted.at(-1)?.toFixed(1)} ms, ${total.toFixed(0)} ms in all`,
  );
  return total;
}

const { page, address, close } = await openGallery({
  source: 'test/bench/page-replies.ts',
  fast: true,
  viewport: { width: 1440, height: 900 },
});
page.on('pageerror', (error) => console.error(error));
try {
  const totals: number[] = [];
  for (const characters of [200_000, 400_000]) {
    await page.goto(address);
    await page.waitForSelector('.thread');
    totals.push(await measure(page, characters));
  }
  const [once = 0, twice = 0] = totals;
  console.log(`twice the text costs ${(twice / once).toFixed(2)} times the work`);
  await page.goto(address);
  await page.waitForSelector('.thread');
  const perFrame = workPerFrame(await trace(page, 200_000, true));
  console.log(`10000 paragraphs: ${perFrame.toFixed(1)} ms of all work in a frame`);
  await page.goto(address);
  await page.waitForSelector('.thread');
  await page.evaluate('call(20)');
  const own = await traceOf(page, 'call(500)');
  const last = own.slice(Math.floor(own.length * 0.9));
  console.log(`500 calls: ${workPerFrame(last).toFixed(1)} ms of all work in the last frames`);
} finally {
  await close();
}
