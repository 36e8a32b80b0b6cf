/*
 * Pins how settings are read and written, through the exports of the index. The first half covers
 * reading, where wrong values are replaced without an error. The second half covers writing, where
 * the main process and a page each check their own members and refuse wrong ones with a message
 * and a code.
 */
import { expect, it } from 'vitest';
import {
  normalizeChatWidth,
  normalizeFontScale,
  normalizePageSettings,
  normalizeSettings,
  resolveFontScale,
  validatePageSettingsWrite,
  validateSettingsWrite,
} from './index.ts';

// Values are clamped to 0.8 and 1.5, then rounded to steps of 0.025: 1.22 is 48.8 steps, so 49
// steps, which is 1.225. A string is not converted, even when it reads as a number.
it.each([
  [0.79, 0.8],
  [1.5000001, 1.5],
  [1.01, 1],
  [1.22, 1.225],
  ['1.2', 1],
  [Number.NaN, 1],
])('the font scale %s is %s', (value, scale) => {
  expect(normalizeFontScale(value)).toBe(scale);
});

// A size is divided by 14 before rounding: 16 / 14 is about 1.143, and the nearest step is 1.15.
// 14.5 is no whole number and counts as no size. Where both members are there, the scale wins.
it.each([
  [{ fontSize: 16 }, 1.15],
  [{ fontSize: 12 }, 0.85],
  [{ fontSize: 14.5 }, 1],
  [{ fontSize: 16, fontScale: 0.9 }, 0.9],
  [undefined, 1],
])('%j has the font scale %s', (settings, scale) => {
  expect(resolveFontScale(settings)).toBe(scale);
});

it('reads settings for the main process', () => {
  // Only a real `true` switches a flag on, so the text "yes" becomes false, while the unknown
  // member `other` is kept.
  const stored = { infiniteProviderRetry: 'yes', keepAwakeWhileRunning: true, other: 1 };
  expect(normalizeSettings(stored, 'win32')).toEqual({
    ...stored,
    infiniteProviderRetry: false,
    defaultCommandShell: 'windows-powershell',
  });
  expect(normalizeSettings(null, 'linux')).toMatchObject({ defaultCommandShell: 'bash' });
});

it('reads settings for a page', () => {
  const stored = { defaultMode: 'chat', largePasteThreshold: 0, smoothStreaming: true } as never;
  // `toEqual` ignores members that are undefined, so `keybindings` need not be listed here.
  expect(normalizePageSettings(stored, 'linux')).toEqual({
    defaultMode: 'plan',
    infiniteProviderRetry: false,
    defaultCommandShell: 'bash',
    largePasteThreshold: 600,
    fontScale: 1,
    networkProxy: { mode: 'system' },
    networkPolicy: { mode: 'relaxed' },
    smoothStreaming: true,
  });
});

const passes = 'passes';

// Each row holds the settings, then the outcome for the main process, then that for a page. A
// member that is present but undefined is still checked, which is why an undefined width fails. In
// the last row several members are wrong, and the order of the settings table decides which one is
// named.
it.each([
  [{ thinkingDisplayMode: null }, passes, 'thinkingDisplayMode is invalid'],
  [{ thinkingDisplayMode: undefined }, passes, passes],
  [{ palette: 'pink' }, 'palette is invalid', passes],
  [
    { defaultCommandShell: 'zsh' },
    'defaultCommandShell is invalid',
    'defaultCommandShell is invalid',
  ],
  [{ largePasteThreshold: 600.5 }, passes, 'largePasteThreshold is invalid'],
  [{ largePasteThreshold: 1_000_000 }, passes, passes],
  [{ fontScale: 1.01 }, passes, 'fontScale is invalid'],
  [{ fontScale: 1.025 }, passes, passes],
  [{ chatContentMaxWidth: 20 }, passes, 'chatContentMaxWidth is invalid'],
  [{ chatContentMaxWidth: undefined }, passes, 'chatContentMaxWidth is invalid'],
  [
    { infiniteProviderRetry: 1 },
    'infiniteProviderRetry is invalid',
    'infiniteProviderRetry is invalid',
  ],
  [{ keepAwakeWhileRunning: 1 }, 'keepAwakeWhileRunning is invalid', passes],
  [{ smoothStreaming: null }, passes, 'smoothStreaming is invalid'],
  [{ updatePreference: 'never' }, 'updatePreference is invalid', 'updatePreference is invalid'],
  [
    { lastNotifiedUpdateVersion: ' ' },
    'lastNotifiedUpdateVersion is invalid',
    'lastNotifiedUpdateVersion is invalid',
  ],
  [{ networkProxy: { mode: 'custom' } }, 'proxy URL is required', 'proxy URL is required'],
  [{ networkPolicy: { mode: 'x' } }, passes, 'networkPolicy.mode must be relaxed or strict'],
  [{ speech: 5 }, 'speech must be an object', 'speech must be an object'],
  [
    { networkProxy: { mode: 'custom' }, fontScale: 9, palette: 1 },
    'palette is invalid',
    'fontScale is invalid',
  ],
])('writing %j: the main process says "%s", a page "%s"', (settings, main, page) => {
  const outcome = (write: () => unknown) => {
    try {
      write();
      return passes;
    } catch (error) {
      return (error as Error).message;
    }
  };
  // Each check gets its own copy, because a check writes stored forms into the object it is given.
  expect(outcome(() => validateSettingsWrite({ ...settings }))).toBe(main);
  expect(outcome(() => validatePageSettingsWrite({ ...settings } as object))).toBe(page);
});

it.each<(settings: object) => object>([validateSettingsWrite, validatePageSettingsWrite])(
  'stores what was checked',
  (validate) => {
    const settings = {
      networkProxy: { mode: 'direct' as const, url: 'http://host' },
      speech: {},
      theme: 'dark',
    };
    // The same object comes back, changed in place: "direct" drops its URL, and empty speech
    // settings become null.
    expect(validate(settings)).toBe(settings);
    expect(settings).toEqual({
      networkProxy: { mode: 'direct' },
      speech: null,
      theme: 'dark',
    });
  },
);

// The code depends on the kind of check: the shell has its own, other failed `isValid` checks
// share one, and a failed `toStored` gives the third.
it.each<[(settings: object) => object, object, string]>([
  [validateSettingsWrite, { defaultCommandShell: 'zsh' }, 'COMMAND_SHELL_INVALID'],
  [validateSettingsWrite, { palette: 1 }, 'INVALID_PARAMS'],
  [validatePageSettingsWrite, { networkPolicy: [] }, 'INVALID_ARGUMENT'],
])('%o refuses %j with %s', (validate, settings, errorCode) => {
  expect(() => validate(settings)).toThrow(expect.objectContaining({ errorCode }));
});

it('keeps the width of a conversation usable', () => {
  // Infinity is a number, so it is clamped to the maximum instead of being refused like the text
  // below.
  expect(normalizeChatWidth(Number.POSITIVE_INFINITY)).toBe(10_000);
  expect(normalizeChatWidth(700.4)).toBe(700);
  expect(normalizeChatWidth('700')).toBeUndefined();
});
