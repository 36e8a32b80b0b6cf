import { acceleratorKey, namedKey } from './key-names.ts';

/** The text of a key combination: modifiers in this order, then one key, such as "Mod+Shift+P". */
export const MODIFIER_ORDER = ['Mod', 'Ctrl', 'Alt', 'Shift'] as const;
const MODIFIERS: ReadonlySet<string> = new Set(MODIFIER_ORDER);

const FUNCTION_KEY = /^F(?:[1-9]|1[0-2])$/i;

export function normalizeKey(key: string): string | null {
  if (/^(?:[a-z]|\d)$/i.test(key) || FUNCTION_KEY.test(key)) return key.toUpperCase();
  return namedKey(key) ? key : null;
}

/** The one way to write a binding; null for anything that cannot be one. */
export function normalizeKeybinding(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const modifiers = value.split('+').filter(Boolean);
  const key = normalizeKey(modifiers.pop() ?? '');
  if (key === null || modifiers.some((name) => !MODIFIERS.has(name))) return null;
  return [...MODIFIER_ORDER.filter((name) => modifiers.includes(name)), key].join('+');
}

/** Whether the user may choose the binding: what one types with, also with Shift, stays free. */
export function isAllowedKeybinding(binding: unknown): boolean {
  const key = normalizeKeybinding(binding)?.replace(/^Shift\+/, '');
  return key !== undefined && (key.includes('+') || FUNCTION_KEY.test(key));
}

const RESERVED = ['Mod+A', 'Mod+C', 'Mod+V', 'Mod+X', 'Mod+Z', 'Mod+Shift+Z', 'Mod+R', 'Mod+Enter'];
const RESERVED_ON_MAC = [...RESERVED, 'Mod+Q', 'Mod+H', 'Mod+W'];
const RESERVED_ELSEWHERE = [...RESERVED, 'Mod+Y', 'Alt+F4'];

/** Whether the system or every text field already answers to the binding. */
export function isReservedKeybinding(binding: unknown, platform: string): boolean {
  const normal = normalizeKeybinding(binding);
  const reserved = platform === 'darwin' ? RESERVED_ON_MAC : RESERVED_ELSEWHERE;
  return normal !== null && reserved.includes(normal);
}

/** The binding for menus and global shortcuts; nothing when it does not normalise. */
export function keybindingToAccelerator(binding: unknown, platform: string): string | undefined {
  const modifiers: Record<string, string> = {
    Mod: platform === 'darwin' ? 'Command' : 'Control',
    Ctrl: 'Control',
  };
  return normalizeKeybinding(binding)
    ?.split('+')
    .map((part) => modifiers[part] ?? acceleratorKey(part))
    .join('+');
}
