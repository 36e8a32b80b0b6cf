/*
 * Runs nextRun from one fixed moment, 9:30 on a Wednesday, through a table of cadences and
 * schedules. Weekdays count from Monday as 0, so Wednesday is 2.
 */
import { expect, it } from 'vitest';
import type { ScheduledTask } from '#shared/host';
import { nextRun } from './next-run.ts';

/** A Wednesday. */
const now = new Date(2026, 8, 23, 9, 30);
/**
 * Leaves weekdays out when none are given, so that nextRun falls back to the single weekday, 0.
 */
const at = (hour: number, minute: number, weekdays?: number[]) => ({
  hour,
  minute,
  weekday: weekdays?.[0] ?? 0,
  ...(weekdays && { weekdays }),
});

// A time equal to now is already past: daily at 9:30 gives tomorrow.
it.each<[string, Pick<ScheduledTask, 'cadence' | 'schedule'>, Date | undefined]>([
  ['by hand', { cadence: 'manual', schedule: null }, undefined],
  ['an hour from now', { cadence: 'hourly', schedule: at(0, 0) }, new Date(2026, 8, 23, 10, 30)],
  ['later today', { cadence: 'daily', schedule: at(14, 5) }, new Date(2026, 8, 23, 14, 5)],
  ['this very minute', { cadence: 'daily', schedule: at(9, 30) }, new Date(2026, 8, 24, 9, 30)],
  ['today again', { cadence: 'weekly', schedule: at(10, 0, [2]) }, new Date(2026, 8, 23, 10)],
  ['in a week', { cadence: 'weekly', schedule: at(9, 0, [2]) }, new Date(2026, 8, 30, 9)],
  ['the nearest', { cadence: 'weekly', schedule: at(9, 0, [0, 6]) }, new Date(2026, 8, 27, 9)],
  ['one weekday', { cadence: 'weekly', schedule: at(9, 0) }, new Date(2026, 8, 28, 9)],
])('%s', (_, task, expected) => {
  expect(nextRun(task, now)).toEqual(expected);
});
