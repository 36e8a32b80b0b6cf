/*
 * Drives the browser host from outside against an in-memory shell, with the window, dock, plugin
 * registry and events that it needs. Each test starts from a fresh bench whose docked view has
 * already made room for a page. The tests act as the window when they choose tabs, as the agent or
 * the address bar when they navigate, and as the page when they touch the memory page itself.
 * Results are read from the window's views, the states sent out and the spies. Loading is
 * asynchronous, so what is on screen is mostly waited for, while a direct check means that the
 * effect has to be immediate.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { createContributions } from '#main/contributions';
import { createMainEvents } from '#main/core';
import { createDock } from '#main/plugins';
import { createMemoryShell, type MemoryPage } from '#platform/memory';
import type { BrowserState } from '#shared/ipc';
import { createBrowserHost } from './host.ts';

const BROWSER = 'wexa.browser';
/**
 * Shared by all tests, spies included. A behaviour that one test gives to a spy lasts until
 * something sets it again.
 */
const VIEW = {
  pluginId: BROWSER,
  viewId: 'browser',
  view: { focus: vi.fn(), isFocused: false },
  bounds: { x: 100, y: 0, width: 400, height: 300 },
  holes: [],
  zoom: 1,
  pressKey: vi.fn(),
  hasKeyboard: vi.fn(async () => false),
};
/**
 * Leaves a strip of 36 at the top of the view and fills the rest: 36 + 264 = 300, the view's
 * height.
 */
const HOLE = { x: 0, y: 36, width: 400, height: 264 };

function bench() {
  const shell = createMemoryShell();
  const events = createMainEvents();
  const dock = createDock();
  const contributions = createContributions();
  const plugin = {};
  // The same object is the key for `release` later, which is how a test takes the plugin away.
  contributions.add('plugins', plugin, { pluginId: BROWSER, name: 'Browser', path: '/' });
  const openTab = vi.fn();
  const onOpenUrl = vi.fn();
  const host = createBrowserHost({
    windows: shell.windows,
    session: shell.sessions.default,
    openExternal: vi.fn(),
    openFile: vi.fn(),
    windowKeys: () => [],
    leavesKeyboard: () => false,
    events,
    dock,
    contributions,
    getFileRoot: async () => undefined,
    getScratchDir: () => undefined,
    openTab,
    onOpenUrl,
  });
  const window = shell.windows.create({ title: '', size: { width: 900, height: 600 }, page: {} });
  // The host takes its window from this event. Without one it hides the active page instead of
  // showing it.
  events.mainWindow.emit(window);
  const states: BrowserState[] = [];
  // The host only emits for the active page, so the last state is about the tab on screen and not
  // about one in the background.
  events.browser.event((state) => states.push(state));
  // Has to come before the hole, which is stored with the size of the view docked at that moment.
  // Without a view that would be 0 by 0.
  dock.set(VIEW);
  host.setGuestHole(BROWSER, HOLE);
  const shown = () => window.views.all.map(({ page }) => page.url);
  // Called without addresses, it waits until no page is on screen.
  const expectShown = (...urls: string[]) => vi.waitFor(() => expect(shown()).toEqual(urls));
  const pageOnScreen = () => window.views.all[0]?.page as MemoryPage;
  return {
    shell,
    host,
    window,
    dock,
    contributions,
    plugin,
    openTab,
    onOpenUrl,
    states,
    expectShown,
    pageOnScreen,
  };
}

let one: ReturnType<typeof bench>;
beforeEach(() => {
  // A test that gives the view the keyboard would otherwise pass it on to the next test.
  VIEW.hasKeyboard.mockResolvedValue(false);
  one = bench();
});
/**
 * Without `tabId` the call counts as the agent's. With one it counts as the address bar's, which
 * may also hand over the keyboard.
 */
const go = (url: string, sessionId: string, tabId?: string) =>
  one.host.navigate({ url }, { sessionId, ...(tabId && { tabId }) });

it('shows the page of the tab that is chosen, as it was left', async () => {
  const { host, expectShown, states, pageOnScreen } = one;
  host.setChromeSession('a', '1', 'one.example');
  await expectShown('http://one.example/');
  host.setChromeSession('b', '2', 'two.example');
  await expectShown('http://two.example/');
  const page = pageOnScreen();
  // No tab is named and another session is active, so the host falls back on the tab last selected
  // in "a", which is "1".
  host.setChromeSession('a');
  await expectShown('http://one.example/');
  host.setChromeSession('b');
  // Not waited for: the page was only hidden, so choosing its tab shows the same object again
  // without loading.
  expect(pageOnScreen()).toBe(page);
  expect(states.at(-1)).toMatchObject({ url: 'http://two.example/', sessionId: 'b', tabId: '2' });
});

