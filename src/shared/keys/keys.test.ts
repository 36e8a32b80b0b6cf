/*
 * Tables of cases for key bindings, from their written form to the presses that trigger them. Most
 * functions under test normalise a binding first, so the first table is the ground for the later
 * ones. Presses are written as short texts, which `press` turns into event facts. Platforms are
 * passed as arguments, so the cases do not depend on the machine that runs them.
 */
import { expect, it } from 'vitest';
import {
  isAllowedKeybinding,
  isReservedKeybinding,
  KEYBOARD_SHORTCUTS,
  type KeyPress,
  keybindingDisplayParts,
  keybindingFromKeyboardEvent,
  keybindingsEquivalent,
  keybindingToAccelerator,
  keyboardEventMatchesBinding,
  migrateKeybindingOverrides,
  normalizeKeybinding,
  resolveKeybinding,
} from './index.ts';

// Modifiers and named keys must match in case, while letters and F keys are put in upper case.
// "Mod++" splits into "Mod" and two empty parts, which are dropped; "Mod" is then taken for the
// key, and is none.
it.each([
  ['Shift+Mod+k', 'Mod+Shift+K'],
  ['Alt+Alt+ArrowUp', 'Alt+ArrowUp'],
  ['Mod+f5', 'Mod+F5'],
  ['shift+mod+k', null],
  ['Mod++', null],
  ['Mod+enter', null],
  ['Escape', 'Escape'],
  ['F13', null],
  ['', null],
  [5, null],
])('%j is written as %j', (value, binding) => {
  expect(normalizeKeybinding(value)).toBe(binding);
});

// Only a leading "Shift+" is taken off before the check: "Shift+F5" leaves "F5", which may stand
// alone, and "Shift+K" leaves a bare letter.
it.each([
  ['F5', true],
  ['K', false],
  ['Escape', false],
  ['Shift+K', false],
  ['Shift+Enter', false],
  ['Shift+F5', true],
  ['Alt+Shift+K', true],
])('%s may be chosen: %s', (binding, allowed) => {
  expect(isAllowedKeybinding(binding)).toBe(allowed);
});

it.each([
  ['Alt+F4', false, true],
  ['Mod+W', true, false],
  ['Shift+Mod+z', true, true],
  ['Mod+K', false, false],
])('%s is reserved on a Mac: %s, elsewhere: %s', (binding, mac, elsewhere) => {
  expect(isReservedKeybinding(binding, 'darwin')).toBe(mac);
  expect(isReservedKeybinding(binding, 'linux')).toBe(elsewhere);
});

// Elsewhere than on a Mac, Mod and Ctrl both become Control, hence the doubled name.
it.each([
  ['Mod+Shift+P', 'Command+Shift+P', 'Control+Shift+P'],
  ['Mod+Ctrl+Equal', 'Command+Control+Plus', 'Control+Control+Plus'],
  ['Alt+Space', 'Alt+Space', 'Alt+Space'],
  ['Escape', 'Escape', 'Escape'],
])('%s is the accelerator %s on a Mac and %s elsewhere', (binding, mac, elsewhere) => {
  expect(keybindingToAccelerator(binding, 'darwin')).toBe(mac);
  expect(keybindingToAccelerator(binding, 'win32')).toBe(elsewhere);
});

// An override that does not normalise, or that the user may not choose, gives way to the default.
// Null is a choice of its own: no binding at all.
it.each([
  ['newTask', { newTask: 'Mod+shift+n' }, 'linux', 'Mod+N'],
  ['newTask', { newTask: 'Shift+Mod+n' }, 'linux', 'Mod+Shift+N'],
  ['newTask', { newTask: 'Shift+N' }, 'linux', 'Mod+N'],
  ['newTask', { newTask: null }, 'linux', null],
  ['toggleFullScreen', undefined, 'darwin', 'Mod+Ctrl+F'],
  ['toggleFullScreen', undefined, 'win32', 'F11'],
  ['voiceCancel', {}, 'linux', 'Escape'],
])('%s with %j on %s is %s', (id, overrides, platform, binding) => {
  const shortcut = KEYBOARD_SHORTCUTS.find((row) => row.id === id) ?? KEYBOARD_SHORTCUTS[0];
  expect(resolveKeybinding(shortcut, overrides as never, platform)).toBe(binding);
});

