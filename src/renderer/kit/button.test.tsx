/*
 * Checks two kit helpers by tables of cases: which contents give a button a visible name, and
 * which CSS length an icon size becomes.
 */
import { expect, it } from 'vitest';
import { hasVisibleLabel } from './button.tsx';
import { scaledLength } from './icons.tsx';
import { AlertIcon } from './named-icons.ts';

// Zero has its own case because a plain truthiness check would drop it.
it.each([
  ['text', 'Save', true],
  ['a number', 0, true],
  ['blank text', '  ', false],
  ['an icon', <AlertIcon key="icon" />, false],
  ['an icon and text', [<AlertIcon key="icon" />, <b key="text">Save</b>], true],
  ['a picture', <img key="picture" alt="" />, true],
  [
    'text for screen readers',
    <i key="text" className="x sr-only">
      Save
    </i>,
    false,
  ],
  [
    'hidden text',
    <i key="text" aria-hidden>
      Save
    </i>,
    false,
  ],
])('%s can be seen as a name: %#', (_, children, isVisible) => {
  expect(hasVisibleLabel(children)).toBe(isVisible);
});

// Bare numbers count as pixels, even as text: '20' gives 20px, while an empty size falls back to
// 16px.
it.each([
  [20, '20px'],
  ['1.5em', '1.5em'],
  [' 50% ', '50%'],
  ['20', '20px'],
  ['', '16px'],
  [undefined, '16px'],
])('an icon of the size %j grows with the font scale', (size, length) => {
  expect(scaledLength(size)).toBe(`calc(${length} * var(--font-scale))`);
});
