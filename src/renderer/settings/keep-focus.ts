import { type RefObject, useEffect } from 'react';

/**
 * A control that rests while its change is saved loses the keyboard. It gets it back afterwards,
 * unless the user has gone elsewhere.
 */
export function useKeptFocus(area: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = area.current;
    if (!element) return;
    let last: EventTarget | undefined;
    const enter = ({ target }: FocusEvent) => {
      last = target ?? undefined;
    };
    // Pressing beside everything takes the focus away on purpose.
    const press = () => {
      last = undefined;
    };
    const giveBack = () => {
      const isLost = document.activeElement === document.body;
      if (isLost && last instanceof HTMLElement && !last.matches(':disabled')) {
        last.focus({ preventScroll: true });
      }
    };
    const observer = new MutationObserver(giveBack);
    observer.observe(element, { subtree: true, attributeFilter: ['disabled'] });
    element.addEventListener('focusin', enter);
    window.addEventListener('pointerdown', press, true);
    return () => {
      observer.disconnect();
      element.removeEventListener('focusin', enter);
      window.removeEventListener('pointerdown', press, true);
    };
  }, [area]);
}
