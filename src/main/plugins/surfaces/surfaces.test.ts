/*
 * Tests plugin panels and views together with their pages and the dock, on a shell that lives in
 * memory. `setUp` wires the hosts to one shared set of pages and state, and records bridge calls,
 * created pages and lost surfaces for the tests to look at. Panels open windows of their own.
 * Views have to be placed in the main window, so tests that show one call `openWindow` first. Much
 * of what the tests check is run as script inside a page, through the bridge that `bridge.js`
 * exposes.
 */
import { join, resolve } from 'node:path';
import { expect, it, vi } from 'vitest';
import { createMainEvents, createMainProcessState } from '#main/core';
import type { Page } from '#platform';
import { createMemoryShell, type MemoryPage, type MemoryWindow } from '#platform/memory';
import { fakeLoadedPlugin } from '#test/loaded-plugin';
import type { PageCall } from '../api/page-calls.ts';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';
import { createDock } from './dock.ts';
import { createPluginPages } from './pages.ts';
import { createPluginPanelHost } from './panels.ts';
import { createPluginViewHost } from './views.ts';

/**
 * The bridge script makes `bridge` a global of the page, which is how the strings given to
 * `evaluate` can call it.
 */
const files = {
  'page.html': '<title>Page</title>',
  // Hands the page all that a bridge script has.
  'bridge.js': `bridgeHost.expose('bridge', {
    invoke: (...args) => bridgeHost.invoke(...args), send: (...args) => bridgeHost.send(...args) })`,
};

/**
 * What a test passes is spread after `files`, so it adds to the fake plugin's settings or replaces
 * them.
 */
function setUp(manifest: Parameters<typeof fakeLoadedPlugin>[0] = {}) {
  const shell = createMemoryShell();
  const { run, end } = fakeLoadedPlugin({ files, ...manifest });
  const state = createMainProcessState(false);
  const events = createMainEvents();
  const calls: PageCall[] = [];
  const created: Page[] = [];
  shell.windows.onPageCreated((page) => created.push(page));
  const pages = createPluginPages({
    ...shell,
    state,
    bridgePath: join(run.path, 'bridge.js'),
    // Stands in for the plugin API: it keeps the call, with the run it was made for, and answers
    // with the channel's name.
    async invokePanelBridge(call) {
      calls.push(call);
      return call.channel;
    },
    onBlockedRequest: vi.fn(),
    onBridgeError: vi.fn(),
    log: vi.fn(),
  });
  // Panels and views share this spy, so a test tells them apart by the name it is called with.
  const onLost = vi.fn();
  const openExternal = vi.fn(async () => {});
  const panels = createPluginPanelHost({ ...shell, pages, state, onLost });
  const dock = createDock();
  const views = createPluginViewHost({
    windows: shell.windows,
    pages,
    dock,
    events,
    state,
    openExternal,
    onLost,
  });
  const htmlPath = join(run.path, 'page.html');
  // The event comes before the page is loaded, and it is how the view host learns of its window.
  // The page loads the same file as the plugin's panel, which the test with a stranger relies on.
  const openWindow = async () => {
    const window = shell.windows.create({ title: '', size: { width: 900, height: 700 }, page: {} });
    events.mainWindow.emit(window);
    await window.page.loadFile(htmlPath);
    return window;
  };
  return {
    shell,
    run,
    end,
    calls,
    panels,
    dock,
    views,
    onLost,
    openExternal,
    openWindow,
    request: { title: 'Panel', htmlPath },
    openView: (viewId: string, location?: string) =>
      views.open(run, { viewId, title: '', htmlPath, location }),
    // The page created last, whether of a window or of a view. Take it right after the `openView`
    // it belongs to, as a later one changes the answer.
    lastPage: () => created.at(-1) as MemoryPage,
  };
}
const nameOf = (run: LoadedPlugin, viewId: string) => ({ pluginId: run.id, viewId });

// Without a size a panel gets 480 by 360, and 200 by 100 is raised to 360 by 280. A widget takes 0
// as not given and gets 220 by 220, while a width of 50 is raised to 120 and the height of 500
// stays.
it.each([
  { ui: {}, size: [480, 360], more: { frame: 'none' } },
  { ui: { width: 200, height: 100, alwaysOnTop: true }, size: [360, 280], more: {} },
  { ui: { shape: 'widget' as const, width: 0, height: 0 }, size: [220, 220], more: {} },
  {
    ui: { shape: 'widget' as const, width: 50, height: 500, alwaysOnTop: true },
    size: [120, 500],
    more: { transparent: true, alwaysOnTop: true, skipTaskbar: true, resizable: false },
  },
])('opens the window that $ui asks for', async ({ ui, size: [width, height], more }) => {
  const { shell, panels, run, request } = setUp({ ui });
  await panels.open(run, request);
  const [window] = shell.windows.all as MemoryWindow[];
  expect(window?.options).toMatchObject({ size: { width, height }, ...more });
  // The second row asks to stay on top too, but is no widget, so its window must not.
  expect(window?.isAlwaysOnTop).toBe(ui.shape === 'widget' && ui.alwaysOnTop === true);
});

