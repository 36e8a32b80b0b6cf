// What the conversation costs in a real browser: opening a long session, scrolling through code, and
// several conversations at once. Each figure stands against another of the same run. See replies.ts
// for a long reply that streams in.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TranscriptMessage } from '#shared/chat';
import type { ThreadPage } from '#test/page-thread';
import { openThread } from '#test/thread';

/** In the page. */
declare const thread: ThreadPage;

type Messages = Partial<TranscriptMessage>[];

const ROUNDS = 5;

const SECTION = `## How the times are read

The timetable holds **local times**, and \`parseDeparture\` adds the zone of the harbour.

\`\`\`ts
export function parseDeparture(text: string, harbour: Harbour): Instant {
  const day = harbour.today();
  return day.at(parseTime(text)).toInstant(harbour.zone); // not that of the server
}
\`\`\`

| Harbour | Zone | Shown | Right |
| --- | --- | --- | --- |
| Hvide Sande | Europe/Copenhagen | 07:40 | 06:40 |
| Tórshavn | Atlantic/Faroe | 06:15 | 05:15 |

- Saved departures keep their time in the harbour.
- Reminders that were already sent *stay as they are*:
  1. those of today,
  2. those of tomorrow.

`;

/**
 * A question and its answer are two messages, so a count of 100 gives 50 pairs. The count should
 * be even, as half a pair is dropped.
 */
const exchanges = (count: number): Messages =>
  Array.from({ length: count / 2 }, (_, index) => [
    { role: 'user', content: `Question ${index}` } as const,
    { content: `Answer ${index}\n\n${SECTION}` },
  ]).flat();

const browser = await openThread({ isMeasured: true });
const { page } = browser;
const devtools = await page.createCDPSession();

/**
 * The thread has settled when a row is there and neither a veil nor a spacer is left. After a
 * minute without that, the wait fails.
 */
const settled = () =>
  page.waitForFunction(
    () =>
      document.querySelector('.message-row') &&
      !document.querySelector('.settle-veil, .thread-spacer'),
    { timeout: 60_000 },
  );

/**
 * The value below which this share of the sorted ones lies. Of five values, 0.5 takes the third,
 * and 1 would point past the end and is held at the last, the largest. Without values the result
 * is NaN.
 */
const at = (values: number[], share: number) =>
  values.toSorted((a, b) => a - b)[
    Math.min(values.length - 1, Math.floor(values.length * share))
  ] ?? Number.NaN;

const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);

/** Milliseconds until the newest messages of a session can be read. */
async function open(count: number): Promise<number> {
  // Each opening starts from a fresh page, and the reload is not timed. The clock runs inside the
  // page, after the messages have arrived there, so handing them over does not count either.
  await browser.reload();
  return page.evaluate(async (messages) => {
    const began = performance.now();
    await thread.show('s', messages);
    // A veil may still be there, as long as it no longer covers the messages. This ends earlier
    // than the wait for a settled thread.
    while (
      !document.querySelector('.message-row') ||
      document.querySelector('.settle-veil.covering')
    ) {
      await new Promise((drawn) => requestAnimationFrame(drawn));
    }
    return performance.now() - began;
  }, exchanges(count));
}

const short: number[] = [];
const long: number[] = [];
// Short and long take turns, so a slow stretch of the machine falls on both and not on one side of
// the ratio.
for (let round = 0; round < ROUNDS; round += 1) {
  short.push(await open(100));
  long.push(await open(10_000));
}
console.log('Opening a session:');
console.log(
  `  of 100 messages ${at(short, 0.5).toFixed(0)} ms, of 10,000 ${at(long, 0.5).toFixed(0)} ms: ` +
    `${(at(long, 0.5) / at(short, 0.5)).toFixed(2)} times as late`,
);

await browser.reload();
await page.evaluate((messages) => thread.show('s', messages), exchanges(500));
await settled();
/** Up to the first message, so that all of them are drawn. */
await page.evaluate(async () => {
  const list = document.querySelector('.thread-scroll');
  const rows = () => document.querySelectorAll('.message-row').length;
  for (let tries = 0; rows() < 500 && tries < 300; tries += 1) {
    list?.dispatchEvent(new WheelEvent('wheel', { bubbles: true }));
    list?.scrollTo({ top: 0 });
    await new Promise((later) => setTimeout(later, 30));
  }
});
/** The time between frames, while the list moves by so many pixels in each. */
const frameTimes = (step: number) =>
  page.evaluate(async (pixels) => {
    const list = document.querySelector('.thread-scroll');
    const times: number[] = [];
    let last = performance.now();
    for (let frame = 0; frame < 300; frame += 1) {
      list?.scrollBy({ top: pixels });
      const now = await new Promise<number>((drawn) => requestAnimationFrame(drawn));
      times.push(now - last);
      last = now;
    }
    // The first time began somewhere between two frames and is not a whole interval, so 299 of the
    // 300 are kept.
    return times.slice(1);
  }, step);
/**
 * Rest comes first, as it leaves the list where it is and gives the rate that the scrolling is
 * held against.
 */
const resting = await frameTimes(0);
const scrolling = await frameTimes(150);
/**
 * Frames divided by the time they took together: 299 frames in 4,983 ms are 60.0 a second.
 */
const rate = (times: number[]) => ((1000 * times.length) / sum(times)).toFixed(1);
console.log('Scrolling through 500 messages with code:');
console.log(
  `  ${rate(scrolling)} frames a second (${rate(resting)} at rest), longest ${at(scrolling, 1).toFixed(0)} ms`,
);

/** Bytes that the page's own process holds for itself. */
async function memory(): Promise<number> {
  await devtools.send('HeapProfiler.collectGarbage');
  await new Promise((later) => setTimeout(later, 500));
  await devtools.send('HeapProfiler.collectGarbage');
  // Information about processes is given by the browser as a whole and not by a page, so this
  // needs a session of its own.
  const process = await page.browser().target().createCDPSession();
  const { processInfo } = await process.send('SystemInfo.getProcessInfo');
  // There can be several processes that render pages, and the largest is taken for the one with
  // the conversation. The figures come from /proc, so this needs Linux and a browser on the same
  // machine. They are in kilobytes: 1,000 become 1,024,000 bytes.
  const largest = processInfo
    .filter(({ type }) => type === 'renderer')
    .map(({ id }) => {
      const rollup = readFileSync(join('/proc', String(id), 'smaps_rollup'), 'utf8');
      return Number(/Private_Dirty:\s+(\d+)/.exec(rollup)?.[1] ?? 0) * 1024;
    });
  return Math.max(...largest);
}

// The reload lets go of the session that was scrolled, so that it does not count in the first
// figure.
await browser.reload();
await page.evaluate((messages) => thread.show('one', messages), exchanges(1000));
await settled();
const one = await memory();
// These are shown in the same page without a reload, so what is kept of the earlier ones is still
// in memory. Each has to settle before the next is shown.
for (const id of ['two', 'three']) {
  await page.evaluate((name, messages) => thread.show(name, messages), id, exchanges(1000));
  await settled();
}
const three = await memory();
const megabytes = (bytes: number) => `${(bytes / 1024 / 1024).toFixed(0)} MB`;
console.log('Conversations of 1,000 messages:');
// Both figures include what the page needs without any conversation, so the ratio says less than
// three even if each conversation costs the same.
console.log(
  `  one ${megabytes(one)}, three ${megabytes(three)}: ${(three / one).toFixed(2)} times as much`,
);

await browser.close();
