/*
 * Lets the user choose weekdays in a popup list, and gives other code the names of days. The
 * selection belongs to the caller; only whether the popup is open is kept here. Each press reports
 * the whole new selection.
 */
import { useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { ListboxPopup, MenuItem, moveFocusByKey, SelectButton } from '#renderer/kit';

/** A Monday: the names of the days are those of this week. */
const MONDAY = Date.UTC(2026, 8, 21);
const DAY_MS = 86_400_000;
const WEEK = [0, 1, 2, 3, 4, 5, 6];

/** Names days by their numbers, 0 for Monday. */
export function weekdayNames(language: string): (day: number) => string {
  // Formats in UTC because the base date is in UTC; a zone west of it would name day 0 Sunday.
  const names = new Intl.DateTimeFormat(language, { weekday: 'short', timeZone: 'UTC' });
  return (day) => names.format(MONDAY + day * DAY_MS);
}

export interface WeekdayPickerProps {
  /** Rising, 0 for Monday. */
  value: readonly number[];
  disabled: boolean;
  onChange(value: number[]): void;
}

export function WeekdayPicker({ value, disabled, onChange }: WeekdayPickerProps) {
  const { t, language } = useTranslator();
  const [isOpen, setOpen] = useState(false);
  const nameOf = weekdayNames(language);
  const label = t('scheduled.weekday');
  // The comparison flips the pressed day and keeps the others: from [0, 2], pressing 1 gives [0,
  // 1, 2] and pressing 2 gives [0]. Filtering the week keeps the result rising.
  const toggle = (day: number) =>
    onChange(WEEK.filter((other) => value.includes(other) !== (other === day)));
  return (
    <ListboxPopup
      role="dialog"
      label={label}
      open={isOpen}
      onClose={() => setOpen(false)}
      onMenuKeyDown={(event) => {
        // Tab closes the popup instead of moving the focus on.
        if (moveFocusByKey(event) || event.key !== 'Tab') return;
        event.preventDefault();
        setOpen(false);
      }}
      trigger={(ref) => (
        <SelectButton
          ref={ref}
          label={label}
          value={value.map(nameOf).join(' · ') || t('scheduled.selectDay')}
          isOpen={isOpen}
          opens="dialog"
          disabled={disabled}
          onClick={() => setOpen(!isOpen)}
        />
      )}
    >
      <div role="listbox" aria-multiselectable="true" aria-label={label}>
        {WEEK.map((day) => (
          <MenuItem
            key={day}
            role="option"
            checked={value.includes(day)}
            onClick={() => toggle(day)}
          >
            {nameOf(day)}
          </MenuItem>
        ))}
      </div>
    </ListboxPopup>
  );
}
