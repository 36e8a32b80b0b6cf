import { record } from '#shared/values';

export const THEME_IDS = ['system', 'light', 'dark'] as const;

export type ThemeColorScheme = 'light' | 'dark';

export function isThemeColorScheme(value: unknown): value is ThemeColorScheme {
  return value === 'light' || value === 'dark';
}

/** The background of a window until its page has drawn anything, by palette and colour scheme. */
const PALETTE_WINDOW_BACKGROUNDS = {
  ember: { light: '#faf8f2', dark: '#201e1a' },
  violet: { light: '#faf8ff', dark: '#1b1826' },
  ocean: { light: '#f7fbfd', dark: '#131b21' },
  sunset: { light: '#fdf8f3', dark: '#241a14' },
  gold: { light: '#fdfaf0', dark: '#221e10' },
  forest: { light: '#f6faf4', dark: '#14201a' },
  rose: { light: '#fdf7f8', dark: '#241419' },
} as const;

export type PaletteId = keyof typeof PALETTE_WINDOW_BACKGROUNDS;

export const PALETTE_IDS = Object.keys(PALETTE_WINDOW_BACKGROUNDS) as PaletteId[];
export const DEFAULT_PALETTE_ID: PaletteId = 'ember';

export function isPaletteId(value: unknown): value is PaletteId {
  return PALETTE_IDS.includes(value as PaletteId);
}

export function paletteWindowBackground(palette: PaletteId, scheme: ThemeColorScheme): string {
  return PALETTE_WINDOW_BACKGROUNDS[palette][scheme];
}

/** The background of the two built-in themes. */
export function builtinWindowBackground(scheme: ThemeColorScheme): string {
  return paletteWindowBackground(DEFAULT_PALETTE_ID, scheme);
}

export const MIN_FONT_SCALE = 0.8;
export const MAX_FONT_SCALE = 1.5;
export const FONT_SCALE_STEP = 0.025;
const DEFAULT_FONT_SCALE = 1;
export const FONT_SCALE_PRESETS = {
  small: 0.85,
  default: DEFAULT_FONT_SCALE,
  large: 1.15,
  xl: 1.25,
} as const;

/** The size in pixels that a scale of 1 stands for. */
const BASE_FONT_SIZE = 14;

/** The nearest scale on the grid; 1 for what is no number. */
export function normalizeFontScale(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return DEFAULT_FONT_SCALE;
  const scale = Math.min(MAX_FONT_SCALE, Math.max(MIN_FONT_SCALE, value));
  return Math.round(Math.round(scale / FONT_SCALE_STEP) * FONT_SCALE_STEP * 1000) / 1000;
}

/** The scale of a size in pixels; nothing for what is no size. */
function fontScaleFromLegacySize(size: unknown): number | undefined {
  const isSize = Number.isInteger(size) && Number(size) > 0;
  return isSize ? normalizeFontScale(Number(size) / BASE_FONT_SIZE) : undefined;
}

/** The scale in force; settings of older versions hold a size in pixels instead. */
export function resolveFontScale(settings: unknown): number {
  const { fontScale, fontSize } = record(settings) ?? {};
  const older = fontScale === undefined ? fontScaleFromLegacySize(fontSize) : undefined;
  return older ?? normalizeFontScale(fontScale);
}

export const CHAT_WIDTH_DEFAULT = 760;
export const CHAT_WIDTH_MIN = 480;
const CHAT_WIDTH_MAX = 10_000;

/** The stored width of a conversation in whole pixels; nothing for what is no number. */
export function normalizeChatWidth(value: unknown): number | undefined {
  if (typeof value !== 'number' || Number.isNaN(value)) return undefined;
  return Math.round(Math.min(CHAT_WIDTH_MAX, Math.max(CHAT_WIDTH_MIN, value)));
}
