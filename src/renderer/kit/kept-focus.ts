import { type RefObject, useEffect, useEffectEvent } from 'react';

const CONTROLS = 'button, input, textarea, select, a[href], [tabindex="0"]';

const within = (element: Element | undefined, selector = CONTROLS) => [
  ...(element?.querySelectorAll<HTMLElement>(selector) ?? []),
];

/** Whether a dialog lies over an element. */
function isCovered(element: HTMLElement): boolean {
  const top = within(document.body, 'dialog').at(-1);
  return top !== undefined && !top.contains(element);
}

/** A control that rests for longer will not be back soon. */
const REST_MS = 1000;
/** Until then, code that knows where the keyboard goes on has taken it there. */
const GONE_MS = 50;

interface KeptFocusOptions {
  /** Selects the rows that can go. */
  rows?: string;
  /** Only for who works by keys: whoever uses the pointer writes on in the composer. */
  byKeys?: boolean;
  /** Takes the keyboard from a control that went and was in no row. Default: what is next to it. */
  otherwise?: () => void;
}

/**
 * A control that rests while its change is saved loses the keyboard. It gets it back afterwards,
 * unless the user has gone elsewhere. One that is gone or stays at rest leaves it to what has its
 * place in its row, or in the row that stands there now.
 */
export function useKeptFocus(
  area: RefObject<HTMLElement | null>,
  { rows, byKeys = false, otherwise }: KeptFocusOptions = {},
): void {
  const leave = useEffectEvent((next: HTMLElement | undefined, isInRow: boolean) => {
    if (otherwise && !(isInRow && next)) otherwise();
    else next?.focus({ preventScroll: true });
  });
  useEffect(() => {
    const element = area.current;
    if (!element) return;
    let last: HTMLElement | undefined;
    let row = -1;
    let place = 0;
    let rest: ReturnType<typeof setTimeout> | undefined;
    let gone: ReturnType<typeof setTimeout> | undefined;
    const isLost = () => {
      const { activeElement, body } = document;
      // What is hidden keeps the keyboard up to the next frame.
      const isNowhere = activeElement === body || !activeElement?.checkVisibility();
      return isNowhere && !isCovered(element);
    };
    const moveOn = () => {
      const left = rows && row >= 0 ? within(element, rows) : [];
      const controls = within(left[row] ?? left.at(-1) ?? element);
      const isUsable = (control: HTMLElement) =>
        control.tabIndex >= 0 &&
        !control.matches(':disabled') &&
        control.checkVisibility({ visibilityProperty: true });
      const before = controls.slice(0, place).findLast(isUsable);
      const after = controls.slice(place).find(isUsable);
      const isInRow = left.length > 0;
      // Anything may stand where another part of the page was, such as a button that deletes.
      const isElsewhere = !isInRow && !last?.checkVisibility();
      leave(isElsewhere ? (before ?? after) : (after ?? before), isInRow);
    };
    const giveBack = () => {
      if (!last) return;
      if (last.matches(':disabled')) {
        rest ??= setTimeout(() => {
          if (isLost() && !last?.closest('[aria-busy="true"]')) moveOn();
        }, REST_MS);
        return;
      }
      clearTimeout(rest);
      rest = undefined;
      if (!isLost()) return;
      if (last.checkVisibility()) {
        last.focus({ preventScroll: true });
        return;
      }
      gone ??= setTimeout(() => {
        gone = undefined;
        if (isLost()) moveOn();
      }, GONE_MS);
    };
    const observer = new MutationObserver(giveBack);
    const forget = () => {
      last = undefined;
      clearTimeout(rest);
      clearTimeout(gone);
      rest = undefined;
      gone = undefined;
      observer.disconnect();
    };
    const follow = ({ target }: FocusEvent) => {
      if (!(target instanceof HTMLElement)) return;
      if (!element.contains(target)) {
        // What was opened from here stands beside the page, and gives the keyboard back.
        const isOpened = !target.closest('body > *')?.contains(element);
        if (!isOpened) forget();
        return;
      }
      forget();
      if (byKeys && !target.matches(':focus-visible')) return;
      last = target;
      const own = rows ? target.closest<HTMLElement>(rows) : null;
      row = own ? within(element, rows).indexOf(own) : -1;
      place = within(own ?? element).indexOf(target);
      observer.observe(element, { subtree: true, childList: true, attributeFilter: ['disabled'] });
      // A dialog that closes can't give the keyboard back to a control that went meanwhile.
      observer.observe(document.body, { childList: true });
    };
    document.addEventListener('focusin', follow);
    // Pressing beside everything takes the focus away on purpose.
    window.addEventListener('pointerdown', forget, true);
    return () => {
      forget();
      document.removeEventListener('focusin', follow);
      window.removeEventListener('pointerdown', forget, true);
    };
  }, [area, rows, byKeys]);
}
