/*
 * Writes made-up dumps into a fresh data folder, runs the report on them and compares what it
 * logs. Calls of `report` within one test stand for successive starts: they share the marker file
 * in that folder, so a dump logged by one is left out by the next.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { reportPreviousCrashDumps } from './index.ts';

let dataDir: string;
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'tessary-dumps-'));
});
afterEach(() => rmSync(dataDir, { recursive: true, force: true }));

const KB = 1024;
const HOUR = 3600;

/** A text as dumps write it. */
function text(value: string): Buffer {
  const length = Buffer.alloc(4);
  length.writeUInt32LE(value.length);
  return Buffer.concat([length, Buffer.from(value), Buffer.alloc(1)]);
}

const annotation = (value: string, padding = 0) =>
  Buffer.concat([Buffer.alloc(100, 7), text('ptype'), Buffer.alloc(padding), text(value)]);

/** Writes a dump, by default of a page's process; `hour` is its age. */
function crash(name: string, { hour = 1, content = annotation('renderer') } = {}): void {
  const path = join(dataDir, 'crash-dumps', name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  // Counted in seconds from 1970, so a larger `hour` is a newer dump: 3 becomes 10,800,000 ms in
  // the marker.
  utimesSync(path, hour * HOUR, hour * HOUR);
}

/** Starts the application's report, and answers what it logs. */
async function report() {
  const app = vi.fn();
  const crashDumpsDirectory = join(dataDir, 'crash-dumps');
  await reportPreviousCrashDumps({ dataDir, crashDumpsDirectory, logger: { app } });
  return app.mock.calls.map(([, level, , { data }]) => ({ level, data }));
}

it('reports every crash once', async () => {
  expect(await report()).toEqual([]);
  crash('a.dmp', { hour: 2 });
  crash('b.dmp', { hour: 1 });
  expect(await report()).toMatchObject([
    { level: 'warn', data: { count: 2, total: 2, byProcessType: { renderer: 2 } } },
  ]);
  expect(await report()).toEqual([]);

  crash('same time.dmp', { hour: 2 });
  crash('c.dmp', { hour: 3, content: annotation('browser') });
  // The marker stands at hour 2 by now. A dump of that very time is not newer, so it adds to the
  // total but not to the count; `browser` counts as main, hence the error level.
  expect(await report()).toMatchObject([
    { level: 'error', data: { count: 1, total: 4, byProcessType: { main: 1 } } },
  ]);
  const marker = readFileSync(join(dataDir, 'crash-dumps.json'), 'utf8');
  expect(JSON.parse(marker)).toEqual({ newestMtimeMs: 3 * HOUR * 1000 });
});

it('looks three folders deep, at dumps only', async () => {
  crash('1/2/3/A.DMP');
  crash('1/2/3/4/too deep.dmp');
  crash('notes.txt');
  expect(await report()).toMatchObject([{ data: { total: 1 } }]);
});

// Without a finite number every dump is new. Digits in quotes are converted: 3600000 equals the
// time of a dump at hour 1, so nothing is logged.
it.each([
  ['null', 1],
  ['{"newestMtimeMs":"soon"}', 1],
  [`{"newestMtimeMs":"${HOUR * 1000}"}`, 0],
])('takes the marker %s for what it is worth', async (marker, reports) => {
  writeFileSync(join(dataDir, 'crash-dumps.json'), marker);
  crash('a.dmp');
  expect(await report()).toHaveLength(reports);
});

/**
 * Above 1024 KB only the first and last 512 KB are read. Here the last part begins at 988 KB, so a
 * name at 1400 is found and one at 700 is missed.
 */
const large = (position: number) => {
  const content = Buffer.alloc(1500 * KB);
  annotation('gpu-process').copy(content, position);
  return content;
};

// A value starts at most 4 bytes after its name and has at most 32 characters. After the false
// start, the filler of sevens reads as a huge length, so the search goes on to the next name.
it.each([
  ['after padding', annotation('zygote', 2), 'utility'],
  ['without a zero at its end', annotation('renderer', 2).subarray(0, -1), 'renderer'],
  ['after too much padding', annotation('zygote', 5), 'unknown'],
  ['in capitals', annotation('Renderer'), 'unknown'],
  ['too long', annotation('r'.repeat(33)), 'unknown'],
  ['of a kind that nobody knows', annotation('constructor'), 'unknown'],
  ['behind a false start', Buffer.concat([text('ptype'), annotation('gpu')]), 'gpu'],
  ['cut off', annotation('renderer').subarray(0, -3), 'unknown'],
  ['at the end of a large dump', large(1400 * KB), 'gpu'],
  ['in the middle of a large dump', large(700 * KB), 'unknown'],
])('reads the kind of process %s', async (_where, content, type) => {
  crash('a.dmp', { content });
  expect(await report()).toMatchObject([{ data: { byProcessType: { [type]: 1 } } }]);
});
