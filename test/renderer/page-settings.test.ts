/*
 * Walks through the settings in a real page and checks focus, saving, search, plugin pages and
 * project memory. A script in place of the main process answers the page's calls from a few
 * globals such as `stored` and `memory`, which the tests read and change to play the other side.
 * It runs anew in each document, so every opening starts from empty settings. Saving takes 100 ms
 * there, so tests wait for stored values instead of reading them at once.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { translator } from '#renderer/foundation';
import { settingTextsOf, visibleSettingsSections } from '#renderer/settings';
import { IPC } from '#shared/ipc';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;
beforeAll(async () => {
  gallery = await openGallery();
  // Registered once for the shared page and before any pane is opened, because the page needs the
  // bridge from its first call on. The constant stands further down but has its value by the time
  // this hook runs.
  await gallery.page.evaluateOnNewDocument(MAIN_PROCESS);
});
afterAll(() => gallery.close());

/** Keeps settings, which takes it a moment. */
const MAIN_PROCESS = `
  stored = {};
  const answers = {
    '${IPC.invoke.settingsGet}': () => stored,
    '${IPC.invoke.settingsSet}': async (change) => {
      await new Promise((resolve) => setTimeout(resolve, 100));
      return Object.assign(stored, change);
    },
    '${IPC.invoke.skillList}': () => ({ skills: [] }),
    '${IPC.invoke.mcpList}': () => ({ servers: [], statuses: [] }),
    '${IPC.invoke.subagentList}': () => ({ subagents: [] }),
    '${IPC.invoke.pluginScenicThemesDestinations}': () => scenicThemes,
    '${IPC.invoke.projectGroupMemoryGet}': () => ({ memory: { entries: memory } }),
    '${IPC.invoke.projectGroupMemorySave}': ({ entries }) => {
      memory = entries;
      return { memory: { entries } };
    },
    '${IPC.invoke.projectGroupList}': () => ({
      groups: ['/p/bay', '/p/cove', '/p/dock', '/p/pier'].map((primaryPath) => ({
        id: primaryPath,
        name: primaryPath,
        primaryPath,
        roots: [{ path: primaryPath, name: primaryPath, position: 0 }],
        lastOpenedAt: 0,
        pinned: false,
      })),
    }),
  };
  scenicThemes = [];
  memory = [];
  listeners = {};
  wexaDesktop = {
    platform: 'linux',
    on(channel, listener) {
      (listeners[channel] ??= []).push(listener);
      return () => {};
    },
    async invoke(channel, argument) {
      if (!answers[channel]) return { ok: false, error: { message: 'not here' } };
      return { ok: true, data: await answers[channel](argument) };
    },
  };
`;

async function openPane(name: string) {
  await gallery.open('long');
  await gallery.page.locator('[aria-label^="Settings"]').click();
  await gallery.page.locator(`.settings-nav-item::-p-text(${name})`).click();
}
const focused = () => gallery.page.evaluate('document.activeElement.ariaLabel');

it('leaves the keyboard in the row of a shortcut that was switched off or restored', async () => {
  const { page } = gallery;
  await openPane('Shortcuts');
  // The order matters: only a shortcut that has been switched off can be restored. In both cases
  // the pressed button becomes disabled and would drop the keyboard, so the focus must move to the
  // button beside it that changes the shortcut.
  for (const action of ['Disable shortcut for Search', 'Restore default shortcut for Search']) {
    await page.locator(`[aria-label="${action}"]:enabled`).wait();
    await page.focus(`[aria-label="${action}"]`);
    await page.keyboard.press('Enter');
    await page.waitForSelector(`[aria-label="${action}"]:disabled`);
    expect(await focused()).toBe('Change shortcut for Search');
  }
  // Restoring removes the entry instead of storing the default, so an empty object is left.
  await page.waitForFunction('JSON.stringify(stored) === \'{"keybindings":{}}\'');
});

it('switches once for a key that is held down', async () => {
  const { page } = gallery;
  await openPane('AI');
  await page.locator('[aria-label="Enter to send"]').wait();
  await page.focus('[aria-label="Enter to send"]');
  // The first `down` is a press and the other three are repeats. Four switches would end where
  // they began, at `true`, so `false` shows that the repeats were ignored.
  for (let press = 0; press < 4; press += 1) await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  expect(await page.evaluate('document.activeElement.ariaChecked')).toBe('false');
  await page.waitForFunction('stored.enterToSend === false');
});

it('shows a number as it is kept, however it was written', async () => {
  const { page } = gallery;
  await openPane('AI');
  const field = '[aria-label="Large paste threshold"]';
  // Three clicks select the present value, so that typing replaces it instead of adding to it.
  await page.locator(field).click({ count: 3 });
  await page.keyboard.type('1e3');
  await page.keyboard.press('Enter');
  await page.waitForFunction(`document.querySelector('${field}').value === '1000'`);
  // What is kept is the number 1000 and not the text `1e3`; the field is then rewritten from it.
  expect(await page.evaluate('stored.largePasteThreshold')).toBe(1000);
});

it('keeps what stands in a field that goes with its page, as with a shortcut', async () => {
  const { page } = gallery;
  await openPane('AI');
  await page.locator('[aria-label="Large paste threshold"]').click({ count: 3 });
  await page.keyboard.type('2500');
  // Without the pointer, the keyboard stays in the field until it is gone.
  await page.evaluate(`document.querySelector('[data-nav="back-to-app"]').click()`);
  // Enter was not pressed and the field did not lose the focus first, so the value has to be saved
  // as the field is taken away.
  await page.waitForFunction('stored.largePasteThreshold === 2500');
});

