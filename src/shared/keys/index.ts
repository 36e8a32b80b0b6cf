export {
  isAllowedKeybinding,
  isReservedKeybinding,
  keybindingToAccelerator,
  normalizeKeybinding,
} from './bindings.ts';
export { KEYS_BY_SIGN, keyOfAccelerator, namedKey } from './key-names.ts';
export {
  type KeyPress,
  keybindingDisplayParts,
  keybindingFromKeyboardEvent,
  keybindingsEquivalent,
  keyboardEventMatchesBinding,
} from './presses.ts';
export {
  defaultKeybinding,
  HOST_GLOBAL_SHORTCUT_IDS,
  KEYBOARD_SHORTCUTS,
  type KeybindingOverrides,
  type KeyboardShortcut,
  type KeyboardShortcutId,
  migrateKeybindingOverrides,
  resolveKeybinding,
} from './shortcuts.ts';
