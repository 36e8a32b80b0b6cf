/*
 * Checks which theme follows from the settings and what is remembered of it. The table runs
 * `chosenTheme` and then `windowBackground` on its result, as `showTheme` does. The last test
 * writes with `rememberAppearance` and reads back through a `localStorage` that is stubbed with a
 * map.
 */
import { afterEach, expect, it, vi } from 'vitest';
import type { PluginTheme } from '#shared/ipc';
import {
  chosenTheme,
  rememberAppearance,
  rememberedAppearance,
  windowBackground,
} from './appearance.ts';

const dusk: PluginTheme = {
  id: 'plugin:acme.notes:dusk',
  pluginId: 'acme.notes',
  label: 'Dusk',
  base: 'dark',
  css: '',
  windowBackground: { dark: '#101018' },
};

it.each([
  [{ theme: 'dark', palette: 'ember' }, 'dark', undefined, undefined],
  [{ theme: 'light', palette: 'ocean' }, 'light', 'ocean', '#f7fbfd'],
  [{ theme: 'light', palette: 'neon' }, 'light', undefined, undefined],
  [{}, undefined, undefined, undefined],
  [{ theme: dusk.id, palette: 'ocean' }, 'dark', undefined, '#101018'],
  [{ theme: 'plugin:acme.notes:gone', palette: 'rose' }, undefined, 'rose', '#fdf7f8'],
] as const)(
  '%o shows the scheme %s, the palette %s and %s behind them',
  (settings, ...expected) => {
    const choice = chosenTheme(settings, [dusk]);
    // Where the choice leaves the scheme to the system, light takes its place here, so "rose"
    // gives its light background.
    const background = windowBackground(choice, choice.scheme ?? 'light');
    expect([choice.scheme, choice.palette, background]).toEqual(expected);
  },
);

afterEach(() => vi.unstubAllGlobals());

it('starts as it was left, also when the theme came with a plugin', () => {
  const kept = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => kept.set(key, value),
  });
  expect(rememberedAppearance()).toEqual({});
  rememberAppearance({ theme: 'light', palette: 'ocean', fontSize: 21 }, []);
  expect(rememberedAppearance()).toEqual({ theme: 'light', palette: 'ocean', fontScale: 1.5 });
  // The plugin's theme rules out the palette, so "ocean" is not kept: undefined fields vanish in
  // the JSON. Without a size of type the scale is 1.
  rememberAppearance({ theme: dusk.id, palette: 'ocean' }, [dusk]);
  expect(rememberedAppearance()).toEqual({ theme: dusk.id, fontScale: 1, pluginTheme: dusk });
});
