/*
 * Opens plugin pages in a whole application, as windows of their own and as views in the work
 * panel, and checks their layout, their reach and who gets the keyboard. Scripts evaluated in the
 * main page play the user, while the shell's lists of windows and views show what came of it. The
 * first three tests load a plugin and unload it again. The last three build on each other: the
 * work panel that the view test opens is where the browser is chosen, and its address bar is used
 * again at the end.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { Page, ShellWindow } from '#platform';
import { type BrowserState, IPC } from '#shared/ipc';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';

/**
 * The tests find a window by this title. The padding of 12px is known beforehand, so that whatever
 * the host adds to it can be measured.
 */
const pageWith = (content: string) => `<!doctype html><title>Harbour</title>
  <style>body { margin: 0; padding: 12px; color: rgb(1, 2, 3) }</style>${content}`;
/**
 * A plugin gets the whole set, and its manifest picks the page. The handler joins channel and
 * sender: 'tides' with { from: 'me' } gives 'tides for me'.
 */
const FILES = {
  'main.js': `module.exports = { onPanelInvoke: (channel, { from }) => channel + ' for ' + from };`,
  'plain.html': '<!doctype html><title>Plain</title><p>plain</p>',
  'old.html': pageWith('<p>old</p>'),
  'view.html': pageWith(`<p id="shown"></p><script>
    shown.textContent = new URLSearchParams(location.search).get('wexaViewOpen');
    pluginBridge.on('view:open', ({ path }) => { shown.textContent = path; });</script>`),
};

let whole: WholeApplication;
let page: Page;

async function load(id: string, more: object): Promise<void> {
  const folder = join(whole.folder, id);
  const manifest = { id, name: id, version: '1.0.0', main: 'main.js', schemaVersion: 1, ...more };
  for (const [name, text] of Object.entries({
    ...FILES,
    'manifest.json': JSON.stringify(manifest),
  })) {
    // Makes the plugin's folder as well, and accepts one that is there already.
    await mkdir(dirname(join(folder, name)), { recursive: true });
    await writeFile(join(folder, name), text);
  }
  await whole.application.plugins.loadFromPath(folder);
}

beforeAll(async () => {
  whole = await startWholeApplication();
  ({ page } = whole);
});
afterAll(() => whole.end());

/**
 * Calls the application through the bridge in its own page. The arguments travel as JSON within
 * the script, so they have to be values that JSON can hold.
 */
const ask = (key: string, ...args: unknown[]) =>
  page.evaluate(
    `wexaDesktop.invoke(wexaDesktop.channels.invoke.${key}, ...${JSON.stringify(args)})`,
  );

it("opens a plugin's window, whose page reaches its plugin and keeps clear of the buttons", async () => {
  await load('demo.window', { permissions: ['ui.panel', 'fs.read'], ui: { panel: 'old.html' } });
  expect(await ask('pluginOpenPanel', 'demo.window')).toMatchObject({ ok: true });
  const window = whole.shell.windows.all.find(({ page: { title } }) => title === 'Harbour');
  const { page: panel } = window as ShellWindow;
  const top = `getComputedStyle(document.body).paddingTop`;
  const height = `getComputedStyle(document.documentElement).getPropertyValue('--wexa-plugin-titlebar-height')`;
  // The page's own 12px and the 46px of the title bar make 58px. Without that sum, the content
  // would begin beneath the window's buttons.
  expect(await panel.evaluate(`[${top}, ${height}]`)).toEqual(['58px', '46px']);
  expect(await panel.evaluate(`pluginBridge.invoke('tides', { from: 'me' })`)).toBe('tides for me');
  // The manifest grants fs.read but no writing.
  await expect(panel.evaluate(`pluginBridge.invoke('fs.writeText', {})`)).rejects.toThrow(
    /missing permission/,
  );
  // The application's own bridge must not exist in a plugin's page, which has pluginBridge
  // instead.
  expect(await panel.evaluate('typeof wexaDesktop')).toBe('undefined');

  // What the user drops there, and nothing else, the page may read.
  const note = join(whole.folder, 'note.txt');
  await writeFile(note, 'high water');
  // Takes a JavaScript expression, not a plain path: once a quoted string, once the name of a
  // variable in the drop listener. Registering yields a grant, and stat has to show it along with
  // the path.
  const read = (path: string) => `pluginBridge.invoke('fs.registerDropped', { path: ${path} })
    .then(({ grantId }) => pluginBridge.invoke('fs.stat', { path: ${path}, grantId }))`;
  await expect(panel.evaluate(read(JSON.stringify(note)))).rejects.toThrow(/not dropped/);
  // Keeps the pending promise in a global of the page, to be read after the drop. The expression
  // ends in 0, so evaluate is not handed that promise now. Without preventDefault on dragover, the
  // browser would not let the page receive a drop.
  await panel.evaluate(`size = new Promise((done, fail) => addEventListener('drop', ({ dataTransfer }) => {
    const path = pluginBridge.getDroppedFilePath(dataTransfer.files[0]);
    ${read('path')}.then((stat) => done(stat.size), fail);
  })), addEventListener('dragover', (event) => event.preventDefault()), 0`);
  const data = { items: [], files: [note], dragOperationsMask: 1 };
  // A drop has to follow an enter and an over, as with a real mouse; the events go in through the
  // debugger, so the browser itself builds the dataTransfer.
  for (const type of ['dragEnter', 'dragOver', 'drop']) {
    await panel.debugger.send('Input.dispatchDragEvent', { type, x: 100, y: 100, data });
  }
  // 'high water' has 10 characters of one byte each.
  expect(await panel.evaluate('size')).toBe(10);

  await whole.application.plugins.unload('demo.window');
  // The window may go a little after unload has returned.
  await vi.waitFor(() => expect(window?.isDestroyed).toBe(true));
});

