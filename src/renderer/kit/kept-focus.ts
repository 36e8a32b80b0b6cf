import { type RefObject, useEffect } from 'react';

const CONTROLS = 'button, input, textarea, select, a[href], [tabindex="0"]';

const within = (element: Element | undefined, selector = CONTROLS) => [
  ...(element?.querySelectorAll<HTMLElement>(selector) ?? []),
];

/** Whether a dialog lies over an element. */
function isCovered(element: HTMLElement): boolean {
  const top = within(document.body, 'dialog').at(-1);
  return top !== undefined && !top.contains(element);
}

/**
 * A control that rests while its change is saved loses the keyboard. It gets it back afterwards,
 * unless the user has gone elsewhere. A control that went with its row, one of `rows`, leaves it to
 * that of the row that has its place then. Without such a row, the area itself takes it if it can,
 * else its first control.
 */
export function useKeptFocus(area: RefObject<HTMLElement | null>, rows?: string): void {
  useEffect(() => {
    const element = area.current;
    if (!element) return;
    let last: HTMLElement | undefined;
    let row = -1;
    let place = 0;
    const enter = ({ target }: FocusEvent) => {
      if (!(target instanceof HTMLElement)) return;
      last = target;
      const own = rows ? target.closest<HTMLElement>(rows) : null;
      row = own ? within(element, rows).indexOf(own) : -1;
      place = own ? within(own).indexOf(target) : 0;
    };
    // Pressing beside everything takes the focus away on purpose.
    const press = () => {
      last = undefined;
    };
    /** What has the place of a control that is gone. */
    const successor = () => {
      const left = row < 0 ? [] : within(element, rows);
      const controls = within(left[row] ?? left.at(-1));
      return (
        controls[place] ??
        controls[0] ??
        (element.hasAttribute('tabindex') ? element : within(element)[0])
      );
    };
    const giveBack = () => {
      if (!last || document.activeElement !== document.body || isCovered(element)) return;
      if (rows && !last.isConnected) last = successor();
      if (!last?.matches(':disabled')) last?.focus({ preventScroll: true });
    };
    const observer = new MutationObserver(giveBack);
    observer.observe(element, {
      subtree: true,
      childList: rows !== undefined,
      attributeFilter: ['disabled'],
    });
    // A dialog that closes can't give the keyboard back to a control that went meanwhile.
    observer.observe(document.body, { childList: true });
    element.addEventListener('focusin', enter);
    window.addEventListener('pointerdown', press, true);
    return () => {
      observer.disconnect();
      element.removeEventListener('focusin', enter);
      window.removeEventListener('pointerdown', press, true);
    };
  }, [area, rows]);
}
