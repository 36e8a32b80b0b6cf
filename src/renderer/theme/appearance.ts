import type { PluginTheme } from '#shared/ipc';
import {
  DEFAULT_PALETTE_ID,
  isPaletteId,
  isThemeColorScheme,
  type PaletteId,
  paletteWindowBackground,
  resolveFontScale,
  type ThemeColorScheme,
} from '#shared/settings';
import { record } from '#shared/values';
import { showPluginTheme } from './plugin-theme.ts';

export interface AppearanceSettings {
  theme?: string;
  palette?: string;
  fontFamily?: string;
  fontScale?: number;
  fontSize?: number;
}

/** The theme that follows from the settings. */
export interface ThemeChoice {
  /** The colour scheme; the system's when there is none. */
  scheme?: ThemeColorScheme | undefined;
  /** A palette other than the default. */
  palette?: PaletteId | undefined;
  pluginTheme?: PluginTheme | undefined;
}

/** A theme of a plugin that is gone falls back to the system's scheme. */
export function chosenTheme(
  { theme, palette }: AppearanceSettings,
  pluginThemes: readonly PluginTheme[],
): ThemeChoice {
  const pluginTheme = pluginThemes.find(({ id }) => id === theme);
  if (pluginTheme) return { scheme: pluginTheme.base, pluginTheme };
  const isOther = isPaletteId(palette) && palette !== DEFAULT_PALETTE_ID;
  return {
    scheme: isThemeColorScheme(theme) ? theme : undefined,
    palette: isOther ? palette : undefined,
  };
}

/** The window's colour behind its page; nothing for the built-in one. */
export function windowBackground(
  { palette, pluginTheme }: ThemeChoice,
  scheme: ThemeColorScheme,
): string | undefined {
  if (pluginTheme) return pluginTheme.windowBackground?.[scheme];
  return palette && paletteWindowBackground(palette, scheme);
}

const REMEMBERED_KEY = 'wexa-desktop.appearance';

interface RememberedAppearance extends AppearanceSettings {
  /** As the plugin gave it last: the plugin starts after the window. */
  pluginTheme?: PluginTheme;
}

/**
 * The appearance that the page had when it was last open. Settings come late, from another process:
 * until then the page shows itself as it was.
 */
export function rememberedAppearance(): RememberedAppearance {
  try {
    return record(JSON.parse(localStorage.getItem(REMEMBERED_KEY) ?? '')) ?? {};
  } catch {
    return {};
  }
}

export function rememberAppearance(
  settings: AppearanceSettings,
  pluginThemes: readonly PluginTheme[],
): void {
  const { scheme, palette, pluginTheme } = chosenTheme(settings, pluginThemes);
  const { fontFamily } = settings;
  const seen: { [Key in keyof RememberedAppearance]: RememberedAppearance[Key] | undefined } = {
    theme: pluginTheme?.id ?? scheme,
    palette,
    fontFamily,
    fontScale: resolveFontScale(settings),
    pluginTheme,
  };
  try {
    localStorage.setItem(REMEMBERED_KEY, JSON.stringify(seen));
  } catch {
    // The browser keeps nothing: the next start begins with the system's scheme.
  }
}

/** The page's own colour, for themes that name none for the window: it shows where the window grows. */
function paperColor(): string | undefined {
  const { backgroundColor } = getComputedStyle(document.documentElement);
  const parts = /^rgb\((\d+), (\d+), (\d+)\)$/.exec(backgroundColor)?.slice(1);
  return parts && `#${parts.map((part) => Number(part).toString(16).padStart(2, '0')).join('')}`;
}

const PREFERS_LIGHT = '(prefers-color-scheme: light)';

/**
 * Shows the theme and the palette of the settings, and tells the window what to paint behind them.
 * What follows the system goes on doing so until the returned function is called.
 */
export function showTheme(
  settings: AppearanceSettings,
  pluginThemes: readonly PluginTheme[],
  paintWindow: (background: { theme: ThemeColorScheme; color?: string }) => void,
): () => void {
  const { dataset } = document.documentElement;
  const choice = chosenTheme(settings, pluginThemes);
  if (choice.palette) dataset.palette = choice.palette;
  else delete dataset.palette;
  if (choice.scheme) dataset.theme = choice.scheme;
  const { pluginTheme } = choice;
  const { fontFamily } = settings;
  const fontScale = resolveFontScale(settings);
  showPluginTheme(pluginTheme && { theme: pluginTheme, fontFamily, fontScale });

  const system = matchMedia(PREFERS_LIGHT);
  const apply = () => {
    const theme = choice.scheme ?? (system.matches ? 'light' : 'dark');
    dataset.theme = theme;
    const color = windowBackground(choice, theme) ?? (choice.pluginTheme && paperColor());
    paintWindow({ theme, ...(color && { color }) });
  };
  apply();
  if (choice.scheme) return () => {};
  system.addEventListener('change', apply);
  return () => system.removeEventListener('change', apply);
}

/** Sets the page in the user's face and size of type. */
export function showFonts(settings: AppearanceSettings): void {
  const { style } = document.documentElement;
  if (settings.fontFamily) style.setProperty('--font-sans', settings.fontFamily);
  else style.removeProperty('--font-sans');
  style.setProperty('--font-scale', String(resolveFontScale(settings)));
}
