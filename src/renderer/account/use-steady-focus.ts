import { useEffect, useRef } from 'react';

/** Takes the keyboard to the heading of a part, from where it goes on into it. */
export function focusHeading(part: Element | null): void {
  part?.querySelector<HTMLElement>('[tabindex="-1"]')?.focus({ preventScroll: true });
}

/**
 * Keeps the keyboard in a dialog whose controls rest or make way while something is under way:
 * afterwards it is where it was, else at the heading of what has taken that place. The answer is for
 * the part of the dialog that is busy.
 */
export function useSteadyFocus<Part extends HTMLElement>(busy: boolean) {
  const part = useRef<Part>(null);
  const last = useRef<HTMLElement>(null);
  useEffect(() => {
    const dialog = part.current?.closest('dialog');
    const remember = ({ target }: FocusEvent) => {
      if (target !== dialog) last.current = target as HTMLElement;
    };
    dialog?.addEventListener('focusin', remember);
    return () => dialog?.removeEventListener('focusin', remember);
  }, []);
  useEffect(() => {
    const { current: before } = last;
    // Without an earlier focus there is nothing to give back, and a part that is still busy
    // restores its own.
    if (busy || !before || document.activeElement !== document.body) return;
    if (before.closest('[aria-busy="true"]')) return;
    const isUsable = before.isConnected && !before.matches(':disabled');
    if (isUsable) before.focus({ preventScroll: true });
    else focusHeading(part.current);
  });
  return part;
}
