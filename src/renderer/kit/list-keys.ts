import type { KeyboardEvent } from 'react';
import { placeByTyping } from './typed-name.ts';

const STEPS: Record<string, number> = { ArrowUp: -1, ArrowDown: 1 };
const CHOICE_STEPS: Record<string, number> = { ...STEPS, ArrowLeft: -1, ArrowRight: 1 };
const ITEMS = 'button:not(:disabled)';

/**
 * Moves the focus among the enabled buttons of a menu or list: the arrows by one and around, Home
 * and End to the ends, letters to the button whose name they begin. True when it took the key.
 */
export function moveFocusByKey(event: KeyboardEvent<HTMLElement>): boolean {
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>(ITEMS)];
  const current = items.indexOf(event.target as HTMLElement);
  const next = nextIndex(event, items, current);
  if (next === undefined) return false;
  event.preventDefault();
  items[next]?.focus();
  return true;
}

/**
 * Moves the focus among the buttons of a choice, around with any arrow. Answers the place of the one
 * that has it now, which is the one that is chosen.
 */
export function moveChoiceByKey(event: KeyboardEvent<HTMLElement>): number | undefined {
  const step = CHOICE_STEPS[event.key];
  const buttons = [...event.currentTarget.querySelectorAll('button')];
  const from = buttons.indexOf(event.target as HTMLButtonElement);
  if (!step || from < 0) return undefined;
  event.preventDefault();
  const to = (from + step + buttons.length) % buttons.length;
  buttons[to]?.focus();
  return to;
}

function nextIndex(event: KeyboardEvent, items: HTMLElement[], current: number) {
  const { key } = event;
  const count = items.length;
  const step = STEPS[key];
  if (step) return current < 0 && step < 0 ? count - 1 : (current + step + count) % count;
  // Other keys belong to the text of a field.
  if (event.target instanceof HTMLInputElement) return undefined;
  if (key === 'Home') return 0;
  if (key === 'End') return count - 1;
  return placeByTyping(
    event,
    items.map(({ textContent }) => textContent),
    current,
  );
}
