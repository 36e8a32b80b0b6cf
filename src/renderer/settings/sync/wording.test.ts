/*
 * Checks the wording helpers with plain values: which advice the text of a failure leads to, how
 * far the numbers of a run say it is, and how a moment is written.
 */
import { expect, it } from 'vitest';
import type { ConfigSyncProgress } from '#shared/host';
import { adviceFor, formatSyncTime, syncProgressView } from './wording.ts';

// Only capitals, digits and underscores count as a code, so `CONFIG_SYNC_toString` yields none and
// can't reach an inherited property.
it.each([
  ['CONFIG_SYNC_TIMEOUT', 'network'],
  ['Error: it said CONFIG_SYNC_NETWORK: no way there', 'network'],
  ['CONFIG_SYNC_PASSWORD: wrong', 'password'],
  // Another code that begins alike.
  ['CONFIG_SYNC_AUTH_FAILED', 'unknown'],
  ['config_sync_auth', 'unknown'],
  ['CONFIG_SYNC_toString', 'unknown'],
  ['', 'unknown'],
])('has for "%s" the advice "%s"', (message, kind) => {
  expect(adviceFor(message)).toBe(`settings.configSync.errors.${kind}`);
});

// Bytes decide the share when their total is known; a total of 0 drops them, which leaves 3 / 4 =
// 0.75. The share stops at 1, though the figures still say 7 / 5.
it.each<[Partial<ConfigSyncProgress>, share: number | undefined, figures: string[]]>([
  [{}, undefined, []],
  [{ done: 3, total: 4, bytesDone: 5, bytesTotal: 0 }, 0.75, ['3 / 4']],
  [
    { done: 3, total: 4, bytesDone: 1536, bytesTotal: 3 * 1024 ** 2 },
    1536 / (3 * 1024 ** 2),
    ['3 / 4', '1.5 KB / 3.0 MB'],
  ],
  [{ done: 7, total: 5 }, 1, ['7 / 5']],
  [{ done: Number.NaN, total: 5 }, 0, ['0 / 5']],
])('tells how far %j is', (progress, share, figures) => {
  const view = syncProgressView({ phase: 'upload', ...progress });
  expect(view.share).toBe(share);
  expect(view.figures.map(({ done, total }) => `${done} / ${total}`)).toEqual(figures);
});

it('writes a moment in the language of the page, and leaves a text that is none as it is', () => {
  // A text without a zone is read as local time, so this holds in whatever zone the test runs.
  expect(formatSyncTime('2026-03-30T12:00:00', 'de')).toBe('30.3.2026, 12:00:00');
  expect(formatSyncTime('yesterday', 'de')).toBe('yesterday');
});
