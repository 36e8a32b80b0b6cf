import type { Translation } from '#renderer/foundation';
import type { ScheduledTask } from '#shared/host';
import { draftOf } from './task-draft.ts';
import { CADENCE_KEYS } from './task-form.tsx';
import { weekdayNames } from './weekday-picker.tsx';

/** Says when a task runs: how often, on which days, and at what time. */
export function timesOf(
  { cadence, schedule }: Pick<ScheduledTask, 'cadence' | 'schedule'>,
  { t, language }: Pick<Translation, 't' | 'language'>,
): string {
  const { weekdays, time } = draftOf({ schedule }, { workspacePath: '', model: {} });
  const isAtTime = schedule && (cadence === 'daily' || cadence === 'weekly');
  return [
    t(CADENCE_KEYS[cadence]),
    ...(isAtTime && cadence === 'weekly' ? weekdays.map(weekdayNames(language)) : []),
    isAtTime && time,
  ]
    .filter(Boolean)
    .join(' · ');
}