it('opens tabs where they were after the window has loaded anew, and forgets closed ones', async () => {
  const { host, window, expectShown, pageOnScreen, openTab } = one;
  host.setChromeSession('a', '1', 'one.example');
  await expectShown('http://one.example/');
  pageOnScreen().navigate('http://one.example/next');
  await expectShown('http://one.example/next');

  // The start of a load ends all pages and selections, but the last address of each tab is kept.
  window.page.reload();
  await expectShown();
  // The window has to make a tab for what the agent opens before the user comes back.
  await go('agent.example', 'a');
  expect(openTab).toHaveBeenCalledWith('a', 'agent.example');
  host.setChromeSession('a', '1', 'one.example');
  // The remembered address wins over the one passed in, hence `/next`.
  await expectShown('http://one.example/next');

  // Closing also drops the remembered address, so the same call as before now opens the address it
  // is given.
  host.close('a', '1');
  await expectShown();
  host.setChromeSession('a', '1', 'one.example');
  await expectShown('http://one.example/');
});

it('opens a page for the agent without taking that of another session off the screen', async () => {
  const { host, openTab, expectShown } = one;
  host.setChromeSession('a', '1', 'one.example');
  await expectShown('http://one.example/');
  expect(await go('agent.example', 'b')).toMatchObject({ url: 'http://agent.example/' });
  expect(openTab.mock.calls).toEqual([['b', 'agent.example']]);
  await expectShown('http://one.example/');
  // This page has no tab yet. It is found as the latest page of its session that still waits for
  // one.
  expect(host.getState({ sessionId: 'b' })?.url).toBe('http://agent.example/');
  expect(host.getState({})?.url).toBe('http://one.example/');

  // The tab that the window makes of it has the same page.
  await go('agent.example/next', 'b');
  // The tab is matched by the address first announced, although the page has moved on to `/next`.
  // As the page has already loaded, that address is not opened again.
  host.setChromeSession('b', '2', 'agent.example');
  await expectShown('http://agent.example/next');
  expect(openTab).toHaveBeenCalledTimes(1);
});

it('opens further tabs for the agent of a session that nobody looks at', async () => {
  const { host, openTab, expectShown } = one;
  host.setChromeSession('b', '2', 'agent.example');
  await expectShown('http://agent.example/');
  host.setChromeSession('a', '1', 'one.example');
  await expectShown('http://one.example/');
  // Unlike `navigate`, `open` makes a new page each time and clears the session's selected tab, so
  // the agent's calls go to the newest page.
  await host.open('b', 'next.example');
  await host.open('b', 'last.example');
  expect(openTab).toHaveBeenCalledTimes(2);
  expect(host.getState({ sessionId: 'b' })?.url).toBe('http://last.example/');
  await expectShown('http://one.example/');

  await go('last.example/more', 'b');
  // The tabs arrive in the opposite order to the pages. Each still gets its own page, because the
  // announced address decides and not the order.
  host.setChromeSession('b', '4', 'last.example');
  await expectShown('http://last.example/more');
  host.setChromeSession('b', '3', 'next.example');
  await expectShown('http://next.example/');
});

it('shows a page only in the view of the plugin that has made room for it', async () => {
  const { host, dock, expectShown } = one;
  host.setChromeSession('a', '1', 'one.example');
  await expectShown('http://one.example/');
  dock.set({ ...VIEW, pluginId: 'other.plugin' });
  await expectShown();
  dock.set(VIEW);
  await expectShown('http://one.example/');
  // Ignored, since only the plugin that owns the hole can hide the page.
  host.setGuestVisible('other.plugin', false);
  await expectShown('http://one.example/');
  // There is one hole for all plugins. This replaces the browser's, whose docked view then has no
  // room for a page.
  host.setGuestHole('other.plugin', HOLE);
  await expectShown();
});