// Bindings under `closeWindow` and `summonWindow` move to `toggleWindow`. In these rows a binding
// of W with modifiers is dropped, and a null from `closeWindow` stands only if no other binding is
// left. When nothing remains, the result is undefined, not an empty record.
it.each([
  ['no record', undefined],
  [{ closeWindow: 'Mod+Shift+K' }, { toggleWindow: 'Mod+Shift+K' }],
  [{ toggleWindow: 'Mod+W', summonWindow: 'Mod+Alt+S' }, { toggleWindow: 'Mod+Alt+S' }],
  [{ toggleWindow: 'Alt+Shift+W' }, undefined],
  [{ toggleWindow: 'Alt+Shift+W', newTask: 'F2' }, { newTask: 'F2' }],
  [{ toggleWindow: null }, { toggleWindow: null }],
  [{ closeWindow: null, summonWindow: 'Mod+Shift+W' }, { toggleWindow: null }],
  [{ closeWindow: null, summonWindow: 'Mod+Shift+S' }, { toggleWindow: 'Mod+Shift+S' }],
  [{ closeWindow: 'Mod+W' }, undefined],
  [{ summonWindow: 'Mod+W' }, undefined],
  [{ other: 'kept as it is', newTask: undefined }, { other: 'kept as it is' }],
])('the stored overrides %j become %j', (stored, overrides) => {
  expect(migrateKeybindingOverrides(stored)).toEqual(overrides);
});

/** "meta ctrl KeyK k": the modifiers held, the code ("-" for none) and the character. */
function press(text: string): KeyPress {
  const words = text.split(' ');
  // Read from the end, since the number of modifiers varies: first the character, then the code,
  // and what is left are modifiers.
  const key = words.pop() ?? '';
  const code = words.pop()?.replace('-', '');
  const [metaKey, ctrlKey, altKey, shiftKey] = ['meta', 'ctrl', 'alt', 'shift'].map((name) =>
    words.includes(name),
  ) as [boolean, boolean, boolean, boolean];
  return { key, code, metaKey, ctrlKey, altKey, shiftKey };
}

// A typed sign or Latin letter wins over the place of the key, so KeyQ typing "a" gives A, while
// "я" falls back to KeyZ. With Alt, signs are passed over: "[" on Digit5 gives 5. Meta is ignored
// outside of a Mac.
it.each([
  ['linux', 'ctrl KeyK k', 'Mod+K'],
  ['linux', 'meta KeyK k', 'K'],
  ['darwin', 'meta ctrl KeyF f', 'Mod+Ctrl+F'],
  ['linux', 'ctrl KeyQ a', 'Mod+A'],
  ['linux', 'ctrl KeyZ я', 'Mod+Z'],
  ['linux', 'alt shift Digit1 !', 'Alt+Shift+1'],
  ['linux', 'ctrl Semicolon ö', 'Mod+Semicolon'],
  ['linux', 'ctrl - +', 'Mod+Equal'],
  // German, Turkish and French keyboards.
  ['linux', 'ctrl BracketRight +', 'Mod+Equal'],
  ['linux', 'ctrl shift Digit4 +', 'Mod+Shift+Equal'],
  ['linux', 'ctrl Slash -', 'Mod+Minus'],
  ['linux', 'ctrl KeyM ,', 'Mod+Comma'],
  ['darwin', 'meta alt Digit5 [', 'Mod+Alt+5'],
  ['linux', 'F13 F13', null],
  ['linux', 'shift ShiftLeft Shift', null],
  ['linux', 'Escape Escape', 'Escape'],
])('on %s a press of %s is %s', (platform, event, binding) => {
  expect(keybindingFromKeyboardEvent(press(event), platform)).toBe(binding);
});

// Shift may be left out of the comparison only when the press types a digit or a known sign. "_"
// is neither, so that press stays "Mod+Shift+Minus" and does not match.
it.each([
  ['Mod+Equal', 'ctrl shift Equal +', true],
  ['Mod+Shift+Equal', 'ctrl Equal =', false],
  // French and Swiss keyboards.
  ['Mod+Period', 'ctrl shift Comma .', true],
  ['Mod+0', 'ctrl shift Digit0 0', true],
  ['Mod+Minus', 'ctrl shift Minus _', false],
  ['Shift+Mod+P', 'ctrl shift KeyP P', true],
  ['Escape', 'Escape Escape', true],
])('%s answers to a press of %s: %s', (binding, event, matches) => {
  expect(keyboardEventMatchesBinding(binding, press(event), 'linux')).toBe(matches);
});

// Without another modifier, "Equal" has no shifted twin, so the third pair stays apart.
it.each([
  ['Mod+Equal', 'Mod+Shift+Equal', true],
  ['Mod+Shift+Equal', 'Mod+Equal', true],
  ['Equal', 'Shift+Equal', false],
  ['Escape', 'Escape', true],
])('%s and %s collide: %s', (first, second, collide) => {
  expect(keybindingsEquivalent(first, second)).toBe(collide);
});

it.each([
  ['Shift+Mod+P', 'win32', ['Ctrl', 'Shift', 'P']],
  ['Mod+Shift+P', 'darwin', ['⌘', '⇧', 'P']],
  ['Alt+ArrowUp', 'linux', ['Alt', '↑']],
  ['Escape', 'linux', ['Escape']],
])('%s on %s is shown as %j', (binding, platform, parts) => {
  expect(keybindingDisplayParts(binding, platform)).toEqual(parts);
});
