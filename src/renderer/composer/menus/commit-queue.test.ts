/*
 * Checks that the queue sends one value at a time, keeps just the newest of those that wait, and
 * tells each caller whether its commit held. `setUp` replaces the real sending with promises that
 * the test settles by hand, so each step between two sends can be observed.
 */
import { describe, expect, it } from 'vitest';
import { createLatestCommitQueue } from './commit-queue.ts';

/** A queue whose sends arrive, or fail, when the test says so. */
function setUp() {
  const sent: string[] = [];
  const errors: unknown[] = [];
  // Holds the unfinished sends, oldest first; `next` takes one out, so each can be settled once.
  const underWay: { arrive(): void; fail(error: Error): void }[] = [];
  const queue = createLatestCommitQueue<string>({
    send: (value) =>
      new Promise<void>((arrive, fail) => {
        sent.push(value);
        underWay.push({ arrive, fail });
      }),
    onError: (error) => errors.push(error),
  });
  const next = () => underWay.shift();
  return { queue, sent, errors, next };
}

/**
 * A timer fires after the promise callbacks that are already due, so the queue has moved on to its
 * next send by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

describe('the queue of commits', () => {
  it('sends the first and the last of many, one after the other', async () => {
    const { queue, sent, next } = setUp();
    const commits = ['low', 'medium', 'high', 'max'].map((level) => queue.commit(level));
    // The first send starts within `commit` itself, before anything is awaited. 'medium' and
    // 'high' are each replaced while 'low' is under way.
    expect(sent).toEqual(['low']);
    next()?.arrive();
    await settled();
    expect(sent).toEqual(['low', 'max']);
    next()?.arrive();
    expect(await Promise.all(commits)).toEqual([true, true, true, true]);
  });

  it('drops what waits behind a failure, and goes on with what comes after it', async () => {
    const { queue, sent, errors, next } = setUp();
    const failure = new Error('refused');
    const commits = [queue.commit('low'), queue.commit('high')];
    next()?.fail(failure);
    expect(await Promise.all(commits)).toEqual([false, false]);
    expect(errors).toEqual([failure]);

    // The failure counts only against commits made before it, so this one starts afresh and
    // succeeds.
    const later = queue.commit('max');
    next()?.arrive();
    expect(await later).toBe(true);
    expect(sent).toEqual(['low', 'max']);
  });

  it('lets a send under way arrive before a newer choice, and forgets the others', async () => {
    const { queue, sent, next } = setUp();
    const commits = [queue.commit('low'), queue.commit('high')];
    // 'high' is dropped here, but 'low' cannot be called back and stays under way.
    queue.invalidate();
    let isIdle = false;
    const idle = queue.idle().then(() => {
      isIdle = true;
    });
    await settled();
    expect(isIdle).toBe(false);
    // Committed after `invalidate`, so it alone resolves to true, though it waits behind 'low'.
    const newer = queue.commit('max');
    next()?.arrive();
    await settled();
    next()?.arrive();
    expect(await Promise.all([...commits, newer])).toEqual([false, false, true]);
    await idle;
    expect(sent).toEqual(['low', 'max']);
    // With nothing left, this resolves at once; otherwise the test would hang.
    await queue.idle();
  });
});
