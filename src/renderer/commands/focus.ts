/**
 * Prompts can be written from the next frame on, or at once for a key that is just pressed. An open
 * dialog keeps the keyboard.
 */
export function focusComposer({ atOnce = false } = {}): void {
  const focus = () => {
    if (document.querySelector('[aria-modal="true"]')) return;
    document.querySelector<HTMLElement>('.composer-input')?.focus();
  };
  if (atOnce) focus();
  else requestAnimationFrame(focus);
}