it('names every row of a pane in its section, where the search looks for it', async () => {
  const { page } = gallery;
  await openPane('General');
  const unknown: string[] = [];
  for (const section of visibleSettingsSections(false)) {
    await page.locator(`.settings-nav-item::-p-text(${translator.t(section.labelKey)})`).click();
    // Waits for the new title and for at least one row. Otherwise the rows of the section before
    // could be read and checked against the wrong texts.
    await page.waitForFunction(
      (title) =>
        document.querySelector('.settings-section-title')?.textContent === title &&
        document.querySelector('.settings-pane [data-setting]'),
      {},
      translator.t(section.titleKey),
    );
    // A row without the attribute yields its visible text behind `untitled:`, which matches no
    // known text and so tells in the failure which row it was.
    const titles = await page.$$eval('.settings-row, .capability-group', (rows) =>
      rows.map((row) => row.getAttribute('data-setting') ?? `untitled: ${row.textContent}`),
    );
    const texts: string[] = settingTextsOf(section).map(({ text }) => text);
    unknown.push(...titles.filter((title) => !texts.includes(title)));
  }
  expect(unknown).toEqual([]);
});

it('leads from the search to the row of a setting, also by a choice in it', async () => {
  const { page } = gallery;
  await gallery.open('long');
  await page.locator('[aria-label^="Search"]').click();
  // These words are a choice within a setting, not its title. The search must still lead to the
  // row of that setting, which the flash marks.
  await page.locator('.global-search input').fill('Close to tray');
  await page.locator('.global-search [role="option"]::-p-text(General)').click();
  await page.waitForSelector('.settings-anchor-flash[data-setting="settings.closeBehaviorTitle"]');
});

it('keeps the pages of plugins apart from its own, and leaves one whose plugin is gone', async () => {
  const { page } = gallery;
  await openPane('Skills');
  // The list is replaced before the listeners are called, because they prompt the page to ask for
  // it again.
  const tellOf = (destinations: object[]) =>
    page.evaluate(
      `scenicThemes = ${JSON.stringify(destinations)};
      listeners['${IPC.event.pluginChanged}'].forEach((listener) => listener({}))`,
    );
  await tellOf([
    {
      ref: 'sky/views',
      pluginId: 'sky',
      label: 'Skies',
      description: '',
      keywords: [],
      themes: [],
    },
  ]);
  await page.locator('.settings-nav input').fill('skies');
  await page.locator('.settings-nav-item::-p-text(Skies)').click();
  await page.locator('.settings-section-title::-p-text(Skies)').wait();
  // The text runs together from three parts: the notice that none of the app's own sections match,
  // the heading `Extensions`, and the plugin's page below it.
  expect(await page.$eval('.settings-nav-list', (list) => list.textContent)).toBe(
    'No matching settingsExtensionsSkies',
  );
  // The page on view has lost its plugin, so the settings must fall back to `General` rather than
  // stay on a page that no longer exists.
  await tellOf([]);
  await page.locator('.settings-section-title::-p-text(General)').wait();
});

it('goes along by keys with a project that is pinned', async () => {
  const { page } = gallery;
  await openPane('Projects');
  await page.locator('[data-project="/p/pier"]').click();
  await page.waitForSelector('.projects-inspector [aria-haspopup="menu"]');
  await page.focus('.projects-inspector [aria-haspopup="menu"]');
  await page.keyboard.press('Enter');
  // The arrows count from the first item, so they have to wait until the menu has taken the focus.
  await page.waitForSelector('.menu-item:focus');
  for (let step = 0; step < 4; step += 1) await page.keyboard.press('ArrowDown');
  expect(await page.evaluate('document.activeElement.textContent')).toBe('Pin project');
  await page.keyboard.press('Enter');
  await page.waitForSelector('.projects-mark.is-pinned');
  // Pinning closes the menu that had the keyboard and may move the project in the list. The focus
  // must end on the row of that same project, wherever it now stands.
  await expect.poll(() => page.evaluate('document.activeElement.dataset.project')).toBe('/p/pier');
});

it('asks before it replaces what came into the memory of a project since its dialog was opened', async () => {
  const { page } = gallery;
  await openPane('Projects');
  await page.locator('[data-project="/p/pier"]').click();
  await page.locator('.projects-inspector [aria-haspopup="menu"]').click();
  await page.locator('.menu-item::-p-text(Project memory)').click();
  await page.locator('.dialog button::-p-text(Add memory)').click();
  await page.locator('.dialog textarea').fill('Mine.');
  const theirs = { id: 'theirs', title: '', content: 'Theirs.' };
  await page.evaluate(`memory = [${JSON.stringify(theirs)}]`);
  await page.locator('.dialog .btn-primary').click();
  await page.locator('.dialog .btn::-p-text(Load that version)').wait();
  // The first press has only raised the question; the other entry is still there untouched.
  expect(await page.evaluate('memory')).toEqual([theirs]);
  // Pressing the same button again, with the question on view, confirms it. The one entry left is
  // the user's own, so it replaces the other instead of joining it.
  await page.locator('.dialog .btn-primary').click();
  await expect
    .poll(() => page.evaluate('memory'))
    .toEqual([expect.objectContaining({ content: 'Mine.' })]);
});
