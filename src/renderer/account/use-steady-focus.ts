import { type FocusEvent, useEffect, useRef } from 'react';

const HEADING = '[tabindex="-1"]';

const isWithin = (element: Element | null, active: Element | null) =>
  element?.contains(active) === true && active !== element;

/**
 * Keeps the keyboard in a part of the page whose controls rest or make way while something is under
 * way: afterwards it is where it was, else at the heading of what has taken that place. Spread the
 * answer over the element.
 */
export function useSteadyFocus<Part extends HTMLElement>(busy: boolean) {
  const part = useRef<Part>(null);
  const last = useRef<HTMLElement>(null);
  useEffect(() => {
    const { activeElement } = document;
    // Nobody has lost what nobody had.
    if (busy || !last.current || isWithin(part.current, activeElement)) return;
    if (activeElement !== document.body && !activeElement?.contains(part.current)) return;
    const { current: before } = last;
    const isUsable = before.isConnected && !before.matches(':disabled');
    const target = isUsable ? before : part.current?.querySelector<HTMLElement>(HEADING);
    target?.focus({ preventScroll: true });
  });
  return {
    ref: part,
    onFocus({ target }: FocusEvent) {
      if (target !== part.current) last.current = target as HTMLElement;
    },
  };
}
