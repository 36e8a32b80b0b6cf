import { expect, it } from 'vitest';
import { chosenTheme, type PageTheme, windowBackground } from './appearance.ts';

const dusk: PageTheme = {
  id: 'plugin:acme.notes:dusk',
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
    const background = windowBackground(choice, choice.scheme ?? 'light');
    expect([choice.scheme, choice.palette, background]).toEqual(expected);
  },
);
