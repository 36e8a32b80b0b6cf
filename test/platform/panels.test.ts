/*
 * Operates dialogs and a menu in a real browser with the keys and clicks of a user, then compares
 * what the asking call returned. Every test goes through `answer`, which joins the two sides: the
 * call that opens a panel and the function that acts on its page. The browser and a folder of
 * sample files are shared. The test that makes a folder does so below `music`, so the list of the
 * top folder stays as `beforeAll` left it.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import type { Dialogs, MenuItem } from '#platform';
import { openPanelBrowser } from '#test/panel-browser';
import { createDialogs } from '../../src/platform/chromium/system/dialogs/index.ts';
import { createMenus } from '../../src/platform/chromium/system/menus.ts';
import { createPanels, type ShowPanel } from '../../src/platform/chromium/system/panels/index.ts';

let browser: Awaited<ReturnType<typeof openPanelBrowser>>;
let showPanel: ShowPanel;
let dialogs: Omit<Dialogs, 'setLook'>;
let folder: string;

beforeAll(async () => {
  browser = await openPanelBrowser();
  showPanel = createPanels({ ...browser, script: 'panel.js' });
  dialogs = createDialogs({ showPanel, applicationName: () => 'Tessary', hasSystemDialogs: false });
  // The temporary folder may itself lie behind a link, as on macOS. Resolving it first keeps such
  // a link out of the expected paths.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'panels-')));
  mkdirSync(join(folder, 'music/album'), { recursive: true });
  // The names test the filter and the order: an ending in capitals, 10 against 9, a hidden file
  // and one of another type.
  for (const name of ['b.PNG', 'a10.png', 'a9.png', '.hidden.png', 'notes.txt']) {
    writeFileSync(join(folder, name), '');
  }
});
afterAll(async () => {
  await browser.close();
  rmSync(folder, { recursive: true });
});

/** Opens a panel, acts on its page, and answers what came of it. */
async function answer<T>(ask: () => Promise<T>, act: (page: Page) => Promise<unknown>): Promise<T> {
  // The wait for a page begins before the question is asked, so a panel that opens at once is not
  // missed. The question itself is awaited last, since it settles only when the panel has been
  // dealt with.
  const next = browser.next();
  const asked = ask();
  // The last key closes the panel before it is let go.
  await act(await next).catch(() => {});
  return asked;
}

/**
 * Makes a function for `answer` that presses the keys strictly one after the other.
 */
const press =
  (...keys: Parameters<Page['keyboard']['press']>[0][]) =>
  async (page: Page) => {
    for (const key of keys) await page.keyboard.press(key);
  };

describe('a question', () => {
  // The last column is the index of the expected button. Enter takes `defaultId`, while Escape and
  // closing take `cancelId`. The arrows go round at the end: from 1 three steps right lead to 2, 0
  // and 1, and one step left to 0. Without going round they would end at 1.
  it.each([
    ['Enter', press('Enter'), 1],
    ['the arrow keys', press('ArrowRight', 'ArrowRight', 'ArrowRight', 'ArrowLeft', 'Enter'), 0],
    ['Escape', press('Escape'), 2],
    ['closing', (page: Page) => page.close(), 2],
    [
      'a click, once the end of a double click can no longer be meant',
      async (page: Page) => {
        await new Promise((passed) => setTimeout(passed, 600));
        await page.click('button:first-child');
      },
      0,
    ],
  ])('answers %s', async (_what, act, button) => {
    const question = {
      type: 'warning',
      message: '<b>Quit</b>?',
      buttons: ['Cancel', 'Close to tray', 'Quit'],
      defaultId: 1,
      cancelId: 2,
    } as const;
    // `as const` makes the list readonly, so a copy is passed where a changeable array is
    // expected.
    const ask = () => dialogs.messageBox({ ...question, buttons: [...question.buttons] });
    expect(await answer(ask, act)).toBe(button);
  });
});

