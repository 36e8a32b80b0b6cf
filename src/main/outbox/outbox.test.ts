/*
 * Tests the outbox against a real file in a temporary directory and a fake host-core that can be
 * away, refuse a message or lose its answer. `enqueue` hands a message over, `flush` is awaited to
 * see what got through, and `store.texts` shows what arrived and in which order. A restart is
 * played by `dispose` and `open` on the same directory. Only the timeouts are faked, so a test
 * moves the retries by hand while files and promises work as usual.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { TranscriptMessage } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { HostClient } from '#shared/host';
import { type OutboxEntry, PersistenceOutbox } from './index.ts';

let dataDir: string;
let outbox: PersistenceOutbox;
const log = vi.fn();
const onRisk = vi.fn();
const file = () => join(dataDir, 'session-message-outbox.json');
const inFile = () => JSON.parse(readFileSync(file(), 'utf8'));
/**
 * Replaces the shared `outbox`, so that `afterEach` disposes of the one opened last. The earlier
 * one has to be disposed of by the test itself.
 */
const open = () => {
  outbox = new PersistenceOutbox({ dataDir, log, onRisk });
  return outbox;
};

beforeEach(() => {
  // Faked before the outbox opens, so that its timers are the ones the tests move.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  dataDir = mkdtempSync(join(tmpdir(), 'outbox-'));
  log.mockReset();
  onRisk.mockReset();
  open();
});
afterEach(() => {
  // Disposed of first, so that no retry is left to write into a directory that is being removed.
  outbox.dispose();
  vi.useRealTimers();
  rmSync(dataDir, { recursive: true });
});

/**
 * The key joins session and message. Two entries with equal ids in one session are therefore two
 * forms of the same message.
 */
const entry = (id: string, content = id, sessionId = 's'): OutboxEntry => ({
  key: `message:${sessionId}:${id}`,
  sessionId,
  message: { id, content } as TranscriptMessage,
  turnId: 't',
});

/** Host-core as far as the outbox knows it. `fail` may refuse a message, or lose the answer. */
function createStore() {
  // A map keeps the place of a key when its value is replaced, so `texts` shows the order of first
  // arrival even after a message is stored again.
  const messages = new Map<string, string>();
  const store = {
    messages,
    available: true,
    fail: undefined as ((id: string) => unknown) | undefined,
    answer: undefined as ((id: string) => void) | undefined,
    get texts() {
      return [...messages.values()];
    },
  };
  const call = async (_method: string, params: { message: TranscriptMessage; replace?: true }) => {
    const { id, content } = params.message;
    await Promise.resolve();
    // `fail` runs before the message is stored, `answer` after it. An error from `answer` is thus
    // a message that arrived without the sender knowing.
    const error = store.fail?.(id);
    if (error) throw error;
    // Behaves like the unique key of a database: a known id is refused unless the request says
    // `replace`.
    if (messages.has(id) && !params.replace) {
      throw new Error('UNIQUE constraint failed: messages.id');
    }
    messages.set(id, content);
    store.answer?.(id);
    return { ok: true };
  };
  const host = { isAvailable: () => store.available, call } as unknown as HostClient;
  return Object.assign(store, { getHost: () => host });
}

it('keeps messages in order while host-core is away, and tries again ever more rarely', async () => {
  const store = createStore();
  store.available = false;
  for (const id of ['a', 'b', 'c']) await outbox.enqueue(entry(id), store.getHost);
  await outbox.flush(store.getHost);
  expect(inFile()).toEqual([entry('a'), entry('b'), entry('c')]);

  // Stands for a host-core that isn't there, and counts how often the outbox looks for it.
  const asked = vi.fn(() => null);
  outbox.dispose();
  open();
  await outbox.flush(asked);
  // The wait doubles from 2 seconds and stops at 30, where the next doubling would give 32. The
  // last value stands twice to prove that it stays.
  for (const delay of [2000, 4000, 8000, 16_000, 30_000, 30_000]) {
    asked.mockClear();
    // One millisecond short of the delay nothing may happen yet; the last one brings exactly one
    // attempt.
    await vi.advanceTimersByTimeAsync(delay - 1);
    expect(asked).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    expect(asked).toHaveBeenCalledOnce();
  }

  store.available = true;
  await outbox.flush(store.getHost);
  expect(store.texts).toEqual(['a', 'b', 'c']);
  expect(readFileSync(file(), 'utf8')).toBe('[]\n');
  // With nothing left to send, no retry may stay scheduled.
  expect(vi.getTimerCount()).toBe(0);
});

