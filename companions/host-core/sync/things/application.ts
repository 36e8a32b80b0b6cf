import type { Database } from 'better-sqlite3';
import {
  type AppSettings,
  soundSettings,
  validatePageSettingsWrite,
  validateSettingsWrite,
} from '#shared/settings';
import { type Json, record } from '#shared/values';
import { readStoredJson } from '../../database/stored-json.ts';
import type { Members } from '../record.ts';
import { OWN, type Standing, type StoredThings } from './things.ts';

/**
 * The way of each setting to other devices. "asks" waits there for the user; "own" stays on this
 * device; "instructions" go with those.
 */
const SETTINGS: Record<keyof AppSettings, 'goes' | 'asks' | 'own' | 'instructions'> = {
  language: 'goes',
  theme: 'goes',
  palette: 'goes',
  fontFamily: 'goes',
  fontScale: 'goes',
  fontSize: 'own',
  chatContentMaxWidth: 'goes',
  keybindings: 'goes',
  developerMode: 'goes',
  preventScreenSleep: 'goes',
  keepAwakeWhileRunning: 'goes',
  updatePreference: 'goes',
  lastNotifiedUpdateVersion: 'own',
  networkProxy: 'own',
  networkPolicy: 'asks',
  defaultCommandShell: 'own',
  infiniteProviderRetry: 'goes',
  enterToSend: 'goes',
  smoothStreaming: 'goes',
  largePasteThreshold: 'goes',
  linkOpenTarget: 'goes',
  thinkingDisplayMode: 'goes',
  contextUsageDisplay: 'goes',
  onboardingDismissed: 'own',
  // The provider of the account is another one on each device, and a model goes with its provider.
  defaultProviderId: 'own',
  defaultModelId: 'own',
  promptEnhancementProviderId: 'own',
  promptEnhancementModelId: 'own',
  imageGeneration: 'own',
  imageGenerationModels: 'own',
  speech: 'own',
  defaultMode: 'goes',
  defaultThinkingLevel: 'goes',
  defaultPermissionMode: 'asks',
  promptEnhancementThinkingLevel: 'goes',
  promptEnhancementCustomTemplate: 'instructions',
  promptEnhancementUserTemplate: 'instructions',
  pluginMarketSource: 'asks',
  pluginMarketCustomUrl: 'asks',
  voice: 'own',
};

const PREFIX = 'setting:';
/** These are many things in one: each of their members merges by itself. */
const IN_PARTS: ReadonlySet<string> = new Set(['keybindings'] satisfies (keyof AppSettings)[]);

/** Settings that are rows of their own, checked like those that the user writes. */
export function settingRows(database: Database) {
  const find = database
    .prepare<[string], string>('SELECT value FROM settings WHERE name = ?')
    .pluck();
  const put = database.prepare<[string, string]>(
    'INSERT INTO settings (name, value) VALUES (?, ?) ON CONFLICT DO UPDATE SET value = excluded.value',
  );
  const remove = database.prepare<[string]>('DELETE FROM settings WHERE name = ?');
  return {
    read(name: string): Json | undefined {
      const text = find.get(name);
      const value = text === undefined ? undefined : readStoredJson(`setting ${name}`, text);
      return soundSettings({ [name]: value })[name as keyof AppSettings] as Json | undefined;
    },
    write(name: string, value: Json | undefined): void {
      if (value === undefined) {
        remove.run(name);
        return;
      }
      const wanted = soundSettings({ [name]: value });
      const checked = validatePageSettingsWrite(validateSettingsWrite(wanted));
      if (!(name in checked)) throw new Error(`${name} has another type`);
      put.run(name, JSON.stringify(checked[name as keyof AppSettings]));
    },
  };
}

/** The user's preferences. */
export function applicationThings(database: Database): StoredThings {
  const rows = settingRows(database);
  const names = Object.entries(SETTINGS).flatMap(([name, fate]) =>
    fate === 'goes' || fate === 'asks' ? [name] : [],
  );
  const nameOf = (key: string) => key.slice(PREFIX.length);

  /** A preference that was left alone is one, too: taking a value back is a change like others. */
  function look(key: string): Standing {
    const name = nameOf(key);
    // A setting that used to travel stays as it is for devices with an older version.
    if (!names.includes(name)) return OWN;
    const value = rows.read(name);
    if (value === undefined) return { is: 'here', members: {} };
    const members = IN_PARTS.has(name) ? (record(value) as Members | undefined) : { value };
    return { is: 'here', members: members ?? {} };
  }

  return {
    isStored: true,
    lacks: () => undefined,
    mayYield: () => true,
    label: (key, values) => `${nameOf(key)}: ${JSON.stringify(values.value ?? values)}`,
    facts: (key, { value = null }) => ({ setting: { name: nameOf(key), value } }),
    guarded: (wanted, _now, key) =>
      SETTINGS[nameOf(key) as keyof AppSettings] === 'asks' ? Object.keys(wanted) : [],
    read: () => names.map((name) => [PREFIX + name, look(PREFIX + name)]),
    look,
    write(key, wanted) {
      const name = nameOf(key);
      if (!names.includes(name)) return;
      rows.write(name, IN_PARTS.has(name) ? wanted : wanted?.value);
    },
  };
}
