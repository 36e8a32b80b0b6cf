import {
  defaultKeybinding,
  isAllowedKeybinding,
  isReservedKeybinding,
  KEYBOARD_SHORTCUTS,
  type KeybindingOverrides,
  type KeyboardShortcut,
  keybindingsEquivalent,
  resolveKeybinding,
} from '#shared/keys';
import type { TextKey } from '#shared/texts';

/** Why nobody can choose the keys; nothing when they may be free. */
export function bindingProblem(binding: string | null, platform: string): TextKey | undefined {
  if (!binding || !isAllowedKeybinding(binding)) return 'settings.shortcutRequiresModifier';
  return isReservedKeybinding(binding, platform) ? 'settings.shortcutReserved' : undefined;
}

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

/** The shortcut of the application that has the keys now. */
export const findHolder = (
  binding: string | null,
  current: KeybindingOverrides,
  platform: string,
  except?: string,
) =>
  KEYBOARD_SHORTCUTS.find(
    (one) =>
      one.id !== except &&
      keybindingsEquivalent(resolveKeybinding(one, current, platform), binding),
  );

/** The shortcut whose keys the changed one would take. */
export const findConflict = (
  shortcut: KeyboardShortcut,
  next: KeybindingOverrides,
  current: KeybindingOverrides,
  platform: string,
) => findHolder(resolveKeybinding(shortcut, next, platform), current, platform, shortcut.id);
