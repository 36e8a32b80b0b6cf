import { CodedError } from '#shared/errors';
import { type JsonRecord, record } from '#shared/values';
import type { AppSettings } from './records.ts';
import { SETTINGS, type Setting } from './table.ts';

function isOfKind(value: unknown, kind: Setting['kind']): boolean {
  if (kind === 'list') return Array.isArray(value);
  if (kind === 'record') return value === null || record(value) !== undefined;
  return typeof value === kind;
}

/**
 * Stored settings without the members that a damage has left with a value of another type. What
 * this version does not know stays.
 */
export function soundSettings(stored: JsonRecord): AppSettings {
  const settings: Readonly<Record<string, Setting>> = SETTINGS;
  return Object.fromEntries(
    Object.entries(stored).filter(([name, value]) => {
      const setting = Object.hasOwn(settings, name) ? settings[name] : undefined;
      return !setting || isOfKind(value, setting.kind);
    }),
  );
}

function checkWrite(settings: JsonRecord, program: 'page' | 'main'): void {
  for (const [name, setting] of Object.entries<Setting>(SETTINGS)) {
    const { checkedBy = program, isValid, toStored } = setting;
    if (checkedBy !== program || !Object.hasOwn(settings, name)) continue;
    if (isValid?.(settings[name]) === false) {
      const code = name === 'defaultCommandShell' ? 'COMMAND_SHELL_INVALID' : 'INVALID_PARAMS';
      throw new CodedError(code, `${name} is invalid`);
    }
    const checked = toStored?.(settings[name]);
    if (checked?.ok === false) throw new CodedError('INVALID_ARGUMENT', checked.error);
    if (checked) settings[name] = checked.value;
  }
}

/**
 * Checks the members that are there, for the main process, and answers the same object. Fails with
 * a code and the name of the first wrong one. Proxy and speech settings are replaced by the form
 * that is stored.
 */
export function validateSettingsWrite<Settings>(settings: Settings): Settings {
  const fields = record(settings);
  if (fields) checkWrite(fields, 'main');
  return settings;
}

/** Checks what a page is about to send. Also replaces the network policy by its stored form. */
export function validatePageSettingsWrite<Settings extends Partial<AppSettings>>(
  settings: Settings,
): Settings {
  checkWrite(settings as JsonRecord, 'page');
  return settings;
}