it('tells why a page can not be had, and tries it again when asked to, or when its tab is chosen again', async () => {
  const { host, states, expectShown } = one;
  host.setChromeSession('a', '1', 'one.example');
  await expectShown('http://one.example/');
  expect(await go('gone.invalid', 'a', '1')).toBeNull();
  await expectShown();
  expect(states.at(-1)).toMatchObject({
    url: 'http://gone.invalid/',
    isLoading: false,
    loadError: 'ERR_NAME_NOT_RESOLVED',
  });
  await expect(host.snapshot({})).rejects.toMatchObject({ errorCode: 'UNAVAILABLE' });
  // The console answers with an empty list where other calls for a failed page throw.
  expect(await host.console(undefined, {})).toEqual({ messages: [] });

  // Another tab has to be chosen in between, because choosing the active one again returns before
  // anything is loaded.
  const comeBack = () => {
    host.setChromeSession('b', '2');
    host.setChromeSession('a', '1');
  };
  for (const ask of [() => host.action('reload', {}), comeBack]) {
    ask();
    // Checked at once, as the wait below could otherwise be met by the error of the try before.
    expect(host.getState({})).toMatchObject({ url: 'http://gone.invalid/', isLoading: true });
    await vi.waitFor(() => expect(states.at(-1)?.loadError).toBe('ERR_NAME_NOT_RESOLVED'));
  }
  host.action('back', {});
  await expectShown('http://one.example/');
});

it('opens another page in place of one that hangs, unless it is stopped meanwhile', async () => {
  const { host, expectShown, pageOnScreen, states } = one;
  host.setChromeSession('a', '1', 'one.example');
  await expectShown('http://one.example/');
  const hanging = pageOnScreen();
  hanging.hangs = true;
  // Not awaited, so that the stop arrives while the address is still being opened.
  const stopped = go('two.example', 'a', '1');
  host.action('stop', {});
  expect(await stopped).toBeNull();
  expect(states.at(-1)).toMatchObject({ loadError: 'ERR_ABORTED' });
  await go('three.example', 'a', '1');
  await expectShown('http://three.example/');
  expect(hanging.isDestroyed).toBe(true);
});

it('follows no link to other schemes, and opens no windows', async () => {
  const { host, onOpenUrl, expectShown, pageOnScreen } = one;
  host.setChromeSession('a', '1', 'one.example');
  await expectShown('http://one.example/');
  const page = pageOnScreen();
  for (const url of ['about:blank', 'data:text/html,a', 'ftp://a.example']) {
    expect(page.navigate(url)).toBe(false);
  }
  page.openWindow('https://two.example');
  page.openWindow('https://unasked.example', false);
  page.openWindow('file:///etc/passwd');
  // A press ten seconds ago no longer counts for a window that is opened now.
  page.pressedAt = Date.now() - 10_000;
  page.openWindow('https://late.example', false);
  page.pressedAt = Date.now();
  // The press is recent, but the navigation comes between it and the next window, which is
  // therefore refused too.
  await go('next.example', 'a', '1');
  page.openWindow('https://next.example/unasked', false);
  // One of the five calls gets through, with its address normalized by a final slash and with the
  // session of its page.
  expect(onOpenUrl.mock.calls).toEqual([['https://two.example/', 'a']]);
});

it('obeys the keys of a browser while the page has the keyboard', async () => {
  const { host, expectShown, pageOnScreen } = one;
  host.setChromeSession('a', '1', 'one.example');
  await expectShown('http://one.example/');
  await go('two.example', 'a', '1');
  const alone = { alt: false, control: false, meta: false, shift: false };
  pageOnScreen().pressKey({ ...alone, alt: true, code: 'ArrowLeft' });
  await expectShown('http://one.example/');
  // The modifier for shortcuts is Meta on macOS and Control elsewhere.
  const control = process.platform !== 'darwin';
  const toAddress = { ...alone, control, meta: !control, code: 'KeyL' };
  pageOnScreen().pressKey(toAddress);
  expect(VIEW.pressKey).toHaveBeenCalledWith(toAddress);
});

it('hands the keyboard from the address bar to the page that was opened there', async () => {
  const { host, pageOnScreen } = one;
  host.setChromeSession('a', '1');
  await go('one.example', 'a', '1');
  // The user has gone elsewhere meanwhile.
  expect(pageOnScreen().wasFocused).toBe(false);
  VIEW.hasKeyboard.mockResolvedValue(true);
  // The view has the keyboard now, but no tab is named, so the page does not get it.
  await go('two.example', 'a');
  expect(pageOnScreen().wasFocused).toBe(false);
  await go('three.example', 'a', '1');
  expect(pageOnScreen().wasFocused).toBe(true);
});

