import { type RefObject, useEffect } from 'react';

const CONTROLS = 'button, input, textarea, select, a[href], [tabindex="0"]';

/**
 * A control that rests while its change is saved loses the keyboard. It gets it back afterwards,
 * unless the user has gone elsewhere. A control that went with its row, one of `rows`, leaves it to
 * the one that has its place then, and any other to the first of the area.
 */
export function useKeptFocus(area: RefObject<HTMLElement | null>, rows?: string): void {
  useEffect(() => {
    const element = area.current;
    if (!element) return;
    const controls = () => [...element.querySelectorAll<HTMLElement>(CONTROLS)];
    let last: HTMLElement | undefined;
    let place = 0;
    const enter = ({ target }: FocusEvent) => {
      if (!(target instanceof HTMLElement)) return;
      last = target;
      place = rows && target.closest(rows) ? controls().indexOf(target) : 0;
    };
    // Pressing beside everything takes the focus away on purpose.
    const press = () => {
      last = undefined;
    };
    const giveBack = () => {
      if (!last || document.activeElement !== document.body) return;
      if (rows && !last.isConnected) last = controls()[place] ?? controls().at(-1);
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
