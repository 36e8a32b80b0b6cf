import process from 'node:process';
import { isDeepStrictEqual } from 'node:util';
import type { ApplicationAppearanceState } from '#main/core';
import type { KeyCombination } from '#platform';
import { KEYBOARD_SHORTCUTS, type KeyboardShortcutId, resolveKeybinding } from '#shared/keys';

function pressOf(binding: string): KeyCombination {
  const parts = binding.split('+');
  const key = parts.pop() ?? '';
  const isMac = process.platform === 'darwin';
  const prefix = /^[A-Z]$/.test(key) ? 'Key' : /^\d$/.test(key) ? 'Digit' : '';
  return {
    code: prefix + key,
    alt: parts.includes('Alt'),
    control: parts.includes('Ctrl') || (!isMac && parts.includes('Mod')),
    meta: isMac && parts.includes('Mod'),
    shift: parts.includes('Shift'),
  };
}

/** Leads out of such a page: the window then has the keyboard, where it was left. */
const WAY_BACK = 'F6';

/**
 * The keys that mean the same everywhere in the window, also while a page laid into it has the
 * keyboard. Keys without a modifier belong to who types.
 */
export function windowKeys({
  keybindings,
  pluginKeybindings,
}: Pick<ApplicationAppearanceState, 'keybindings' | 'pluginKeybindings'>): KeyCombination[] {
  const bindings = KEYBOARD_SHORTCUTS.map((shortcut) =>
    resolveKeybinding(shortcut, keybindings, process.platform),
  );
  return [...bindings, ...pluginKeybindings, 'Mod+Q', WAY_BACK]
    .filter((binding) => binding !== null && /\+|^F\d/.test(binding))
    .map((binding) => pressOf(String(binding)));
}

/** Shortcuts that change only how the window looks. */
const LOOKS: readonly KeyboardShortcutId[] = [
  'toggleSidebar',
  'resetZoom',
  'zoomIn',
  'zoomOut',
  'toggleFullScreen',
];

/** Whether the page that has passed the key on to the window keeps the keyboard. */
export function leavesKeyboard(
  key: KeyCombination,
  { keybindings }: Pick<ApplicationAppearanceState, 'keybindings'>,
): boolean {
  return KEYBOARD_SHORTCUTS.filter(({ id }) => LOOKS.includes(id)).some((shortcut) => {
    const binding = resolveKeybinding(shortcut, keybindings, process.platform);
    return binding !== null && isDeepStrictEqual(pressOf(binding), key);
  });
}
