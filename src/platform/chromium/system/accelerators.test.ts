/*
 * Parses accelerator texts and feeds the result back into the matcher, so both halves are held to
 * the same key codes.
 */
import { expect, it } from 'vitest';
import { isPressed, parseAccelerator } from './accelerators.ts';

it.each([
  ['Control+Shift+P', 'control shift KeyP'],
  ['Command+Plus', 'meta Equal'],
  ['Alt+Space', 'alt Space'],
  ['Control+Control+,', 'control Comma'],
  ['F11', 'F11'],
  ['Alt+9', 'alt Digit9'],
])('%s is %s', (text, held) => {
  const names = held.split(' ');
  const keys = {
    control: names.includes('control'),
    alt: names.includes('alt'),
    shift: names.includes('shift'),
    meta: names.includes('meta'),
    code: names.at(-1) ?? '',
  };
  const accelerator = parseAccelerator(text);
  expect(accelerator).toEqual(keys);
  expect(accelerator && isPressed(accelerator, keys)).toBe(true);
  // One differing modifier is enough to refuse the match, whether it is missing or superfluous.
  expect(accelerator && isPressed(accelerator, { ...keys, alt: !keys.alt })).toBe(false);
});

// The first two end in an empty key, the third has an unknown modifier.
it.each(['', 'Control+', 'Hyper+K'])('%j is no accelerator', (text) => {
  expect(parseAccelerator(text)).toBeUndefined();
});
