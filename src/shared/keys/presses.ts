import { normalizeKey, normalizeKeybinding } from './bindings.ts';
import { keyCaption, keyOfCharacter } from './key-names.ts';

/** The facts of a keyboard event about the key. */
export interface KeyPress {
  /** The character or name that the press produces. */
  key: string;
  /** The physical key; empty when the system does not tell. */
  code?: string;
  metaKey: boolean;
  ctrlKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
}

const MODIFIER_KEY_NAMES: ReadonlySet<string> = new Set([
  'Alt',
  'AltGraph',
  'Control',
  'Meta',
  'Shift',
]);
const MODIFIER_CODE = /^(?:Alt|Control|Meta|Shift)(?:Left|Right)$/;

/**
 * The key of a press. Signs and Latin letters count as they are typed, since they lie elsewhere on each
 * keyboard; any other key by its place, so that shortcuts with letters also work in other scripts. With
 * Alt, keys type signs that nobody means.
 */
function keyFromKeyboardEvent({ key, code = '', altKey }: KeyPress) {
  if (MODIFIER_KEY_NAMES.has(key) || MODIFIER_CODE.test(code)) return null;
  const sign = keyOfCharacter(key);
  if (sign !== key && !altKey) return sign;
  if (/^[a-z]$/i.test(key)) return key.toUpperCase();
  const physical = /^(?:Key([A-Z])|Digit(\d))$/.exec(code);
  if (physical) return physical[1] ?? physical[2] ?? null;
  // A code is written as a key's name, letters and digits apart.
  if (code.length > 1 && normalizeKey(code) === code) return code;
  return normalizeKey(sign);
}

function bindingOf(event: KeyPress, platform: string, withShift: boolean): string | null {
  const key = keyFromKeyboardEvent(event);
  if (key === null) return null;
  const mac = platform === 'darwin';
  const modifiers = [
    (mac ? event.metaKey : event.ctrlKey) && 'Mod',
    mac && event.ctrlKey && 'Ctrl',
    event.altKey && 'Alt',
    withShift && 'Shift',
  ];
  return normalizeKeybinding([...modifiers.filter(Boolean), key].join('+'));
}

/** The binding that a press amounts to; null for a modifier alone and for keys without a name. */
export const keybindingFromKeyboardEvent = (event: KeyPress, platform: string): string | null =>
  bindingOf(event, platform, event.shiftKey);

/** Most keyboards type "+" with Shift on "=", so "Mod+Equal" answers to that press too. */
function shiftedEqualBinding(binding: string): string | null {
  return binding.endsWith('+Equal') && !binding.includes('+Shift+')
    ? binding.replace(/Equal$/, 'Shift+Equal')
    : null;
}

/** Many keyboards type "+", "." or digits only with Shift, which need not be part of the binding then. */
const isTypedWithShift = ({ key, altKey, shiftKey }: KeyPress) =>
  shiftKey && !altKey && key !== ' ' && (/^\d$/.test(key) || keyOfCharacter(key) !== key);

export function keyboardEventMatchesBinding(
  binding: unknown,
  event: KeyPress,
  platform: string,
): boolean {
  const wanted = normalizeKeybinding(binding);
  if (wanted === null) return false;
  return (
    wanted === bindingOf(event, platform, event.shiftKey) ||
    (isTypedWithShift(event) && wanted === bindingOf(event, platform, false))
  );
}

/** Whether one press could mean both. */
export function keybindingsEquivalent(first: unknown, second: unknown): boolean {
  const [left, right] = [normalizeKeybinding(first), normalizeKeybinding(second)];
  if (left === null || right === null) return false;
  return (
    left === right || shiftedEqualBinding(left) === right || shiftedEqualBinding(right) === left
  );
}

const MAC_MODIFIERS: Record<string, string> = { Mod: '⌘', Ctrl: '⌃', Alt: '⌥', Shift: '⇧' };
const OTHER_MODIFIERS: Record<string, string> = { Mod: 'Ctrl' };

/** The captions of a binding's key caps; none for what is no binding. */
export function keybindingDisplayParts(binding: unknown, platform: string): string[] {
  const modifiers = platform === 'darwin' ? MAC_MODIFIERS : OTHER_MODIFIERS;
  return (normalizeKeybinding(binding)?.split('+') ?? []).map(
    (part) => modifiers[part] ?? keyCaption(part),
  );
}
