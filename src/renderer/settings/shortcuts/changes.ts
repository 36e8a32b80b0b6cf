import {
  defaultKeybinding,
  KEYBOARD_SHORTCUTS,
  type KeybindingOverrides,
  type KeyboardShortcut,
  keybindingsEquivalent,
  resolveKeybinding,
} from '#shared/keys';

/** The overrides with another binding for one shortcut; its default leaves no trace. */
export function withBinding(
  overrides: KeybindingOverrides,
  shortcut: KeyboardShortcut,
  binding: string | null | undefined,
  platform: string,
): KeybindingOverrides {
  const { [shortcut.id]: _, ...others } = overrides;
  const isDefault = binding === undefined || binding === defaultKeybinding(shortcut, platform);
  return isDefault ? others : { ...others, [shortcut.id]: binding };
}

/** The shortcut whose keys the changed one would take. */
export function findConflict(
  shortcut: KeyboardShortcut,
  next: KeybindingOverrides,
  current: KeybindingOverrides,
  platform: string,
) {
  const wanted = resolveKeybinding(shortcut, next, platform);
  return KEYBOARD_SHORTCUTS.find(
    (other) =>
      other.id !== shortcut.id &&
      keybindingsEquivalent(resolveKeybinding(other, current, platform), wanted),
  );
}
