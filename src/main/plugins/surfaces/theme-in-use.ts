import { readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Contributions, PluginTheme } from '#main/contributions';
import type { ApplicationAppearanceState, MainEvents } from '#main/core';
import { replaceFile } from '#node/files';
import type { InstalledPluginRecord } from '#shared/host';
import { record } from '#shared/values';
import type { AssetList, ThemeAssets } from './theme-assets.ts';

/** A plugin that starts again has its themes back by then. */
const PATIENCE_MS = 10_000;

export interface ThemeInUseOptions {
  dataDir: string;
  contributions: Contributions;
  assets: Pick<ThemeAssets, 'listOf' | 'restore'>;
  state: Pick<ApplicationAppearanceState, 'appThemePreference'>;
  events: Pick<MainEvents, 'plugins' | 'appearance'>;
}

/**
 * Keeps the theme that the user has chosen among those there are while its plugin is not: at the
 * start of the application, and between two runs of the plugin. So the window never changes its
 * colours to and fro.
 */
export interface ThemeInUse {
  /** The plugins that are about to start. */
  expect(plugins: readonly Pick<InstalledPluginRecord, 'id' | 'enabled'>[]): void;
  /** All plugins have started that could: without its own, the theme is gone. */
  settle(): void;
}

interface Kept {
  theme: PluginTheme;
  assets?: AssetList;
}

function readKept(path: string): Kept | undefined {
  try {
    const kept = JSON.parse(readFileSync(path, 'utf8'));
    return typeof record(kept?.theme)?.css === 'string' ? kept : undefined;
  } catch {
    return undefined;
  }
}

export function keepThemeInUse(options: ThemeInUseOptions): ThemeInUse {
  const { contributions, assets, state, events } = options;
  const path = join(options.dataDir, 'plugins', 'theme-in-use.json');
  /** Owns the entry that stands in for the plugin's. */
  const standIn = {};
  let kept = readKept(path);
  let isStandingIn = false;
  let timer: NodeJS.Timeout | undefined;
  let saving = Promise.resolve();
  let isSaveAwaited = false;

  function save(): void {
    if (isSaveAwaited) return;
    isSaveAwaited = true;
    saving = saving.then(() => {
      isSaveAwaited = false;
      const saved = kept ? replaceFile(path, JSON.stringify(kept), 0o600) : rm(path);
      // Without the file, the next start shows the theme a moment later.
      return saved.catch(() => {});
    });
  }

  function standInFor({ theme, assets: list }: Kept): void {
    isStandingIn = true;
    if (list) assets.restore(theme.pluginId, list);
    contributions.add('themes', standIn, theme);
  }

  function forget(): void {
    clearTimeout(timer);
    isStandingIn = false;
    kept = undefined;
    save();
    contributions.release(standIn);
  }

  function withdraw(): void {
    if (isStandingIn) forget();
  }

  function follow(): void {
    const chosen = contributions.find('themes', state.appThemePreference);
    const isPluginThere = kept && contributions.find('plugins', kept.theme.pluginId);
    if (chosen && chosen !== kept?.theme) {
      clearTimeout(timer);
      isStandingIn = false;
      kept = { theme: chosen, assets: assets.listOf(chosen.pluginId) };
      save();
    } else if (isPluginThere && (isStandingIn || !chosen)) {
      // The plugin has removed it, or the user has chosen another one.
      forget();
    } else if (!chosen && kept?.theme.id === state.appThemePreference) {
      standInFor(kept);
      timer = setTimeout(withdraw, PATIENCE_MS).unref();
    }
  }

  if (kept) standInFor(kept);
  contributions.onChange((kinds) => {
    if (kinds.includes('themes') || kinds.includes('plugins')) follow();
  });
  events.appearance.event(follow);
  events.plugins.event(({ reason, pluginId }) => {
    const isOff = reason === 'disable' || reason === 'uninstall';
    if (isOff && pluginId === kept?.theme.pluginId) withdraw();
  });

  return {
    expect(plugins) {
      const isExpected = plugins.some(({ id, enabled }) => enabled && id === kept?.theme.pluginId);
      if (!isExpected) withdraw();
    },
    settle: withdraw,
  };
}
