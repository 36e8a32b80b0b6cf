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

interface KeptFocusOptions {
  /** Selects the rows that can go. */
  rows?: string;
  /** Only for who works by keys: whoever uses the pointer writes on in the composer. */
  byKeys?: boolean;
  /** Takes the keyboard when a row went and no other has its place. Default: the first control. */
  otherwise?: () => void;
}

/**
 * A control that rests while its change is saved loses the keyboard. It gets it back afterwards,
 * unless the user has gone elsewhere. A control that is gone leaves it to what has its place in its
 * row, or in the row that stands there now.
 */
export function useKeptFocus(
  area: RefObject<HTMLElement | null>,
  { rows, byKeys = false, otherwise }: KeptFocusOptions = {},
): void {
  const leave = useEffectEvent(() => {
    const first = within(area.current ?? undefined)[0];
    if (otherwise) otherwise();
    else first?.focus({ preventScroll: true });
  });
  useEffect(() => {
    const element = area.current;
    if (!element) return;
    let last: HTMLElement | undefined;
    let row = -1;
    let place = 0;
    /** What has the place of a control that is gone. */
    const successor = () => {
      const left = rows && row >= 0 ? within(element, rows) : [];
      const controls = within(left[row] ?? left.at(-1)).filter((one) => !one.matches(':disabled'));
      return controls[place] ?? controls.at(-1);
    };
    const giveBack = () => {
      if (!last || document.activeElement !== document.body || isCovered(element)) return;
      if (rows && !last.isConnected) last = successor();
      if (!last) leave();
      else if (!last.matches(':disabled')) last.focus({ preventScroll: true });
    };
    const observer = new MutationObserver(giveBack);
    const forget = () => {
      last = undefined;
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
      place = own ? within(own).indexOf(target) : 0;
      observer.observe(element, {
        subtree: true,
        childList: rows !== undefined,
        attributeFilter: ['disabled'],
      });
      // A dialog that closes can't give the keyboard back to a control that went meanwhile.
      observer.observe(document.body, { childList: true });
    };
    document.addEventListener('focusin', follow);
    // Pressing beside everything takes the focus away on purpose.
    window.addEventListener('pointerdown', forget, true);
    return () => {
      observer.disconnect();
      document.removeEventListener('focusin', follow);
      window.removeEventListener('pointerdown', forget, true);
    };
  }, [area, rows, byKeys]);
}
