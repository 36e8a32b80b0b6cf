/*
 * Checks the logger through the files it leaves in a temporary data folder, along with the helpers
 * that name events and summarize tool results. Since a record is on disk when the call returns,
 * the tests read the files straight away, without waiting. Renaming goes through a mock, so that
 * one test can make it fail.
 */
import * as fs from 'node:fs';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { Logger, type LoggerOptions } from './logger.ts';
import { normalizeEventName } from './records.ts';
import { summarizeToolResult } from './values.ts';

// The exports of a built-in module can't be spied on in place. A copy of the module takes its
// place, whose `renameSync` still calls the real one until a test changes it.
vi.mock('node:fs', async (load) => {
  const real = await load<typeof fs>();
  return { ...real, renameSync: vi.fn(real.renameSync) };
});

let dataDir: string;
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'log-'));
  // Errors are printed even with `mirrorConsole` off, so the console is silenced for each test.
  vi.spyOn(console, 'error').mockReturnValue();
});
afterEach(() => {
  rmSync(dataDir, { recursive: true });
  vi.restoreAllMocks();
});

const createLogger = (options: Partial<LoggerOptions> = {}) =>
  new Logger({ dataDir, mirrorConsole: false, ...options });
/**
 * The name holds channel and category, such as `app/runtime`; `app/runtime.1` is the first file
 * put aside.
 */
const path = (name: string) => join(dataDir, 'logs', `${name}.log`);
const records = (name: string) =>
  readFileSync(path(name), 'utf8')
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line));

it('writes a redacted record with its members in order', () => {
  createLogger().app('session', 'info', 'hostCore ready', {
    sessionId: 's1',
    data: { file: join(dataDir, 'x'), token: 'abc' },
    level: 'loud',
  });
  const [record] = records('app/session');
  // Entries are compared as a list because `toEqual` ignores the order of an object's members. The
  // first one, `ts`, changes with each run and is cut off. The `level` given in the fields
  // replaces `info` but keeps its place, as overwriting a member doesn't move it.
  expect(Object.entries(record).slice(1)).toEqual([
    ['level', 'loud'],
    ['channel', 'app'],
    ['category', 'session'],
    ['event', 'host.core.ready'],
    ['message', 'hostCore ready'],
    ['sessionId', 's1'],
    ['data', { file: join('<data-dir>', 'x'), token: '***REDACTED***' }],
  ]);
});

// A single text keeps 1024 characters, so 3000 lose 1976. Texts in an array keep 256 each, so 900
// lose 644. Where the whole is still too large after that, only its type and its count or field
// names remain.
it.each([
  ['text', 'x'.repeat(3000), `${'x'.repeat(1024)}…[truncated 1976 chars]`],
  [
    'many texts',
    Array(12).fill('x'.repeat(900)),
    Array(12).fill(`${'x'.repeat(256)}…[truncated 644 chars]`),
  ],
  [
    'too many texts',
    Array(40).fill('x'.repeat(900)),
    { truncated: true, type: 'array', itemCount: 40 },
  ],
  [
    'a large record',
    { a: Array(32).fill('x'.repeat(900)) },
    { truncated: true, type: 'object', fields: ['a'] },
  ],
])('bounds data: %s', (_, data, bounded) => {
  createLogger().app('runtime', 'info', 'm', { data });
  expect(records('app/runtime')[0].data).toEqual(bounded);
});

it('files the lines of a child by what they say', () => {
  const logger = createLogger();
  // The pieces are cut in the middle of words and line ends. "ERROR in plug" waits until "in x"
  // completes it, and the `\r` ends the line. The `\n` that opens the next piece then ends only an
  // empty line, which is dropped. "DEBUG no" is below the default level `info` and leaves no
  // record.
  logger.child('host', 'ERROR in plug');
  logger.child('host', 'in x\r');
  logger.child('host', '\nERROR plugin y\rDEBUG no\n\nrunning 2 tools\nlast tur');
  logger.child('host', 'n');
  // "last turn" has no line end, so only the flush files it. The second flush finds nothing left
  // to file.
  logger.flushChild('host');
  logger.flushChild('host');
  const filed = (name: string) => records(name).map(({ level, data }) => [level, data.output]);
  expect(filed('host/plugin')).toEqual([
    ['error', 'ERROR in plugin x'],
    ['error', 'ERROR plugin y'],
  ]);
  expect(filed('host/tool')).toEqual([['info', 'running 2 tools']]);
  expect(filed('host/session')).toEqual([['info', 'last turn']]);
});