describe('the file picker', () => {
  const names = (page: Page) =>
    page.$$eval('[role=option]', (rows) => rows.map((row) => row.textContent));

  it('shows what can be chosen, and chooses several', async () => {
    let shown: unknown;
    const filters = [{ name: 'Pictures', extensions: ['png'] }];
    const { paths } = await answer(
      () => dialogs.open({ choose: 'file', multiple: true, defaultPath: folder, filters }),
      async (page) => {
        // The rows arrive after the panel itself; read too early, the list would be empty.
        await page.waitForSelector('[role=option]');
        shown = await names(page);
        // Typing a letter moves to the first name that begins with it, here a9.png. Shift with the
        // arrow then adds a10.png below it.
        await page.keyboard.type('a');
        await page.keyboard.down('Shift');
        await page.keyboard.press('ArrowDown');
        await page.keyboard.up('Shift');
        await page.keyboard.press('Enter');
      },
    );
    // Folders come first and numbers count by value, so 9 stands before 10. The filter `png` also
    // lets `b.PNG` through, while the hidden file and the text file are left out.
    expect(shown).toEqual(['music', 'a9.png', 'a10.png', 'b.PNG']);
    expect(paths).toEqual([join(folder, 'a9.png'), join(folder, 'a10.png')]);
  });

  it('walks into folders, makes one, and chooses the one that is open', async () => {
    const { paths } = await answer(
      () => dialogs.open({ choose: 'folder', createFolder: true, defaultPath: folder }),
      async (page) => {
        await page.waitForSelector('[role=option]');
        await press('ArrowDown', 'Enter')(page);
        // Waiting for some row would not do, because the rows of the folder just left would
        // satisfy it.
        await page.waitForFunction(
          "document.querySelector('[role=option]')?.textContent === 'album'",
        );
        await page.click('text/New folder');
        await page.keyboard.type('live');
        await page.keyboard.press('Enter');
        // The path in the field shows that the new folder has been made and entered. Typing goes
        // on without a click, so the full path has to replace what the field holds.
        await page.waitForFunction("document.querySelector('input').value.endsWith('live')");
        await page.keyboard.type(join(folder, 'music/album'));
        await page.keyboard.press('Enter');
        // The first Enter goes to the typed folder. Only when the focus is back on the list does
        // the next one choose the folder that is open.
        await page.waitForFunction("document.activeElement?.role === 'listbox'");
        await page.keyboard.press('Enter');
      },
    );
    expect(paths).toEqual([join(folder, 'music/album')]);
  });

  it('takes the path of a file where one types it', async () => {
    const { paths } = await answer(
      () => dialogs.open({ choose: 'file', defaultPath: folder }),
      async (page) => {
        await page.waitForSelector('[role=option]');
        // Three clicks select the whole field, so that typing replaces its text.
        await page.click('input', { count: 3 });
        // The line break is typed as Enter, and the bare name is looked up in the folder that is
        // open.
        await page.keyboard.type('music\n');
        await page.waitForSelector('text/album');
        await page.click('input', { count: 3 });
        await page.keyboard.type(join(folder, 'notes.txt'));
        // The path has not been confirmed with Enter, so the button must take it from the field.
        await page.click('footer ::-p-text(Open)');
      },
    );
    expect(paths).toEqual([join(folder, 'notes.txt')]);
  });

  it('asks before a file is replaced, and says why a folder cannot be shown', async () => {
    let warning: unknown;
    const save = (name: string, act: (page: Page) => Promise<unknown>) =>
      answer(() => dialogs.save({ defaultPath: join(folder, name) }), act);
    const path = await save('notes.txt', async (page) => {
      // Enter must not come before the field has its name and the focus.
      await page.waitForFunction("document.activeElement?.value === 'notes.txt'");
      await page.keyboard.press('Enter');
      await page.waitForSelector('text/Replace');
      // The notice has to be read now, because the next Enter confirms the replacement and closes
      // the panel.
      warning = await page.$eval('[role=alert]', (notice) => notice.textContent);
      await page.keyboard.press('Enter');
    });
    expect([path, warning]).toEqual([
      join(folder, 'notes.txt'),
      'A file of that name is there already.',
    ]);
    let proposed: unknown;
    const nothing = await save('x', async (page) => {
      await page.click('input', { count: 3 });
      await page.keyboard.type(join(folder, 'mus\n'));
      await page.waitForSelector('text/There is nothing of that name.');
      // The slip is mended where it was made, with a proposal at hand.
      proposed = await page.$$eval('datalist option', (options) => options.map((o) => o.value));
      // Only the missing letters are typed: the field must have kept `mus` with the cursor at its
      // end for this to become `music`.
      await page.keyboard.type('ic\n');
      await page.waitForSelector('text/album');
      await page.keyboard.press('Escape');
    });
    // Escape gives undefined instead of a path.
    expect([nothing, proposed]).toEqual([undefined, [join(folder, 'music')]]);
  });
});

it('opens a menu and does what its key stands for', async () => {
  const click = vi.fn();
  const menus = createMenus({
    showPanel,
    applicationName: () => 'Tessary',
    cursor: () => ({ x: 5, y: 5 }),
  });
  const items: MenuItem[] = [
    { label: '&Reload', enabled: false, click: () => click('reload') },
    { label: 'More', submenu: [{ type: 'checkbox', label: 'On &top', click }] },
  ];
  await answer(
    async () => menus.popup(items, { bounds: {} } as never),
    async (page) => {
      await page.waitForSelector('[role=menuitem]');
      // The letter of a disabled item does nothing, one step down reaches `More`, Enter opens it,
      // and `t` is the letter marked by `&` in `On &top`.
      await press('r', 'ArrowDown', 'Enter', 't')(page);
    },
  );
  // The click may come after `popup` has returned, hence the wait. The single call carries true,
  // the new state of the checkbox; `Reload` would have added a call of its own.
  await vi.waitFor(() => expect(click.mock.calls).toEqual([[true]]));
});
