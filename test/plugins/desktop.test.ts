import { cp, mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { Page } from '#platform';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';
import { createWindowUser } from '#test/window-user';

const MAIN = `
const commands = {
  dusk: () => wexa.app.setTheme('plugin:demo.dusk:dusk'),
  wide: () => wexa.themes.setVariables('dusk', { '--gap': 7 }),
  night: async () => {
    await wexa.themes.upsert({ id: 'night', css: ':root { --ds-paper: rgb(1, 2, 3); }' });
    await wexa.app.setTheme('plugin:demo.dusk:night');
  },
};
module.exports = {
  onLoad: () => Promise.all(
    Object.entries(commands).map(([id, run]) => wexa.commands.register({ id, run })),
  ),
};`;

const MANIFEST = {
  id: 'demo.dusk',
  name: 'Dusk',
  version: '1.0.0',
  main: 'main.js',
  schemaVersion: 1,
  permissions: ['ui.theme'],
  contributes: {
    commands: [{ id: 'wide', title: 'Widen the gap' }],
    settings: [
      { key: 'keys', title: 'Widen', type: 'shortcut', command: 'wide', default: 'Mod+Alt+D' },
    ],
    themes: [
      {
        id: 'dusk',
        path: 'dusk.css',
        base: 'light',
        assets: ['sky 1.png'],
        variables: [{ name: '--gap', type: 'length', unit: 'px', min: 0, max: 9, default: 3 }],
      },
    ],
  },
};

const BLUR = '--zedar-backdrop-blur';
const names = (en: string) => ({ en, 'zh-CN': en });
/** Shows its theme as a picture in the settings. */
const SCENIC = {
  ...MANIFEST,
  id: 'demo.sky',
  permissions: ['ui.theme', 'ui.settings'],
  contributes: {
    themes: [
      {
        id: 'dawn',
        path: 'dusk.css',
        assets: ['sky 1.png'],
        variables: [{ name: BLUR, type: 'length', unit: 'px', min: 0, max: 20, default: 4 }],
      },
    ],
    scenicThemes: {
      id: 'sky',
      icon: 'palette',
      label: names('Skies'),
      description: names(''),
      themes: [
        {
          themeId: 'dawn',
          label: names('Dawn'),
          description: names('Early'),
          previewAsset: 'sky 1.png',
        },
      ],
    },
  },
};

const SHEET = `
:root { --ds-paper: rgb(250, 240, 230); }
.app-shell { background-image: url("sky 1.png"); }`;

let whole: WholeApplication;
let page: Page;

async function load(manifest: { id: string }, main: string): Promise<void> {
  const folder = join(whole.folder, manifest.id);
  await mkdir(folder);
  await writeFile(join(folder, 'manifest.json'), JSON.stringify(manifest));
  await writeFile(join(folder, 'main.js'), main);
  await writeFile(join(folder, 'dusk.css'), SHEET);
  await cp('resources/icons/icon_1024.png', join(folder, 'sky 1.png'));
  await whole.application.children.host?.call('plugins.loadDev', { path: folder });
  await whole.application.plugins.loadFromPath(folder);
}

beforeAll(async () => {
  whole = await startWholeApplication();
  page = whole.page;
  await load(MANIFEST, MAIN);
});
afterAll(() => whole.end());

const run = (command: string) => whole.application.invokeInternal('commandPaletteExecute', command);
const styleOf = (property: string) =>
  page.evaluate(`getComputedStyle(document.documentElement).getPropertyValue('${property}')`);
const expectStyle = (property: string, value: string) =>
  vi.waitFor(async () => expect(await styleOf(property)).toBe(value));

it("paints the whole window in a plugin's theme, also in one that was only just made", async () => {
  await run('dusk');
  await expectStyle('background-color', 'rgb(250, 240, 230)');
  await expectStyle('--gap', '3px');
  const picture = await page.evaluate(`new Promise((tell) => {
    const image = new Image();
    image.onload = () => tell(image.naturalWidth);
    image.onerror = () => tell('missing');
    const { backgroundImage } = getComputedStyle(document.querySelector('.app-shell'));
    image.src = backgroundImage.slice(5, -2);
  })`);
  expect(picture).toBe(1024);

  await run('night');
  await expectStyle('background-color', 'rgb(1, 2, 3)');
});

it("runs a plugin's command by the keys that its user has chosen", async () => {
  const press = (key: string) =>
    page.evaluate(`window.dispatchEvent(new KeyboardEvent('keydown',
      { key: '${key}', code: 'Key${key.toUpperCase()}', ctrlKey: true, altKey: true }))`);
  await run('dusk');
  await expectStyle('--gap', '3px');
  const change = { id: 'demo.dusk', settings: { keys: 'Mod+Alt+G' } };
  await whole.application.invokeInternal('pluginSettingsSet', change);
  await vi.waitFor(async () => {
    await press('g');
    expect(await styleOf('--gap')).toBe('7px');
  });
});

it("shows a plugin's themes as pictures in the settings, until the plugin ends", async () => {
  await load(SCENIC, 'module.exports = {}');
  const { press } = createWindowUser(() => page);
  await press('[aria-label^="Settings"]');
  await press('.settings-nav-item', 'Skies');
  await press('.plugin-scenic-theme-card', 'Dawn');
  await expectStyle(BLUR, '4px');
  await page.evaluate(`(() => {
    const slider = document.querySelector('.settings-pane [type=range]');
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value').set.call(slider, 9);
    slider.dispatchEvent(new Event('input', { bubbles: true }));
  })()`);
  await press('.settings-row button:not(:disabled)', 'Apply');
  await expectStyle(BLUR, '9px');

  await whole.application.invokeInternal('pluginDisable', SCENIC.id);
  await vi.waitFor(async () =>
    expect(
      await page.evaluate(`document.querySelector('h1.settings-section-title').textContent`),
    ).toBe('General'),
  );
});
