import { expect, it, vi } from 'vitest';
import { atIntervals } from './at-intervals.ts';

it('does at once what was not done lately, and all else once when its time has come', () => {
  vi.useFakeTimers();
  const act = vi.fn();
  const ask = atIntervals(act, 1000);
  expect([ask(), ask(), ask()]).toEqual([true, false, false]);
  vi.advanceTimersByTime(999);
  expect(act).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(1);
  expect(act).toHaveBeenCalledTimes(2);
  vi.advanceTimersByTime(5000);
  expect(act).toHaveBeenCalledTimes(2);
  expect(ask()).toBe(true);
  vi.useRealTimers();
});