// Covers codes inside the text, codes on the error itself, and the words of the database in either
// case of letters.
it.each([
  [new Error('PERMISSION_DENIED: no'), 'dropped poisoned message'],
  [new Error('foreign key constraint failed'), 'dropped orphaned message'],
  [new CodedError('LIMIT_EXCEEDED', 'request line exceeds 64 MiB'), 'dropped poisoned message'],
  [new CodedError('INVALID_PARAMS', 'bad role'), 'dropped poisoned message'],
  [new CodedError('SESSION_NOT_FOUND', 'gone'), 'dropped orphaned message'],
  [new Error('UNIQUE constraint failed: messages.id'), 'skipped duplicate message id'],
])('%s takes one message out, not those behind it', async (error, warning) => {
  const store = createStore();
  // Refuses "a" at each attempt. The duplicate error is therefore met twice, first plainly and
  // then with `replace`, and only the second refusal takes the message out.
  store.fail = (id) => id === 'a' && error;
  await outbox.enqueue(entry('a'), store.getHost);
  await outbox.enqueue(entry('b'), store.getHost);
  await outbox.flush(store.getHost);
  expect(store.texts).toEqual(['b']);
  expect(outbox.size()).toBe(0);
  // One warning, even where `append` has tried twice.
  expect(log.mock.calls).toEqual([
    ['warn', `session persistence flush ${warning}`, { key: 'message:s:a', data: error.message }],
  ]);
});

// The last case holds the words PERMISSION_DENIED, but inside a longer code; the pattern asks that
// no letter or underscore stands before them.
it.each([
  new Error('host RPC timeout: session.appendMessage'),
  new CodedError('HOST_OVERLOADED', 'busy'),
  new Error('PLUGIN_PERMISSION_DENIED: no'),
])('%s keeps the message for later', async (error) => {
  const store = createStore();
  store.fail = () => error;
  await outbox.enqueue(entry('a'), store.getHost);
  await outbox.flush(store.getHost);
  expect(outbox.size()).toBe(1);
  store.fail = undefined;
  // 2 seconds is the first delay of the retries.
  await vi.advanceTimersByTimeAsync(2000);
  await outbox.flush(store.getHost);
  expect(store.texts).toEqual(['a']);
});

it('stores the newest text of a message that changed on its way', async () => {
  const store = createStore();
  store.answer = (id) => {
    // Cleared first, so that the newer text is added once and not again after its own delivery.
    store.answer = undefined;
    // Comes in while the call for the older text is still open. When that call succeeds, the
    // outbox must not take the newer text for delivered.
    void outbox.enqueue(entry(id, 'whole'), store.getHost);
  };
  await outbox.enqueue(entry('a', 'half'), store.getHost);
  await outbox.enqueue(entry('b'), store.getHost);
  await outbox.flush(store.getHost);
  // "whole" stands before "b" because it replaced "half" in its place.
  expect(store.texts).toEqual(['whole', 'b']);
});

it('loses and doubles nothing when host-core dies again and again', async () => {
  const store = createStore();
  const ids = Array.from({ length: 1000 }, (_, index) => `m${index}`);
  // Both hooks share this counter, so a message that is stored uses up two counts, one in each.
  let calls = 0;
  // Every seventh message arrives, but its answer does not; every eleventh does not arrive.
  store.answer = () => {
    calls += 1;
    if (calls % 7 === 0) throw new CodedError('HOST_UNAVAILABLE', 'host-core exited');
  };
  store.fail = () => {
    calls += 1;
    return calls % 11 === 0 && new CodedError('HOST_UNAVAILABLE', 'host-core exited');
  };
  await Promise.all(ids.map((id) => outbox.enqueue(entry(id), store.getHost)));
  while (outbox.size() > 0) await outbox.flush(store.getHost);
  // A message whose answer was lost is sent again and meets the error for duplicates. `append`
  // then replaces it, so it is neither doubled nor moved.
  expect(store.texts).toEqual(ids);
});

it('refuses a new message when 1024 wait, but takes a newer form of one of them', async () => {
  const away = () => null;
  // Fills the outbox to its limit; with no host-core, none can leave.
  await Promise.all(Array.from({ length: 1024 }, (_, n) => outbox.enqueue(entry(`m${n}`), away)));
  await expect(outbox.enqueue(entry('late'), away)).rejects.toThrow('outbox is full');
  expect(log).toHaveBeenCalledWith('error', 'session persistence outbox is full', {
    key: 'message:s:late',
    sessionId: 's',
    size: 1024,
    max: 1024,
  });
  // Has the key of a waiting entry, so the number stays at 1024 and the place stays 7.
  await outbox.enqueue(entry('m7', 'new'), away);
  expect(inFile()[7]).toEqual(entry('m7', 'new'));
});

// Here host-core takes messages, so a full outbox makes room, and `enqueue` waits instead of
// failing.
it('finds room for thousands in their order, also for those that come while others wait', async () => {
  const store = createStore();
  const ids = Array.from({ length: 3_500 }, (_, index) => `m${index}`);
  const later = ids.slice(2_000);
  const enqueue = (id: string) => void outbox.enqueue(entry(id), store.getHost);
  // Each delivery brings up to three more, so the remaining 1500 join while many of the first 2000
  // still wait.
  store.answer = () => later.splice(0, 3).forEach(enqueue);
  ids.slice(0, 2_000).forEach(enqueue);
  while (later.length > 0) await outbox.flush(store.getHost);
  // The last ones were added during a delivery, so one more round waits for them.
  await outbox.flush(store.getHost);
  expect(store.texts).toEqual(ids);
});

