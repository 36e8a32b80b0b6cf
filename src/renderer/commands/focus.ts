const field = (selector: string) => document.querySelector<HTMLElement>(selector);
const COMPOSER = '.composer-input';

/** Puts the keyboard into a field once it is on screen. */
export function focusSoon(selector: string): void {
  requestAnimationFrame(() => field(selector)?.focus());
}

/** Prompts can be written from the next frame on, or at once for a key that is just pressed. */
export function focusComposer({ atOnce = false } = {}): void {
  if (atOnce) field(COMPOSER)?.focus();
  else focusSoon(COMPOSER);
}