it('has one window for a plugin, and takes it away when the page does not go', async () => {
  const { shell, panels, run, request } = setUp();
  // Neither call waits for the other, so the second must join a window that is still being opened.
  await Promise.all([panels.open(run, request), panels.open(run, request)]);
  expect(shell.windows.all).toHaveLength(1);
  shell.windows.all[0]?.minimize();
  await panels.open(run, request);
  expect(shell.windows.all[0]?.isMinimized).toBe(false);
  // The page refuses to be closed, and `close` must still leave no window behind.
  shell.windows.all[0]?.onClose(({ refuse }) => refuse());
  await panels.close(run.id);
  expect(shell.windows.all).toEqual([]);
});

it('knows a page by itself, and a dropped file once', async () => {
  const { shell, panels, run, request, calls, openWindow } = setUp();
  await panels.open(run, request);
  const page = shell.windows.all[0]?.page as MemoryPage;
  const file = resolve('/a/file');
  const dropped = JSON.stringify({ path: file });
  const register = `bridge.invoke('wexa-plugin-panel-invoke', ['fs.registerDropped', ${dropped}])`;
  // The drop is announced just before the file is registered, in one script, so that the first
  // call finds it waiting.
  await page.evaluate(
    `bridge.send('wexa-plugin-panel-drop', [[${JSON.stringify(file)}, 7, '']]), ${register}`,
  );
  // The same registration again. The drop was used up by the first, so this call arrives without a
  // `droppedPath`.
  await page.evaluate(register);
  expect(calls.map(({ run: caller, droppedPath }) => [caller, droppedPath])).toEqual([
    [run, file],
    [run, undefined],
  ]);
  const control = (action: string) =>
    page.evaluate(`bridge.invoke('wexa-plugin-panel-window-control', ['${action}'])`);
  expect(await control('toggleMaximize')).toEqual({ maximized: true });
  await expect(control('explode')).rejects.toThrow('unsupported panel window control action');

  // This page shows the very file that the panel shows, yet is refused: what counts is which page
  // asks, not its address.
  const stranger = { page: (await openWindow()).page, frame: undefined };
  await expect(
    shell.requests.request(stranger, 'wexa-plugin-panel-invoke', ['ui.showToast', {}]),
  ).rejects.toThrow('invalid panel invoker');
});

it('keeps a page within the files of its plugin', async () => {
  const { shell, panels, run, request } = setUp({ net: { domains: ['Example.com'] } });
  await panels.open(run, request);
  const page = shell.windows.all[0]?.page as MemoryPage;
  // The plugin lists this domain for its network use, but that gives its page no right to navigate
  // there.
  expect(page.navigate('https://example.com/')).toBe(false);
  expect(page.navigate(page.url)).toBe(true);
});

// `localhost` or a `*.lan` pattern among the domains opens the local network; ordinary domains do
// not, even with a wildcard.
it.each([
  { domains: ['files.example', '*.tides.example'], isAllowed: false },
  { domains: ['files.example', 'localhost'], isAllowed: true },
  { domains: ['*.lan'], isAllowed: true },
])("may reach the user's own network with $domains: $isAllowed", ({ domains, isAllowed }) => {
  const { shell, openView } = setUp({ net: { domains } });
  // The spy has to be in place before the view opens, because opening it is what sets the handler.
  const setHandler = vi.spyOn(shell.sessions.default, 'setPermissionHandler');
  openView('one');
  const mayUse = setHandler.mock.lastCall?.[0];
  expect(mayUse?.({ permission: 'loopback-network', origin: '' })).toBe(isAllowed);
});

it('keeps the window of a plugin that is loaded again, for its next run', async () => {
  const { shell, panels, run, request, calls, lastPage } = setUp();
  await panels.open(run, request);
  const window = shell.windows.all[0];
  // A copy has the same manifest but is another object, so `toBe` below can tell the new run from
  // the old.
  const next = { ...run } as LoadedPlugin;
  panels.hold(run);
  panels.resume(next);
  // `resume` returns before the new page can answer. The last page is looked up at each try, as it
  // may be replaced meanwhile.
  await vi.waitFor(async () => {
    await lastPage().evaluate(`bridge.invoke('wexa-plugin-panel-invoke', ['own'])`);
    expect(calls.at(-1)?.run).toBe(next);
  });
  expect(shell.windows.all).toEqual([window]);

  panels.hold(next);
  // The new manifest asks for a different window, so the held one can't be carried over and is
  // closed.
  panels.resume({ ...run, manifest: { ...run.manifest, ui: { width: 900 } } } as LoadedPlugin);
  await vi.waitFor(() => expect(shell.windows.all).toEqual([]));
});