it('writes a page that names no colours so that it can be read in the dark, too', async () => {
  await load('demo.plain', { permissions: ['ui.panel'], ui: { panel: 'plain.html' } });
  await ask('pluginOpenPanel', 'demo.plain');
  const panel = whole.shell.windows.all.find(({ page: { title } }) => title === 'Plain')?.page;
  // Makes the page believe in a dark system, whatever the machine that runs the test prefers.
  const features = [{ name: 'prefers-color-scheme', value: 'dark' }];
  await panel?.debugger.send('Emulation.setEmulatedMedia', { features });
  const color = await panel?.evaluate('getComputedStyle(document.body).color');
  // The page has no style of its own, so white text can come just from what the host adds.
  expect(color).toBe('rgb(255, 255, 255)');
  await whole.application.plugins.unload('demo.plain');
});

it("hears what a plugin's page says as its window closes", async () => {
  const folder = join(whole.folder, 'demo.farewell');
  await load('demo.farewell', { permissions: ['ui.panel'], ui: { panel: 'old.html' } });
  // load has written the common main.js and started it, so this file replaces it and the plugin is
  // loaded a second time. The new handler keeps a text that it is given, and answers with the kept
  // one when it gets none.
  await writeFile(
    join(folder, 'main.js'),
    `let kept; module.exports = { onPanelInvoke: (channel, { text }) => text ? (kept = text) : kept };`,
  );
  await whole.application.plugins.loadFromPath(folder);
  const open = async () => {
    await ask('pluginOpenPanel', 'demo.farewell');
    return whole.shell.windows.all.find(
      ({ page: { title } }) => title === 'Harbour',
    ) as ShellWindow;
  };
  const window = await open();
  // Uses send, which expects no answer, because the page is about to go away and could not wait
  // for one.
  await window.page.evaluate(
    `addEventListener('pagehide', () => pluginBridge.send('keep', { text: 'high water' })), 0`,
  );
  window.close();
  // The kept text lives in the plugin's process, so a second window can ask for what the first one
  // said last.
  const { page: next } = await open();
  await vi.waitFor(async () =>
    expect(await next.evaluate(`pluginBridge.invoke('kept')`)).toBe('high water'),
  );
  await whole.application.plugins.unload('demo.farewell');
});

/** The window opens a tab of the browser for its agent. */
async function openForAgent(bar: Page, url: string): Promise<void> {
  // The event below has to name the session that this browser belongs to, and the address bar is
  // asked for it.
  const state = await bar.evaluate(`pluginBridge.invoke('browser.getState')`);
  const { sessionId } = state as BrowserState;
  page.send(IPC.event.browserPreview, { sessionId, url });
  // Returns once the address bar shows the new tab, so that a test can then judge whether the
  // focus has moved.
  await vi.waitFor(async () =>
    expect(await bar.evaluate(`document.querySelector('input').value`)).toBe(url),
  );
}

const press = (name: string) =>
  vi.waitFor(async () => {
    // Matches the beginning of the label, or of the text where there is no label. Search and click
    // are one script, so the button cannot vanish between them, and a round without a match clicks
    // nothing and is tried again. The name stands in single quotes and must not contain one.
    const isThere = await page.evaluate(`{
      const found = [...document.querySelectorAll('button')].find((one) =>
        (one.ariaLabel ?? one.textContent).startsWith('${name}'));
      found?.focus();
      found?.click();
      !!found;
    }`);
    expect(isThere).toBe(true);
  });

const togglePanel = () =>
  page.evaluate(
    `dispatchEvent(new KeyboardEvent('keydown', { code: 'KeyJ', key: 'j', ctrlKey: true }))`,
  );
/**
 * Throws if the work panel is not open, so a test that calls this needs the panel first.
 */
const openList = () =>
  page.evaluate(`document.querySelector('.work-panel [aria-label="New"]').click()`);

