import type { KeyboardEvent } from 'react';

/** Selects the controls that can be filled in. */
export const FIELDS = 'input:not(:disabled), textarea:not(:disabled), select:not(:disabled)';
const STOPS = `${FIELDS}, button:not(:disabled), a[href], summary, [tabindex="0"]`;

/** The elements that the Tab key stops at; none that is hidden or folded away. */
const stopsIn = (element: HTMLElement) =>
  [...element.querySelectorAll<HTMLElement>(STOPS)].filter(
    (stop) => stop.tabIndex >= 0 && stop.checkVisibility({ visibilityProperty: true }),
  );

/** Lets the Tab key go round in an element: from its last stop to the first one, and back. */
export function keepTabInside(event: KeyboardEvent<HTMLElement>): void {
  const { key, shiftKey, currentTarget, target, defaultPrevented } = event;
  // React also tells of keys in what was opened from here, which stands elsewhere in the page.
  if (key !== 'Tab' || defaultPrevented || !currentTarget.contains(target as Node)) return;
  const stops = stopsIn(currentTarget);
  const [first] = stops;
  const last = stops.at(-1);
  const { activeElement } = document;
  const leaves = shiftKey
    ? activeElement === first || activeElement === currentTarget
    : activeElement === last;
  if (!leaves && last) return;
  event.preventDefault();
  (shiftKey ? last : first)?.focus();
}
