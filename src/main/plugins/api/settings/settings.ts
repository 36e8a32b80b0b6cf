/*
 * Gives plugins and the user access to the same stored settings. A plugin may store keys that it
 * never declared, while the user's changes are checked against the manifest first and told to the
 * plugin afterwards. Both ways end in `merge`, which works inside the file's queue. The values of
 * theme variables share the file under a key of their own: `valuesOf` takes it out of what plugins
 * and the user see, and only the two theme methods read or change it.
 */
import { mkdir } from 'node:fs/promises';
import type { PluginSettingContribution, PluginSettingView } from '#shared/plugins';
import { type JsonRecord, record } from '#shared/values';
import type { LoadedPlugin } from '../../process/loaded-plugin.ts';
import { invalid } from '../api-error.ts';
import type { Handlers } from '../handler.ts';
import { validateSettingValue } from './setting-values.ts';
import { createSettingsFiles } from './settings-file.ts';

/** Beside the settings, the file has the values of the themes' variables, by the themes' ids. */
const THEME_VARIABLES_SETTINGS_KEY = '__wexa_themeVariables';

/** The settings of plugins, kept in the plugins' own folders. */
export interface PluginSettings {
  handlers: Handlers<'plugin'>;
  /** The values as the plugin reads them. */
  read(run: LoadedPlugin): Promise<JsonRecord>;
  /** The declared settings with their current values, as the user edits them. */
  getPluginSettings(run: LoadedPlugin): Promise<PluginSettingView[]>;
  /** Takes all of the user's changes or none, and tells the plugin. */
  setPluginSettings(run: LoadedPlugin, changes: unknown): Promise<PluginSettingView[]>;
  /** The stored values of one theme's variables, unchecked. */
  readThemeVariableValues(run: LoadedPlugin, themeId: string): Promise<JsonRecord>;
  changeThemeVariableValues(run: LoadedPlugin, themeId: string, values: JsonRecord): Promise<void>;
}

const declared = (run: LoadedPlugin): PluginSettingContribution[] =>
  run.manifest.contributes?.settings ?? [];

/** The settings as the plugin knows them: what is stored, and else the defaults. */
function valuesOf(run: LoadedPlugin, stored: JsonRecord): JsonRecord {
  // Stored values are spread last and so win over defaults. Stored keys that the manifest doesn't
  // declare stay in.
  const { [THEME_VARIABLES_SETTINGS_KEY]: _, ...own } = stored;
  const defaults = declared(run).filter((setting) => setting.default !== undefined);
  return { ...Object.fromEntries(defaults.map(({ key, default: value }) => [key, value])), ...own };
}

/**
 * Undeclared keys are left out here. A stored null counts as no value and shows the default.
 */
const settingsView = (run: LoadedPlugin, values: JsonRecord): PluginSettingView[] =>
  declared(run).map((setting) => ({
    ...setting,
    scope: 'plugin',
    value: values[setting.key] ?? setting.default,
  }));

export function createPluginSettings(platform: string = process.platform): PluginSettings {
  // The queue of edits belongs to this object: a second one for the same plugins would not wait
  // for the edits of the first.
  const files = createSettingsFiles();

  async function merge(run: LoadedPlugin, changes: JsonRecord): Promise<JsonRecord> {
    let next: JsonRecord = {};
    await files.edit(run, (stored) => {
      // The inner call fills in defaults, the outer one drops the theme key in case `changes`
      // brought it. Defaults are thus stored with the first change: with a default of 'calm' for
      // `word`, an empty file and `{ size: 1 }` give `{ word: 'calm', size: 1 }`.
      next = valuesOf(run, { ...valuesOf(run, stored), ...changes });
      // The file is replaced whole, so the theme values must be put back from what was stored.
      const { [THEME_VARIABLES_SETTINGS_KEY]: themeValues } = stored;
      return themeValues === undefined
        ? next
        : { ...next, [THEME_VARIABLES_SETTINGS_KEY]: themeValues };
    });
    return next;
  }

  function requireRecord(changes: unknown): JsonRecord {
    const fields = record(changes);
    if (fields) return fields;
    throw invalid('plugin settings must be an object');
  }

  const read = async (run: LoadedPlugin) => valuesOf(run, await files.read(run));

  return {
    read,
    handlers: {
      'plugin.getDataPath': async ({ run }) => {
        await mkdir(run.dataDir, { recursive: true });
        return run.dataDir;
      },
      'plugin.getSettings': ({ run }) => read(run),
      'plugin.setSettings': async ({ run }, changes) => {
        await merge(run, requireRecord(changes));
      },
    },

    getPluginSettings: async (run) => settingsView(run, await read(run)),

    async setPluginSettings(run, given) {
      const changes = requireRecord(given);
      // All changes are checked before `merge` starts, so a bad one throws while the file is still
      // untouched.
      for (const [key, value] of Object.entries(changes)) {
        const setting = declared(run).find((one) => one.key === key);
        if (!setting) throw invalid(`unknown plugin setting: ${key}`);
        const error = validateSettingValue(setting, value, platform);
        if (error) throw invalid(`setting ${key} ${error}`);
      }
      const next = await merge(run, changes);
      // Told only once the file is written, and with all values, not just the changed ones.
      run.tell('plugin:settingsChanged', next);
      return settingsView(run, next);
    },

    async readThemeVariableValues(run, themeId) {
      const { [THEME_VARIABLES_SETTINGS_KEY]: values } = await files.read(run);
      return record(record(values)?.[themeId]) ?? {};
    },
    changeThemeVariableValues: (run, themeId, values) =>
      files.edit(run, (stored) => {
        // Both levels may be absent, and spreading undefined adds nothing. New values go over the
        // theme's old ones: `{ '--gap': 3 }` followed by `{ '--edge': 1 }` keeps both, and other
        // themes stay as they were.
        const before = record(stored[THEME_VARIABLES_SETTINGS_KEY]);
        const theme = { ...record(before?.[themeId]), ...values };
        return { ...stored, [THEME_VARIABLES_SETTINGS_KEY]: { ...before, [themeId]: theme } };
      }),
  };
}
