import {
  isReservedKeybinding,
  KEYBOARD_SHORTCUTS,
  type KeybindingOverrides,
  keybindingsEquivalent,
  resolveKeybinding,
} from '#shared/keys';
import type { PluginSettingView } from '#shared/plugins';
import { type JsonRecord, readableJson, stringOf } from '#shared/values';

/** The content of the fields. Numbers and JSON are texts there. */
export type SettingValues = Readonly<Record<string, unknown>>;

function defaultOf(setting: PluginSettingView): unknown {
  if (setting.default !== undefined) return setting.default;
  if (setting.type === 'select') return setting.enum[0]?.value ?? '';
  return { boolean: false, number: 0, json: {}, string: '', shortcut: '' }[setting.type];
}

/** A value as the setting's field holds it. */
function fieldOf({ type }: PluginSettingView, value: unknown): unknown {
  if (type === 'json') return readableJson(value);
  return type === 'number' ? stringOf(value) : value;
}

/** The content of a field that nobody has set. */
export const defaultField = (setting: PluginSettingView) => fieldOf(setting, defaultOf(setting));

export const valuesOf = (settings: readonly PluginSettingView[]): SettingValues =>
  Object.fromEntries(
    settings.map((setting) => [setting.key, fieldOf(setting, setting.value ?? defaultOf(setting))]),
  );

/** The first setting whose keys the application, the system or another setting has. */
export function findTakenShortcut(
  settings: readonly PluginSettingView[],
  values: SettingValues,
  overrides: KeybindingOverrides,
  platform: string,
): string | undefined {
  const shortcuts = settings.filter(({ type }) => type === 'shortcut');
  const taken = shortcuts.find(({ key }) => {
    const binding = values[key];
    if (!binding) return false;
    const isSame = (other: unknown) => keybindingsEquivalent(other, binding);
    return (
      isReservedKeybinding(binding, platform) ||
      KEYBOARD_SHORTCUTS.some((own) => isSame(resolveKeybinding(own, overrides, platform))) ||
      shortcuts.some((other) => other.key !== key && isSame(values[other.key]))
    );
  });
  return taken?.key;
}

/** The values as they are stored, or the key of the JSON that can't be read. */
export function readValues(
  settings: readonly PluginSettingView[],
  values: SettingValues,
): { stored: JsonRecord } | { unreadable: string } {
  const stored: JsonRecord = {};
  for (const { key, type } of settings) {
    const value = values[key];
    try {
      if (type === 'json') stored[key] = JSON.parse(String(value));
      else if (type === 'number') stored[key] = Number(value);
      else stored[key] = value;
    } catch {
      return { unreadable: key };
    }
  }
  return { stored };
}
