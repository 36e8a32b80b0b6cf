/*
 * Tests plugin settings through `createPluginSettings`, on real files in the data folder of a fake
 * plugin. Some tests write or link the file behind the code's back and then look at what reading
 * and changing make of it. Only `word` has a default, so `{ word: 'calm' }` is what a plugin reads
 * when nothing usable is stored.
 */
import { readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import type { PluginSettingContribution } from '#shared/plugins';
import { fakeLoadedPlugin } from '#test/loaded-plugin';
import { createPluginSettings } from './settings.ts';

const DECLARED: PluginSettingContribution[] = [
  { key: 'word', title: 'Word', type: 'string', default: 'calm' },
  { key: 'size', title: 'Size', type: 'select', enum: [{ label: 'One', value: 1 }] },
  { key: 'keys', title: 'Keys', type: 'shortcut', command: 'run' },
];

/**
 * The platform is fixed, since which shortcuts are reserved depends on it and not every machine
 * would refuse the same keys.
 */
const bench = () => {
  const { handlers, ...settings } = createPluginSettings('linux');
  const plugin = fakeLoadedPlugin({ contributes: { settings: DECLARED } });
  return { ...settings, ...plugin, handlers, file: join(plugin.run.dataDir, 'settings.json') };
};

it('keeps what several set at once, with the values of the themes', async () => {
  const {
    run,
    call,
    handlers,
    setPluginSettings,
    changeThemeVariableValues,
    readThemeVariableValues,
    file,
  } = bench();
  // None of the four waits for another. Each edit reads the file and replaces it whole, so without
  // a queue the last writer would drop what the others had stored. The third also sends the key
  // under which theme values lie, which must change nothing.
  await Promise.all([
    setPluginSettings(run, { word: 'loud' }),
    changeThemeVariableValues(run, 'plugin:a.one:dusk', { '--gap': 3 }),
    handlers['plugin.setSettings'](call, { own: true, __wexa_themeVariables: 'mine' }),
    changeThemeVariableValues(run, 'plugin:a.one:dusk', { '--edge': 1 }),
  ]);
  expect(await handlers['plugin.getSettings'](call)).toEqual({ word: 'loud', own: true });
  expect(await readThemeVariableValues(run, 'plugin:a.one:dusk')).toEqual({
    '--gap': 3,
    '--edge': 1,
  });
  // The user's edit is first in the queue, so the values told to the plugin don't have `own` yet.
  expect(run.tell).toHaveBeenCalledWith('plugin:settingsChanged', { word: 'loud' });
  expect(readFileSync(file, 'utf8')).toContain('\n  "word": "loud"');
});

it('writes down settings of many levels in about the room that they came in', async () => {
  const { call, handlers, file } = bench();
  // About 200 KB of zeros, 1000 arrays deep. With each zero on its own line, indented by its
  // depth, the file would grow to many megabytes.
  const own = JSON.parse(`${'['.repeat(1000)}${Array(1e5).fill(0)}${']'.repeat(1000)}`);
  await handlers['plugin.setSettings'](call, { own });
  expect(readFileSync(file).length).toBeLessThan(3e5);
});

it('puts a damaged file aside instead of writing over it', async () => {
  const { run, setPluginSettings, read, file } = bench();
  writeFileSync(file, '{ "word": "precious", ');
  expect(await read(run)).toEqual({ word: 'calm' });
  await setPluginSettings(run, { word: 'new' });
  expect(await read(run)).toEqual({ word: 'new' });
  expect(readFileSync(join(run.dataDir, 'settings.damaged.json'), 'utf8')).toContain('precious');
});

it('reads no other file for a plugin that has put a link there', async () => {
  const { run, setPluginSettings, read, file } = bench();
  const secret = join(run.path, 'secret.json');
  writeFileSync(secret, '{ "word": "secret" }');
  symlinkSync(secret, file);
  expect(await read(run)).toEqual({ word: 'calm' });
  // The link itself is moved aside and a new file takes its place, so the write never reaches the
  // link's target.
  await setPluginSettings(run, { word: 'new' });
  expect(readFileSync(secret, 'utf8')).toContain('secret');
});

// In the second row `word` alone would pass. That it still reads 'calm' afterwards shows that one
// bad value holds back the good ones, too.
it.each([
  [{ other: 1 }, 'unknown plugin setting: other'],
  [{ word: 'new', size: '1' }, 'setting size has an invalid option'],
  [{ keys: 'Mod+C' }, 'setting keys has an invalid shortcut'],
  [{ keys: 7 }, 'setting keys must be a shortcut'],
  [[], 'plugin settings must be an object'],
])('refuses %j, and changes nothing', async (changes, message) => {
  const { run, setPluginSettings, read } = bench();
  await expect(setPluginSettings(run, changes)).rejects.toThrow(message);
  expect(await read(run)).toEqual({ word: 'calm' });
});
