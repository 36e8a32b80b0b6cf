/*
 * Runs the font listing against made-up program output for each platform, then the cached list
 * against a fake clock. No real program is started.
 */
import { describe, expect, it, vi } from 'vitest';
import { createFontList, listInstalledFonts, type OutputOf } from './fonts.ts';

describe('the fonts', () => {
  // Holds a repeated family, a typeface without one, a padded name and a font without typefaces;
  // only Avenir and Menlo may come out.
  const macReport = JSON.stringify({
    SPFontsDataType: [
      { typefaces: [{ family: 'Menlo' }, { family: 'Menlo' }, {}] },
      { typefaces: [{ family: ' Avenir ' }] },
      {},
    ],
  });

  // In the Linux row the direction mark is removed before duplicates are, so both spellings of
  // Arial become one.
  it.each([
    [
      'linux',
      { 'fc-list': 'Ubuntu\n.Hidden\n\u200fArial\nArial\n \nBitter\n' },
      'Arial Bitter Ubuntu',
    ],
    ['win32', { 'powershell.exe': '宋体\r\nArial\r\n\r\n' }, 'Arial 宋体'],
    ['darwin', { osascript: 'Menlo\n.SF NS\nAvenir\n' }, 'Avenir Menlo'],
    ['darwin', { osascript: '\n', system_profiler: macReport }, 'Avenir Menlo'],
    ['darwin', { system_profiler: macReport }, 'Avenir Menlo'],
    ['aix', {}, ''],
  ])('on %s come from %j', async (platform, programs, names) => {
    const run: OutputOf = async (program) => {
      const output = (programs as Record<string, string>)[program];
      // A missing osascript must lead to system_profiler, just as its empty output does.
      if (output === undefined) throw new Error(`${program} is missing`);
      return output;
    };
    expect((await listInstalledFonts(platform, run)).join(' ')).toBe(names);
  });

  it('are listed once a minute', async () => {
    vi.useFakeTimers();
    const list = vi.fn(async () => ['Arial']);
    const fonts = createFontList(list);
    // The second call comes while the first is pending and shares its promise.
    await Promise.all([fonts(), fonts()]);
    vi.advanceTimersByTime(59_999);
    await fonts();
    expect(list).toHaveBeenCalledTimes(1);
    // Completes 60,000 ms, the age at which the list is read again.
    vi.advanceTimersByTime(1);
    await fonts();
    expect(list).toHaveBeenCalledTimes(2);
    vi.useRealTimers();
  });
});