it('goes on sending when the disk is full, and mends the file later', async () => {
  const store = createStore();
  store.available = false;
  await outbox.enqueue(entry('a'), store.getHost);
  await outbox.flush(store.getHost);
  // A directory at the path of the temporary file makes each write fail with EISDIR, in place of a
  // full disk.
  mkdirSync(`${file()}.tmp`);
  store.available = true;
  // The rejection tells that the message is not on disk. It stays in memory all the same, and is
  // delivered below.
  await expect(outbox.enqueue(entry('b'), store.getHost)).rejects.toThrow('EISDIR');
  await outbox.flush(store.getHost);
  expect(store.texts).toEqual(['a', 'b']);
  // The file still names "a", which has been delivered: it could not be written since.
  expect(inFile()).toEqual([entry('a')]);
  rmdirSync(`${file()}.tmp`);
  // 30 seconds is the longest delay, so a pending retry has come due by then.
  await vi.advanceTimersByTimeAsync(30_000);
  await outbox.flush(store.getHost);
  expect(inFile()).toEqual([]);
});

it('tells while messages are kept in memory alone', async () => {
  const store = createStore();
  mkdirSync(`${file()}.tmp`);
  await expect(outbox.enqueue(entry('a'), store.getHost)).rejects.toThrow('EISDIR');
  await outbox.flush(store.getHost);
  // The write failed, but host-core has the message, so nothing depends on memory.
  expect(onRisk).not.toHaveBeenCalled();

  store.available = false;
  for (const id of ['b', 'c']) {
    await expect(outbox.enqueue(entry(id), store.getHost)).rejects.toThrow('EISDIR');
    await outbox.flush(store.getHost);
  }
  // Two messages are at risk, yet there is one call: the listener hears of changes, not of each
  // message.
  expect(onRisk.mock.calls).toEqual([[true]]);
  rmdirSync(`${file()}.tmp`);
  // Host-core is still away. The messages are out of danger because the file can be written again.
  await outbox.flush(store.getHost);
  expect(onRisk.mock.calls).toEqual([[true], [false]]);
});

it('holds a message back until its place is known, also over a restart', async () => {
  const store = createStore();
  // "unheard" is held twice under one key and must be listed once.
  for (const id of ['heard', 'refused', 'unheard', 'unheard']) await outbox.hold(entry(id));
  await outbox.enqueue(entry('reply'), store.getHost);
  // `enqueue` turns the held message into a waiting one, and its place counts from here: "heard"
  // was held first but follows "reply".
  await outbox.enqueue(entry('heard'), store.getHost);
  await outbox.letGo(entry('refused').key);
  await outbox.flush(store.getHost);
  expect(store.texts).toEqual(['reply', 'heard']);
  expect(outbox.held()).toEqual([entry('unheard')]);

  outbox.dispose();
  // Held messages come back from the file as held, so a flush after the restart doesn't send them.
  await open().flush(store.getHost);
  expect(store.texts).toEqual(['reply', 'heard']);
  expect(outbox.held()).toEqual([entry('unheard')]);
});

it('forgets the messages of a deleted session, also the one on its way', async () => {
  const store = createStore();
  await outbox.dropSession('s');
  // Dropping a session that has nothing waiting must not create a file.
  expect(existsSync(file())).toBe(false);
  store.fail = () => {
    // Deletes the session while its message is on the way. The error that follows would normally
    // keep the message for a retry, which must not bring it back.
    void outbox.dropSession('s');
    return new Error('busy');
  };
  await outbox.enqueue(entry('a'), store.getHost);
  await outbox.enqueue(entry('b', 'b', 'other'), store.getHost);
  await outbox.flush(store.getHost);
  expect(inFile()).toEqual([entry('b', 'b', 'other')]);
});

// The numbers are the entries that survive and the warnings. A broken entry is left out without
// harm to its neighbours, and valid JSON that is no list counts as empty; only text that can't be
// parsed is logged.
it.each([
  [
    'entries without a message',
    JSON.stringify([entry('a'), { key: 'k', sessionId: 's' }, entry('b')]),
    2,
    0,
  ],
  ['a record', '{"key":"k"}', 0, 0],
  ['half a file', '[{"key"', 0, 1],
])('opens with %s', async (_, text, size, warnings) => {
  await outbox.flush(() => null);
  outbox.dispose();
  writeFileSync(file(), text);
  open();
  await outbox.flush(() => null);
  expect(outbox.size()).toBe(size);
  expect(log).toHaveBeenCalledTimes(warnings);
});
