import type { KeyPress } from '#platform';
import { keyOfAccelerator } from '#shared/keys';

/** "Control+Shift+P", taken apart. */
export interface Accelerator {
  control: boolean;
  alt: boolean;
  shift: boolean;
  meta: boolean;
  /** The key's place on the keyboard, as pages name it: "KeyP", "Digit1", "Comma". */
  code: string;
}

const MODIFIERS: Record<string, keyof Omit<Accelerator, 'code'>> = {
  Control: 'control',
  Alt: 'alt',
  Shift: 'shift',
  Command: 'meta',
};

/** Nothing for a text that names no key, or something else that is unknown. */
export function parseAccelerator(text: string): Accelerator | undefined {
  const names = text.split('+');
  const key = names.pop() ?? '';
  const accelerator = { control: false, alt: false, shift: false, meta: false, code: '' };
  for (const name of names) {
    const modifier = MODIFIERS[name];
    if (modifier === undefined) return undefined;
    accelerator[modifier] = true;
  }
  if (/^[A-Z]$/.test(key)) accelerator.code = `Key${key}`;
  else if (/^\d$/.test(key)) accelerator.code = `Digit${key}`;
  else accelerator.code = keyOfAccelerator(key);
  return accelerator.code === '' ? undefined : accelerator;
}

/** Whether exactly these keys are held. */
export function isPressed(accelerator: Accelerator, keys: Omit<KeyPress, 'type'>): boolean {
  return (
    accelerator.code === keys.code &&
    accelerator.control === keys.control &&
    accelerator.alt === keys.alt &&
    accelerator.shift === keys.shift &&
    accelerator.meta === keys.meta
  );
}
