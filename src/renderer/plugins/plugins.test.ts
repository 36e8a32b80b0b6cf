/*
 * Tests the parts of the plugins page that work without rendering: grouping and searching the
 * installed plugins, reading settings and finding taken shortcuts, and the download speed. Each
 * test feeds plain records to the functions and compares plain results.
 */
import { expect, it } from 'vitest';
import type { PluginRecord } from '#shared/ipc';
import type { PluginSettingView } from '#shared/plugins';
import { nextSpeedSample } from './download-speed.ts';
import { findPlugins, groupPlugins } from './installed-groups.ts';
import { findTakenShortcut, readValues, valuesOf } from './setting-values.ts';

/**
 * An enabled plugin without trouble, unless the second argument says otherwise; it is spread last
 * and so overrides the defaults.
 */
const plugin = (id: string, more: Partial<PluginRecord> = {}): PluginRecord => ({
  id,
  enabled: true,
  ...more,
});
const update = { updateAvailable: { version: '2.0.0' } };

it('lists each plugin once, what needs the user first', () => {
  // 'broken' and 'old' would each fit two groups, which shows the precedence: an error goes before
  // an update, and an update before being disabled. 'b' is given before 'a' under the same name,
  // yet 'a' has to come out first.
  const plugins = [
    plugin('b', { name: 'Bell' }),
    plugin('a', { name: 'Bell', author: 'Ebb' }),
    plugin('broken', { status: 'error', ...update }),
    plugin('off', { enabled: false }),
    plugin('old', { enabled: false, ...update }),
  ];
  const groups = groupPlugins(plugins).map(({ group, members }) => [
    group,
    ...members.map(({ id }) => id),
  ]);
  expect(groups).toEqual([
    ['attention', 'broken'],
    ['updates', 'old'],
    ['active', 'a', 'b'],
    ['disabled', 'off'],
  ]);
  // The query has blanks around it and another case than the author 'Ebb', and must match all the
  // same.
  expect(findPlugins(plugins, ' ebb ').map(({ id }) => id)).toEqual(['a']);
});

const shortcut = (key: string): PluginSettingView => ({
  key,
  type: 'shortcut',
  title: key,
  command: key,
});

// The columns are the case, the stored shortcuts, the user's overrides of the application's own,
// and the key of the setting expected to be reported, or undefined for no conflict. In the second
// case both settings hold the same keys, and the first is reported.
it.each([
  ['its own', { first: 'Mod+Shift+L' }, {}, undefined],
  ['those of another setting', { first: 'Mod+Shift+L', second: 'Mod+Shift+L' }, {}, 'first'],
  ['those of the application', { second: 'Mod+K' }, {}, 'second'],
  [
    'those that the user took from the application',
    { second: 'Mod+K' },
    { openSearch: null },
    undefined,
  ],
  ['those of the system', { second: 'Mod+C' }, {}, 'second'],
])('a shortcut may have %s', (_, values, overrides, taken) => {
  const settings = [shortcut('first'), shortcut('second')];
  expect(findTakenShortcut(settings, values, overrides, 'linux')).toBe(taken);
});

it('stores numbers and JSON as what they are', () => {
  const settings: PluginSettingView[] = [
    { key: 'metres', type: 'number', title: 'Metres', default: 12 },
    { key: 'marks', type: 'json', title: 'Marks' },
  ];
  // With nothing stored, the number takes its default of 12, and the JSON setting, which has no
  // default, becomes an empty object.
  expect(readValues(settings, valuesOf(settings))).toEqual({ stored: { metres: 12, marks: {} } });
  const word: PluginSettingView = { key: 'word', type: 'json', title: 'Word', value: 'buoy' };
  expect(readValues([word], valuesOf([word]))).toEqual({ stored: { word: 'buoy' } });
  // An emptied number field is stored as 0. The text '[1]' is stored as an array, not as text.
  expect(readValues(settings, { metres: '', marks: '[1]' })).toEqual({
    stored: { metres: 0, marks: [1] },
  });
  // The trailing comma is not valid JSON, so the result names the setting and stores nothing, not
  // even the readable number.
  expect(readValues(settings, { metres: '1', marks: '[1,]' })).toEqual({ unreadable: 'marks' });
});

it('measures how fast a download is, for each attempt anew', () => {
  const progress = (attempt: number, receivedBytes: number) => ({
    pluginId: 'bell',
    phase: 'download' as const,
    attempt,
    receivedBytes,
  });
  const first = nextSpeedSample(undefined, progress(1, 0), 0);
  const second = nextSpeedSample(first, progress(1, 1000), 1000);
  const third = nextSpeedSample(second, progress(1, 3000), 2000);
  // The second sample has 1000 bytes in one second. The third has 2000 in the next, but the result
  // moves only four tenths of the way from 1000 to 2000, which is 1400: the speed is smoothed.
  expect([first, second, third].map(({ speed }) => speed)).toEqual([0, 1000, 1400]);
  // A new attempt starts at 0, although its byte count is above the last one.
  expect(nextSpeedSample(third, progress(2, 4000), 3000).speed).toBe(0);
});