// `shown` is the oldest of five views but is on screen, so the limit of four takes `second`
// instead. Bounds are rounded on the way to the dock: 10.4 becomes 10.
it('keeps four views alive, and the one on screen in any case', async () => {
  const { views, run, openView, openWindow, lastPage, dock } = setUp();
  const window = await openWindow();
  openView('shown');
  const first = lastPage();
  views.setBounds({ x: 10.4, y: 20, width: 300, height: 400 }, [
    { x: 20, y: 30, width: 5, height: 5 },
  ]);
  views.setVisible(nameOf(run, 'shown'), true);
  expect(dock.current).toMatchObject({ viewId: 'shown', bounds: { x: 10, width: 300 } });
  openView('second');
  const second = lastPage();
  for (const viewId of ['third', 'fourth', 'fifth']) openView(viewId);
  expect([first.isDestroyed, second.isDestroyed]).toEqual([false, true]);
  // Four pages are alive, but only the one on screen is attached to the window.
  expect(window.views.all).toHaveLength(1);

  // The page that is being loaded could not get the view out of its way.
  window.page.reload();
  expect([dock.current, window.views.all]).toEqual([null, []]);
  // The reload takes the view off the window without ending its page, so it can be shown again as
  // it was.
  expect(first.isDestroyed).toBe(false);
});

it("opens what the user has pressed in a view, and nothing of the page's own accord", () => {
  const { openView, lastPage, openExternal } = setUp();
  openView('one');
  // With `false` the page acts without the user, and nothing may open; the next call counts as a
  // press.
  lastPage().openWindow('https://tides.example/?secret', false);
  lastPage().openWindow('https://tides.example/');
  expect(openExternal.mock.calls).toEqual([['https://tides.example/']]);
});

it('gives up the keyboard of a view only while nobody writes there', async () => {
  const { views, run, openView, openWindow, lastPage, dock } = setUp();
  await openWindow();
  openView('one');
  views.setVisible(nameOf(run, 'one'), true);
  const page = lastPage();
  // Gives the page a `document` with just what the keyboard check reads. The closing `, 0` makes
  // the script yield a number instead of that object.
  await page.evaluate('document = { hasFocus: () => true, body: {} }, 0');
  const hasKeyboard = async (active: string) => {
    await page.evaluate(`document.activeElement = ${active}, 0`);
    return dock.current?.hasKeyboard();
  };
  // The body is the active element when no field has the focus. Any other element may be one the
  // user writes in.
  expect([await hasKeyboard('document.body'), await hasKeyboard('{}')]).toEqual([true, false]);
});

it('tells a view what to show, by its address or by an event', async () => {
  const { openView, lastPage } = setUp();
  openView('files', 'one.txt');
  // Both calls come before the page has loaded, so no event is needed: the later location replaces
  // the first in the address.
  openView('files', 'two.txt');
  const page = lastPage();
  await new Promise<void>((loaded) => page.onLoadFinished(loaded));
  expect(new URL(page.url).searchParams.get('wexaViewOpen')).toBe('two.txt');
  // Spaces around a location don't count, so this is the one already shown and sends nothing, and
  // neither does the call without a location. Only 'three.txt' becomes an event.
  openView('files', ' two.txt ');
  openView('files');
  openView('files', 'three.txt');
  const channel = 'wexa-plugin-panel-event:view:open';
  expect(page.sent).toEqual([{ channel, payload: { path: 'three.txt' } }]);
});

it('hands the keys of the window on, and tells when a view has died', async () => {
  const { views, run, openView, openWindow, lastPage, onLost, dock } = setUp();
  const window = await openWindow();
  const pressed = vi.fn();
  window.page.onKey(pressed);
  openView('one');
  views.setVisible(nameOf(run, 'one'), true);
  const page = lastPage();
  // The key for commands differs by platform: meta on macOS, control elsewhere.
  const command = { [process.platform === 'darwin' ? 'meta' : 'control']: true };
  const search = { code: 'KeyK', ...command };
  // `press` answers false for a key that the view doesn't get. The search shortcut goes to the
  // window's page instead, while Control+C stays with the view.
  expect([page.press(search), page.press({ code: 'KeyC', control: true })]).toEqual([false, true]);
  expect(pressed).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(search));
  // Whoever makes the sidebar go has nothing to type into the window.
  expect(page.wasFocused).toBe(false);
  // After this shortcut the view's page is given the keyboard, which the search shortcut did not
  // do.
  page.press({ code: 'KeyB', ...command });
  expect(page.wasFocused).toBe(true);
  // A crash must be reported once, with the view's name and the reason, and must also clear the
  // dock, which would otherwise still point at a dead page.
  page.crash();
  expect(onLost).toHaveBeenCalledExactlyOnceWith(nameOf(run, 'one'), 'crashed');
  expect(dock.current).toBeNull();
});