it('prints errors always, other records only when asked', () => {
  const logger = createLogger();
  logger.app('runtime', 'warn', 'quiet');
  logger.app('runtime', 'error', 'loud');
  // Only the error is printed, since `createLogger` turns the mirror off; the warning stays in its
  // file.
  expect(vi.mocked(console.error).mock.calls).toEqual([
    [expect.stringMatching(/^\[app\/runtime\] \{.*"loud"/)],
  ]);
});

const FULL = 'x'.repeat(5 * 1024 * 1024);
/**
 * Shows each file in short: one that starts with the filler as the number of characters beyond
 * `FULL`, others by their first three characters. A fresh record begins with `{"t`, from its `ts`
 * member.
 */
const lastRecords = () =>
  Object.fromEntries(
    readdirSync(join(dataDir, 'logs/app')).map((name) => {
      const text = readFileSync(join(dataDir, 'logs/app', name), 'utf8');
      return [name, text.startsWith('x') ? `${text.length - FULL.length} more` : text.slice(0, 3)];
    }),
  );

it('puts a full file aside and keeps two older ones', () => {
  createLogger().app('runtime', 'info', 'm');
  writeFileSync(path('app/runtime'), FULL);
  writeFileSync(path('app/runtime.1'), 'one');
  writeFileSync(path('app/runtime.2'), 'two');
  // A new logger finds the full file on disk. The file moves to `.1`, "one" moves from `.1` to
  // `.2`, and "two" is given up.
  createLogger().app('runtime', 'info', 'm');
  expect(lastRecords()).toEqual({
    'runtime.log': '{"t',
    'runtime.1.log': '0 more',
    'runtime.2.log': 'one',
  });
});

it('gives up no older file while the full one is held', () => {
  const logger = createLogger();
  logger.app('runtime', 'info', 'm');
  writeFileSync(path('app/runtime'), FULL);
  writeFileSync(path('app/runtime.1'), 'one');
  writeFileSync(path('app/runtime.2'), 'two');
  // Each rename now fails, as it can while another process holds the file.
  const held = vi.mocked(fs.renameSync).mockImplementation(() => {
    throw new Error('EBUSY');
  });
  const late = createLogger();
  late.app('runtime', 'info', 'm');
  late.app('runtime', 'info', 'm');
  // Two writes have met the full file, and neither cost an older one. Had the oldest been given up
  // before the rename was known to work, "two" would be gone.
  expect(lastRecords()).toMatchObject({ 'runtime.1.log': 'one', 'runtime.2.log': 'two' });
  held.mockRestore();
  // With renaming possible again, the next record completes the move that failed before, and "two"
  // is given up only now.
  late.app('runtime', 'info', 'm');
  expect(Object.keys(lastRecords())).toHaveLength(3);
  expect(lastRecords()).toMatchObject({ 'runtime.log': '{"t', 'runtime.2.log': 'one' });
});

it.each([
  ['  child process stderr ', 'child.process.stderr'],
  ['host-core handshake ok', 'host.core.handshake.ok'],
  ['…', 'event.unknown'],
])('the event of %j is %s', (text, name) => {
  expect(normalizeEventName(text)).toBe(name);
});

it('tells the shape of a tool result, never its text', () => {
  // The "é" is one character but two bytes in UTF-8, which tells both counts apart. `code` holds
  // an object here, so it appears among the field names but its value is left out.
  expect(
    summarizeToolResult({
      isError: false,
      stdout: 'é',
      content: [1, 2],
      details: { path: '/x' },
      code: { no: 'scalar' },
    }),
  ).toEqual({
    type: 'object',
    fields: ['isError', 'stdout', 'content', 'details', 'code'],
    fieldCount: 5,
    isError: false,
    stdoutChars: 1,
    stdoutBytes: 2,
    contentBlocks: 2,
    detailFields: ['path'],
  });
  expect(summarizeToolResult('é')).toEqual({ type: 'text', chars: 1, bytes: 2 });
  expect(summarizeToolResult(null)).toEqual({ type: 'empty' });
});
