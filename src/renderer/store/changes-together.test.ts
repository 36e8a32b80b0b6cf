/*
 * Checks when a listener hears of changes: gathered ones in a microtask, others at once.
 */
import { expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { tellTogether } from './changes-together.ts';

it('tells of many changes once, and of all others at once', async () => {
  const store = createStore(() => 0);
  const changeTogether = tellTogether(store);
  const listener = vi.fn();
  const stop = store.subscribe(listener);
  for (const value of [1, 2, 3]) changeTogether(() => store.setState(value));
  expect(store.getState()).toBe(3);
  expect(listener).not.toHaveBeenCalled();
  await Promise.resolve();
  store.setState(4);
  // What somebody does meanwhile does not wait.
  changeTogether(() => store.setState(5));
  // Not gathered, so it is told immediately and takes the waiting 5 along: the listener hears 6
  // after 4, and the queued microtask finds nothing left to tell.
  store.setState(6);
  stop();
  store.setState(7);
  await Promise.resolve();
  expect(listener.mock.calls).toEqual([
    [3, 0],
    [4, 3],
    [6, 4],
  ]);
});
