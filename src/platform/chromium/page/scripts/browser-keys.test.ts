/*
 * Holds key combinations, written as text, against the predicate for Linux and for macOS. One list
 * of each platform must be taken whole, the other not at all.
 */
import { expect, it } from 'vitest';
import { createBrowserKeys } from './browser-keys.ts';

/**
 * The last part is the code, the rest are modifiers in any order: "Control+Shift+KeyC" gives KeyC
 * with control and shift true.
 */
const keysOf = (text: string) => {
  const names = text.split('+');
  return {
    code: names.at(-1) ?? '',
    control: names.includes('Control'),
    alt: names.includes('Alt'),
    meta: names.includes('Meta'),
    shift: names.includes('Shift'),
  };
};

// Alt+ArrowLeft is taken on Linux, where no Alt pattern names it, but passes on darwin, where Alt
// goes with any code.
it.each([
  {
    platform: 'linux',
    browsers: `Control+Shift+KeyC Control+Shift+Delete Control+Shift+KeyA Control+KeyT Control+KeyP
      Control+Tab Control+Shift+KeyI Control+Digit1 Control+PageDown Shift+Escape F1 F5 F12 Shift+F5
      Alt+ArrowLeft Alt+Home Alt+KeyF Alt+Shift+KeyI Control+F4`,
    others: `KeyA Shift+KeyA Escape Enter Shift+Enter Control+KeyC Control+Shift+KeyZ Control+Shift+KeyV
      Control+Delete Control+Shift+ArrowLeft Control+Enter Shift+Insert Alt+F4 Shift+F10`,
  },
  {
    platform: 'darwin',
    browsers: 'Meta+KeyT Meta+KeyQ Alt+Meta+KeyI Shift+Meta+KeyT Meta+BracketLeft Control+Tab F12',
    others: `Meta+KeyC Shift+Meta+KeyZ Alt+KeyL Alt+Shift+Digit7 Alt+ArrowLeft Control+KeyE Meta+KeyH
      Meta+ArrowUp Escape`,
  },
])('on $platform, leaves the browser nothing of its own', ({ platform, browsers, others }) => {
  const isBrowsers = createBrowserKeys(platform);
  // Keeps the texts themselves, so a failure shows which combinations differ.
  const taken = (list: string) => list.split(/\s+/).filter((text) => isBrowsers(keysOf(text)));
  expect(taken(browsers)).toEqual(browsers.split(/\s+/));
  expect(taken(others)).toEqual([]);
});
