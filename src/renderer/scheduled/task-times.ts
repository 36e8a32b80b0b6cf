/*
 * Puts a task's cadence, weekdays and clock time into one line in the user's language, leaving out
 * days and time where the cadence or a missing schedule gives them no meaning.
 */
import type { Translation } from '#renderer/foundation';
import type { ScheduledTask } from '#shared/host';
import { CADENCE_KEYS } from './task-form.tsx';
import { weekdayNames } from './weekday-picker.tsx';

/** Says when a task runs: how often, on which days, and at what time. */
export function timesOf(
  { cadence, schedule }: Pick<ScheduledTask, 'cadence' | 'schedule'>,
  { t, language }: Pick<Translation, 't' | 'language'>,
): string {
  // A schedule with only the single weekday 2 is read as the list [2], which is Wednesday.
  const { hour = 0, minute = 0, weekday = 0, weekdays = [weekday] } = schedule ?? {};
  const isAtTime = schedule && (cadence === 'daily' || cadence === 'weekly');
  // Only the hour and minute are printed; the date is arbitrary.
  const time = new Date(2026, 0, 1, hour, minute);
  return [
    t(CADENCE_KEYS[cadence]),
    ...(isAtTime && cadence === 'weekly' ? weekdays.map(weekdayNames(language)) : []),
    ...(isAtTime ? [time.toLocaleTimeString(language, { timeStyle: 'short' })] : []),
  ].join(' · ');
}