it('hands the keyboard from a page to the one that it opens in another tab, and from nowhere else', async () => {
  const { host, expectShown, pageOnScreen } = one;
  host.setChromeSession('a', '1');
  await go('one.example', 'a', '1');
  // Imitates a real view, which has the keyboard once it was focused. The host asks for that
  // before it passes the keyboard on.
  VIEW.view.focus.mockImplementation(() => VIEW.hasKeyboard.mockResolvedValue(true));
  void host.open('a', 'https://two.example');
  host.setChromeSession('a', '2', 'https://two.example');
  await expectShown('https://two.example/');
  expect(VIEW.view.focus).not.toHaveBeenCalled();

  pageOnScreen().wasFocused = true;
  // The page on screen has the keyboard, but belongs to session "a", so a page for "b" does not
  // take it.
  void host.open('b', 'https://elsewhere.example');
  expect(VIEW.view.focus).not.toHaveBeenCalled();
  // The keyboard waits in the docked view until the new page becomes active and shows, and goes on
  // to it from there.
  void host.open('a', 'https://three.example');
  host.setChromeSession('a', '3', 'https://three.example');
  await expectShown('https://three.example/');
  await vi.waitFor(() => expect(pageOnScreen().wasFocused).toBe(true));
});

it('lets a page ask before it leaves only who works there, and not about what is opened in its place', async () => {
  const { shell, host, expectShown, pageOnScreen } = one;
  const createView = vi.spyOn(shell.windows, 'createView');
  host.setChromeSession('a', '1', 'one.example');
  await expectShown('http://one.example/');
  // Asks the first page's own callback anew each time, so the answer follows the current state.
  const mayAsk = () => createView.mock.calls[0]?.[0].mayAskToStay?.();
  expect(mayAsk()).toBe(false);
  pageOnScreen().wasFocused = true;
  expect(mayAsk()).toBe(true);
  // Left unawaited to look at the answer while the new address is still loading.
  const opened = go('two.example', 'a', '1');
  expect(mayAsk()).toBe(false);
  await opened;
  expect(mayAsk()).toBe(true);
  host.setChromeSession('b', '2');
  expect(mayAsk()).toBe(false);
});

it('asks whether to leave a page only while its user is there, and not for long', async () => {
  const { host, expectShown, pageOnScreen } = one;
  host.setChromeSession('a', '1', 'one.example');
  await expectShown('http://one.example/');
  const page = pageOnScreen();
  vi.useFakeTimers();
  // Each question is checked at half its time and again at one and a half times. With 1 it is open
  // after 500 ms and gone by 1,500 ms, the user having left. With 30 it is open after 15 s and
  // gone by 45 s, though the user stayed.
  for (const [isThere, seconds] of [
    [false, 1],
    [true, 30],
  ] as const) {
    page.wasFocused = true;
    page.ask({ type: 'beforeunload', message: '' });
    vi.advanceTimersByTime(seconds * 500);
    expect(page.question).toBeDefined();
    page.wasFocused = isThere;
    vi.advanceTimersByTime(seconds * 1000);
    expect(page.question).toBeUndefined();
  }
  vi.useRealTimers();
});

it('ends its pages with its plugin', async () => {
  const { host, contributions, plugin, expectShown } = one;
  host.setChromeSession('a', '1', 'one.example');
  await expectShown('http://one.example/');
  expect(host.previewWorkspaceFile('a', 'index.html', '/')).toEqual({ ok: true });
  contributions.release(plugin);
  await expectShown();
  // The answer depends on the plugin being registered, not on the path.
  expect(host.previewWorkspaceFile('a', 'index.html', '/')).toMatchObject({ ok: false });
});

it('gives a page a window of its own where none can be laid into another', async () => {
  const { shell, host, dock, expectShown, pageOnScreen } = one;
  shell.windows.canEmbed = false;
  // An empty view is no obstacle here: without embedding, the page's window has a fixed size of
  // its own.
  dock.set({ ...VIEW, bounds: { x: 0, y: 0, width: 0, height: 0 } });
  host.setChromeSession('a', '1', 'one.example');
  await expectShown('http://one.example/');
  expect(pageOnScreen().wasFocused).toBe(false);
  // The window of the address bar lies over it.
  host.action('reload', { sessionId: 'a', tabId: '1' });
  // Naming a tab marks the call as the address bar's, and only then is the page's window focused
  // after an action.
  expect(pageOnScreen().wasFocused).toBe(true);
  dock.set(null);
  await expectShown();
});
