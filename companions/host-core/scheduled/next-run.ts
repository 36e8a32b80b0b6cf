import type { ScheduledTask } from '#shared/host';

const HOUR_MS = 3_600_000;
const WEEK = 7;

/** Monday is 0 here. */
const weekdayOf = (date: Date) => (date.getDay() + 6) % WEEK;

/**
 * When a task runs next, in the machine's own time; never for one that is started by hand. An
 * hourly task counts its hours from the moment it was saved.
 */
export function nextRun(
  { cadence, schedule }: Pick<ScheduledTask, 'cadence' | 'schedule'>,
  after: Date,
): Date | undefined {
  if (cadence === 'manual') return undefined;
  if (cadence === 'hourly') return new Date(after.getTime() + HOUR_MS);
  const { hour = 0, minute = 0, weekday = 0, weekdays = [weekday] } = schedule ?? {};
  for (let days = 0; days <= WEEK; days += 1) {
    const time = new Date(
      after.getFullYear(),
      after.getMonth(),
      after.getDate() + days,
      hour,
      minute,
    );
    if (time > after && (cadence === 'daily' || weekdays.includes(weekdayOf(time)))) return time;
  }
  return undefined;
}