it('lays a view into the work panel, and takes it off for a dialog', async () => {
  await load('demo.view', {
    permissions: ['ui.view'],
    contributes: { views: [{ id: 'tide', title: 'Tides', entry: 'view.html', icon: 'clock' }] },
  });
  await ask('sessionCreate', { title: 'Moorings' });
  // Both are there for a page that comes later.
  page.reload();
  await press('Moorings');
  await togglePanel();
  await press('Tides');
  const { views } = whole.application.state.mainWindow as ShellWindow;
  await vi.waitFor(() => expect(views.all).toHaveLength(1));
  const view = views.all[0]?.page as Page;
  // In the panel there is no title bar to keep clear of, so the padding stays at 12px, where the
  // window above had 58px.
  await vi.waitFor(async () =>
    expect(
      await view.evaluate(`[document.documentElement.dataset.wexaPluginPanelShape,
        getComputedStyle(document.body).paddingTop]`),
    ).toEqual(['view', '12px']),
  );

  // Ctrl+K brings up the dialog. The view is a surface of its own that the page cannot cover, so
  // it has to leave the list meanwhile.
  await page.evaluate(
    `dispatchEvent(new KeyboardEvent('keydown', { code: 'KeyK', key: 'k', ctrlKey: true }))`,
  );
  await vi.waitFor(() => expect(views.all).toEqual([]));
  await page.evaluate(`document.activeElement.dispatchEvent(
    new KeyboardEvent('keydown', { key: 'Escape', code: 'Escape', bubbles: true, cancelable: true }))`);
  await vi.waitFor(() => expect(views.all).toHaveLength(1));
  // The same page object as before: the view was put back and not loaded anew, so its state
  // survives the dialog.
  expect(views.all[0]?.page).toBe(view);
});

it('gives the keyboard to the browser that was chosen, also where it shows a page already', async () => {
  await openList();
  await press('Browser');
  const { views } = whole.application.state.mainWindow as ShellWindow;
  // The error makes waitFor try again until the view is there, and leaves a result that cannot be
  // undefined.
  const bar = await vi.waitFor(() => {
    const view = views.all.find(({ page: { url } }) => url.includes('browser.html'));
    if (!view) throw new Error('there is no address bar');
    return view;
  });
  // Gives the browser a page to show, since the focus might otherwise be put in the address bar
  // just because the browser is empty.
  await bar.page.evaluate(
    `pluginBridge.invoke('browser.navigate', { url: 'http://127.0.0.1:9/' })`,
  );
  await openList();
  const focus = vi.spyOn(bar, 'focus');
  await press('Browser');
  // The browser was open already, so this focus comes from choosing it again and not from creating
  // it.
  await vi.waitFor(() => expect(focus).toHaveBeenCalled());

  // The frame has to keep the keyboard for the page that a link opens in another tab.
  const remove = vi.spyOn(views, 'remove');
  // Forgets the focus from above, so that what follows counts for the tab opened by the agent.
  focus.mockClear();
  await openForAgent(bar.page, 'http://127.0.0.1:11/');
  expect(focus).not.toHaveBeenCalled();
  // The first tab is labelled by its address; pressing it is a choice of the user, and so the
  // focus moves.
  await press('127.0.0.1:9');
  await vi.waitFor(() => expect(focus).toHaveBeenCalled());
  // The tabs changed twice while the address bar stayed in place. Taking it out and putting it
  // back could have cost it the keyboard.
  expect(remove).not.toHaveBeenCalledWith(bar);
});

it('brings the window that a view has for itself forward only for who asks for it', async () => {
  // Has the shell claim that it cannot embed views, so that the next one gets a window for itself.
  vi.spyOn(whole.shell.windows, 'canEmbed', 'get').mockReturnValue(false);
  const { views } = whole.application.state.mainWindow as ShellWindow;
  const [bar] = views.all;
  if (!bar) throw new Error('there is no address bar');
  const focus = vi.spyOn(bar, 'focus');
  // The earlier test spied on this same method, so its calls have to be cleared first.
  focus.mockClear();
  await openForAgent(bar.page, 'http://127.0.0.1:13/');
  const isApart = `document.querySelector('.work-panel').textContent.includes('Open again')`;
  // The panel offers 'Open again' in place of the view, which shows that the view now stands
  // apart.
  await vi.waitFor(async () => expect(await page.evaluate(isApart)).toBe(true));
  expect(focus).not.toHaveBeenCalled();
  await press('Open again');
  await vi.waitFor(() => expect(focus).toHaveBeenCalled());

  // With the tabs closed, choosing the browser has to open it afresh.
  await page.evaluate(
    `document.querySelectorAll('.work-panel-tab-close').forEach((button) => button.click())`,
  );
  focus.mockClear();
  await press('Browser');
  await vi.waitFor(() => expect(focus).toHaveBeenCalled());
  // Whoever opens the panel again may be writing a prompt.
  await togglePanel();
  const hasPanel = `document.querySelector('.work-panel') !== null`;
  // Waits until the panel is really gone; a second toggle sent too early might not open it again.
  await vi.waitFor(async () => expect(await page.evaluate(hasPanel)).toBe(false));
  focus.mockClear();
  await togglePanel();
  await vi.waitFor(() => expect(views.all).not.toEqual([]));
  // One request and its answer pass between page and application, which gives an unwanted focus
  // the time to show before the check.
  await ask('sessionList');
  expect(focus).not.toHaveBeenCalled();
});
