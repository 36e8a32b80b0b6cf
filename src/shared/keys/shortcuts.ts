import { record } from '#shared/values';
import { isAllowedKeybinding, normalizeKeybinding } from './bindings.ts';

export interface KeyboardShortcut {
  id: string;
  group: 'navigation' | 'agent' | 'window';
  defaultBinding: string;
  macDefaultBinding?: string;
}

/** Shortcut id to binding; null for a shortcut that the user switched off. */
export type KeybindingOverrides = Record<string, string | null>;

/** Every shortcut that the user can change. */
export const KEYBOARD_SHORTCUTS = [
  { id: 'navigateBack', group: 'navigation', defaultBinding: 'Mod+BracketLeft' },
  { id: 'navigateForward', group: 'navigation', defaultBinding: 'Mod+BracketRight' },
  { id: 'newTask', group: 'navigation', defaultBinding: 'Mod+N' },
  { id: 'openProject', group: 'navigation', defaultBinding: 'Mod+O' },
  { id: 'openSettings', group: 'navigation', defaultBinding: 'Mod+Comma' },
  { id: 'openSearch', group: 'navigation', defaultBinding: 'Mod+K' },
  { id: 'openCommandPalette', group: 'navigation', defaultBinding: 'Mod+Shift+P' },
  { id: 'openPluginLauncher', group: 'navigation', defaultBinding: 'Alt+Space' },
  { id: 'toggleSidebar', group: 'navigation', defaultBinding: 'Mod+B' },
  { id: 'openWorkPanel', group: 'navigation', defaultBinding: 'Mod+J' },
  { id: 'abort', group: 'agent', defaultBinding: 'Mod+Period' },
  { id: 'toggleWindow', group: 'window', defaultBinding: 'Alt+Shift+W' },
  { id: 'resetZoom', group: 'window', defaultBinding: 'Mod+0' },
  { id: 'zoomIn', group: 'window', defaultBinding: 'Mod+Equal' },
  { id: 'zoomOut', group: 'window', defaultBinding: 'Mod+Minus' },
  {
    id: 'toggleFullScreen',
    group: 'window',
    defaultBinding: 'F11',
    macDefaultBinding: 'Mod+Ctrl+F',
  },
  { id: 'voiceToggle', group: 'agent', defaultBinding: 'Mod+Shift+V' },
  { id: 'voiceCancel', group: 'agent', defaultBinding: 'Escape' },
] as const satisfies readonly KeyboardShortcut[];

/** The shortcuts that work in other applications, too. */
export const HOST_GLOBAL_SHORTCUT_IDS: readonly string[] = ['openPluginLauncher', 'toggleWindow'];

export type KeyboardShortcutId = (typeof KEYBOARD_SHORTCUTS)[number]['id'];

export function defaultKeybinding(shortcut: KeyboardShortcut, platform: string): string {
  return (platform === 'darwin' && shortcut.macDefaultBinding) || shortcut.defaultBinding;
}

/** The binding in force; null when the user switched the shortcut off. */
export function resolveKeybinding(
  shortcut: KeyboardShortcut,
  overrides: KeybindingOverrides | undefined,
  platform: string,
): string | null {
  const override =
    overrides && Object.hasOwn(overrides, shortcut.id) ? overrides[shortcut.id] : undefined;
  if (override === null) return null;
  // Older versions stored keys that one types with.
  const isUsed = isAllowedKeybinding(override);
  return (isUsed && normalizeKeybinding(override)) || defaultKeybinding(shortcut, platform);
}

/** Two shortcuts of older versions that "toggleWindow" took over, the first to ask first. */
const RETIRED_WINDOW_SHORTCUTS = [
  { id: 'closeWindow', defaultBinding: 'Mod+W' },
  { id: 'summonWindow', defaultBinding: 'Mod+Shift+W' },
];
const TOGGLE_DEFAULT = 'Alt+Shift+W';
/** What "toggleWindow" had as its default in older versions. */
const SUPERSEDED_TOGGLE_DEFAULTS: readonly string[] = ['Mod+W'];

/** Whether the user chose this for the toggle, rather than an older version. */
function carriesToggleIntent(value: unknown): boolean {
  if (value === null) return true;
  const binding = normalizeKeybinding(value);
  if (binding === null || binding === TOGGLE_DEFAULT) return false;
  return !SUPERSEDED_TOGGLE_DEFAULTS.includes(binding);
}

/** The binding that the toggle inherits from the retired shortcuts; null for "off", or nothing. */
function inheritedToggleBinding(overrides: Record<string, unknown>): string | null | undefined {
  const retired = RETIRED_WINDOW_SHORTCUTS.filter(({ id }) => Object.hasOwn(overrides, id));
  for (const { id, defaultBinding } of retired) {
    const binding = normalizeKeybinding(overrides[id]);
    if (binding !== null && binding !== defaultBinding) return binding;
  }
  return retired.some(({ id }) => overrides[id] === null) ? null : undefined;
}

/** Stored overrides as this version reads them; nothing when none are left. */
export function migrateKeybindingOverrides(stored: unknown): KeybindingOverrides | undefined {
  const overrides = record(stored);
  if (!overrides) return undefined;
  const isRetired = (id: string) => RETIRED_WINDOW_SHORTCUTS.some((retired) => retired.id === id);
  const kept = Object.entries(overrides).filter(
    ([id, value]) =>
      value !== undefined &&
      !isRetired(id) &&
      (id !== 'toggleWindow' || carriesToggleIntent(value)),
  );
  if (!kept.some(([id]) => id === 'toggleWindow')) {
    const inherited = inheritedToggleBinding(overrides);
    if (inherited !== undefined && carriesToggleIntent(inherited)) {
      kept.push(['toggleWindow', inherited]);
    }
  }
  return kept.length > 0 ? (Object.fromEntries(kept) as KeybindingOverrides) : undefined;
}
