/*
 * Checks the order of the English notes, and the way from a version and a language tag to plain
 * text.
 */
import { expect, it } from 'vitest';
import { changelogIn, formatChangelogNotes } from './index.ts';

it('lists every release once, newest first', () => {
  // Makes one number of a version, so that 0.14.5 gives 1405; the order holds while each part
  // after the first stays below 100.
  const order = (version: string) =>
    version.split('.').reduce((sum, n) => sum * 100 + Number(n), 0);
  const entries = changelogIn('en');
  entries.slice(1).forEach((entry, index) => {
    // The slice begins at the second entry, so the same index here is the entry just before.
    const newer = entries[index] ?? entry;
    expect(order(newer.version), entry.version).toBeGreaterThan(order(entry.version));
    expect(newer.date >= entry.date, entry.version).toBe(true);
  });
});

it.each([
  [' v0.14.5 ', 'en', '• Label every macOS DMG and ZIP as arm64 or x64.'],
  ['0.14.5', 'ja', '• Label every macOS DMG and ZIP as arm64 or x64.'],
  ['0.14.5', 'zh_Hans', '• 所有 macOS DMG 和 ZIP 均标明 arm64 或 x64。'],
  ['vv0.14.5', 'en', undefined],
  ['0.14.7', 'en', undefined],
  ['', 'en', undefined],
  [undefined, undefined, undefined],
])('the notes of %j in %j', (version, locale, notes) => {
  expect(formatChangelogNotes(version, locale)).toBe(notes);
});
