import { type RefObject, useEffect } from 'react';

/**
 * What has the keyboard can make way for something else, such as a list of files for one of them. The
 * keyboard then goes on there. Whoever uses the pointer writes on in the composer.
 */
export function useKeptKeyboard(panel: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = panel.current;
    if (!element) return;
    let last: Element | undefined;
    const enter = ({ target }: FocusEvent) => {
      const isByKey = target instanceof Element && target.matches(':focus-visible');
      last = isByKey ? target : undefined;
    };
    const goOn = () => {
      if (!last || last.isConnected || document.activeElement !== document.body) return;
      last = undefined;
      const next =
        element.querySelector<HTMLElement>(
          '.work-panel-pane :is(button:enabled, [tabindex="0"])',
        ) ?? element.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]');
      next?.focus({ preventScroll: true });
    };
    const observer = new MutationObserver(goOn);
    observer.observe(element, { subtree: true, childList: true });
    element.addEventListener('focusin', enter);
    return () => {
      observer.disconnect();
      element.removeEventListener('focusin', enter);
    };
  }, [panel]);
}
