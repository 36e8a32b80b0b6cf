/*
 * Runs theme registration, asset serving and the keeping of the chosen theme together, with fake
 * plugins and a temporary data folder. `start` wires one application life around a shared `state`
 * object; starting again with the same folder shows what the previous life left on disk. The tests
 * then end, disable or replace a plugin and look at the sheet found under one theme id, and at the
 * answers for its asset addresses.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { createContributions } from '#main/contributions';
import { createMainEvents } from '#main/core';
import { temporaryFolder } from '#test/host-core';
import { fakeLoadedPlugin } from '#test/loaded-plugin';
import { createPluginSettings } from '../api/settings/settings.ts';
import { createPluginThemes } from '../api/themes.ts';
import { createThemeAssets } from './theme-assets.ts';
import { keepThemeInUse } from './theme-in-use.ts';

const DUSK = 'plugin:a.one:dusk';

/** The application at one start; the next one gets the same folder. */
function start(dataDir: string, theme = DUSK) {
  const contributions = createContributions();
  const assets = createThemeAssets(() => 'https://own.page/main.html');
  const events = createMainEvents();
  // One object for both sides: `setThemePreference` below writes the preference that
  // `keepThemeInUse` reads on each change. With `DUSK` preset, the theme counts as chosen as soon
  // as a plugin registers it.
  const state = { appThemePreference: theme };
  const inUse = keepThemeInUse({ dataDir, contributions, assets, state, events });
  const log: { errorCode?: string }[] = [];
  const themes = createPluginThemes({
    contributions,
    assets,
    settings: createPluginSettings(),
    async setThemePreference(chosen) {
      state.appThemePreference = chosen;
    },
    audit: (entry) => log.push(entry),
  });
  const fetch = (url: string, origin?: string) =>
    assets.respond({
      url,
      method: 'GET',
      headers: { ...(origin && { origin }) },
      signal: new AbortController().signal,
    });
  return {
    contributions,
    events,
    inUse,
    themes,
    log,
    fetch,
    css: () => contributions.find('themes', DUSK)?.css,
  };
}

/** A plugin whose theme declares all files beside its sheet. */
const dusk = (css: string, files: Record<string, string | Uint8Array> = {}) =>
  fakeLoadedPlugin({
    granted: ['ui.theme'],
    contributes: { themes: [{ id: 'dusk', path: 'dusk.css', assets: Object.keys(files) }] },
    files: { 'dusk.css': css, ...files },
  });

let dataDir: string;
beforeEach(() => {
  const { path, remove } = temporaryFolder();
  dataDir = path;
  // Vitest runs a function returned from `beforeEach` as the cleanup after the test.
  return remove;
});

/** The next start of the application, once it knows of the theme. */
const startAgain = (css: string | undefined) =>
  vi.waitFor(() => {
    // The theme is saved in the background and nothing here can wait for that, so each try starts
    // another application, which reads the file anew, until it holds the expected sheet.
    const next = start(dataDir);
    expect(next.css()).toBe(css);
    return next;
  });

it('shows the theme in use while its plugin is away, and for no longer', async () => {
  const first = start(dataDir);
  const { run, end } = dusk('a { background: url(b.png) }', { 'b.png': 'picture' });
  // Takes the plugin's entries away when its run ends; without this the theme would simply stay,
  // and nothing would have to stand in for it.
  run.ended.addEventListener('abort', () => first.contributions.release(run));
  await first.themes.registerThemes(run);
  const css = first.css();
  end();
  expect(first.css()).toBe(css);

  const second = await startAgain(css);
  // No plugin has registered in this life yet: the picture is served from the asset list saved
  // beside the theme.
  expect(await second.fetch('plugin-asset://a.one/b.png')).toMatchObject({ status: 200 });
  second.inUse.expect([{ id: 'a.one', enabled: true }]);
  await second.themes.registerThemes(dusk('b {}').run);
  second.inUse.settle();
  expect(second.css()).toBe('b {}');

  const third = await startAgain('b {}');
  third.inUse.expect([{ id: 'a.one', enabled: false }]);
  expect(third.css()).toBeUndefined();
  await startAgain(undefined);
});

it('drops the theme in use at once when its plugin does, or is switched off', async () => {
  const { themes, contributions, events, css } = start(dataDir);
  const { run, call, end } = fakeLoadedPlugin();
  run.ended.addEventListener('abort', () => contributions.release(run));
  // While this entry exists, a missing theme means that the plugin removed it, so it is forgotten.
  // When `end` releases the entry too, the theme is kept instead.
  contributions.add('plugins', run, { pluginId: run.id, name: '', path: run.path });
  const upsert = () => themes.handlers['themes.upsert'](call, { id: 'dusk', css: 'a {}' });
  await upsert();
  await themes.handlers['themes.remove'](call, 'dusk');
  expect(css()).toBeUndefined();
  await upsert();
  end();
  expect(css()).toBe('a {}');
  events.plugins.emit({ reason: 'disable', pluginId: run.id });
  expect(css()).toBeUndefined();
});

it('serves what a theme declares, as long as it stays within the limit', async () => {
  const { themes, log, fetch, css } = start(dataDir);
  // Two files of 2 MiB make exactly 4 MiB, which is still allowed. One more byte in `c.png`
  // further down is too much, and then even the unchanged picture gets a 404.
  const half = new Uint8Array(2 * 1024 * 1024);
  const { run } = dusk('a { background: url("img/a b.PNG") }', {
    'img/a b.PNG': half,
    'c.png': half,
    'node_modules/d.png': '',
  });
  await themes.registerThemes(run);
  expect(log[0]).toMatchObject({ message: '1 declared asset(s) ignored' });
  const url = 'plugin-asset://a.one/img/a%20b.PNG';
  expect(css()).toBe(`a { background: url("${url}") }`);

  const { headers } = await fetch(url, 'https://own.page');
  expect(headers).toMatchObject({
    'content-type': 'image/png',
    'access-control-allow-origin': 'https://own.page',
  });
  const elsewhere = await fetch(url, 'https://plugin.page');
  expect(elsewhere.headers).not.toHaveProperty('access-control-allow-origin');
  // The last one is a broken percent escape, which must give a 404 like an undeclared file and not
  // an exception.
  for (const other of ['manifest.json', 'node_modules/d.png', 'e.png', '%']) {
    expect(await fetch(`plugin-asset://a.one/${other}`)).toMatchObject({ status: 404 });
  }
  writeFileSync(join(run.path, 'c.png'), new Uint8Array(half.length + 1));
  expect(await fetch(url)).toMatchObject({ status: 404 });
});

it("lets a plugin's code make themes with files from anywhere, until it ends", async () => {
  // With another preference the theme is never the one in use, so nothing is kept for it and its
  // files go when the run ends.
  const { themes, fetch, css } = start(dataDir, 'dark');
  const { run, call, end } = fakeLoadedPlugin({ files: { 'sky.png': 'sky', 'notes.txt': '' } });
  const upsert = async (file: string) =>
    themes.handlers['themes.upsert'](call, { id: 'dusk', css: `a { background: url(${file}) }` });
  // A relative path is refused, and so is the absolute path of a file that is no picture.
  await expect(upsert('sky.png')).rejects.toThrow('may only reference');
  await expect(upsert(join(run.path, 'notes.txt'))).rejects.toThrow('may only reference');
  await upsert(join(run.path, 'sky.png'));
  const url = /"(.*)"/.exec(css() ?? '')?.[1] ?? '';
  expect(await fetch(url)).toMatchObject({ status: 200, body: Buffer.from('sky') });
  end();
  expect(await fetch(url)).toMatchObject({ status: 404 });
});
