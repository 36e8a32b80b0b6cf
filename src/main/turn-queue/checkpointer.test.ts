/*
 * Checks when an `InflightCheckpointer` hands a streaming reply to its save callback, on a clock
 * that the tests move by hand. In `setUp` the callback notes the text first and then waits on
 * `gate.open`, so a pending promise there holds a save back and a rejected one makes it fail. The
 * noted texts are therefore attempts in order, failed ones included.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { TranscriptMessage } from '#shared/chat';
import { InflightCheckpointer } from './checkpointer.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** A checkpointer whose saves can be held back or made to fail. */
function setUp() {
  const saved: string[] = [];
  const gate = { open: Promise.resolve() };
  const checkpointer = new InflightCheckpointer(async ({ message }) => {
    saved.push(message.content);
    await gate.open;
  });
  const reply = (content: string, extra: Partial<TranscriptMessage> = {}) =>
    checkpointer.observe({
      sessionId: 's',
      turnId: 't',
      message: {
        id: 'm',
        role: 'assistant',
        content,
        createdAt: '',
        status: 'streaming',
        ...extra,
      },
    });
  return { checkpointer, saved, reply, gate };
}

it('saves the newest state once an interval, and nothing while nothing changes', async () => {
  const { saved, reply } = setUp();
  // An empty text and a user message are passed over, so the timer starts with 'a'. The later
  // texts replace the state without restarting it.
  reply('');
  reply('typed', { role: 'user' });
  for (const text of ['a', 'ab', 'abc']) reply(text);
  await vi.advanceTimersByTimeAsync(1499);
  expect(saved).toEqual([]);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(saved).toEqual(['abc']);
});

it('saves at once when asked, after a save that is under way', async () => {
  const { checkpointer, saved, reply, gate } = setUp();
  let release = () => {};
  gate.open = new Promise((resolve) => {
    release = resolve;
  });
  reply('a');
  void checkpointer.flush('s');
  // Lets the first save pick up 'a'. Without this step it would find 'ab' already there.
  await vi.advanceTimersByTimeAsync(0);
  reply('ab');
  const done = vi.fn();
  void checkpointer.flushAll().then(done);
  await vi.advanceTimersByTimeAsync(0);
  expect(saved).toEqual(['a']);
  expect(done).not.toHaveBeenCalled();
  release();
  await vi.advanceTimersByTimeAsync(0);
  expect(saved).toEqual(['a', 'ab']);
  expect(done).toHaveBeenCalled();
});

it('tries a failed save again, unless the reply was settled meanwhile', async () => {
  const { checkpointer, saved, reply, gate } = setUp();
  gate.open = Promise.reject(new Error('no'));
  gate.open.catch(() => {});
  reply('a');
  await checkpointer.flush('s');
  await checkpointer.flush('s');
  checkpointer.settleIf('s', 'another');
  await checkpointer.flush('s');
  expect(saved).toEqual(['a', 'a', 'a']);
  // This id matches, so the state kept for another try is dropped.
  checkpointer.settleIf('s', 'm');
  await checkpointer.flush('s');
  reply('b');
  checkpointer.dispose();
  reply('c');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(saved).toEqual(['a', 'a', 'a']);
});
