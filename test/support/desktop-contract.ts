/*
 * Registers a vitest suite that a Shell has to pass, whatever it draws its windows with. The
 * factory is called once, and the tests share that shell in order: windows of earlier tests can
 * still stand in later ones, and the last test quits it. open gives a test a window whose page has
 * loaded. State that must be right at once is read directly after the call, while events, which
 * may come later, are awaited through eventually.
 */
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import type { Shell, ShellWindow, WindowOptions } from '#platform';
import { eventually } from '#test/eventually';
import { pageFolder } from '#test/pages';

/** Tests the duties of every layer that drives a desktop. */
export function describeDesktop(
  name: string,
  create: (options: { folder: string; endProcess(code: number): void }) => Shell,
): void {
  describe(name, () => {
    const files = pageFolder({ 'app/index.html': '<!doctype html><title>One</title><p>hello' });
    // Takes the place of ending the process, so that the test of quitting can see the exit code
    // and the test run goes on.
    const ended = vi.fn();
    const shell = create({ folder: files.path(''), endProcess: ended });
    beforeAll(() => shell.application.whenReady());
    afterAll(async () => {
      // Also runs after the last test has quit the shell, so dispose has to cope with one that has
      // already closed its windows. The files go last because pages were loaded from them.
      await shell.dispose();
      files.remove();
    });

    // The options replace whole fields: a test that passes its own `page` loses the bridge and the
    // arguments given here.
    async function open(options: Partial<WindowOptions> = {}): Promise<ShellWindow> {
      const window = shell.windows.create({
        title: 'Window',
        size: { width: 700, height: 500 },
        page: { bridge: { path: files.path('bridge.js') }, arguments: ['--a=1', '--b'] },
        ...options,
      });
      // The blank in 'a b' shows whether the layer encodes the query so that the page reads back
      // the same text.
      await window.page.loadFile(files.path('app/index.html'), { surface: 'a b' });
      return window;
    }

    it('shows the bridge script its arguments, and the page what the script exposes', async () => {
      const { page } = await open();
      expect(await page.evaluate('bridge.arguments')).toEqual(['--a=1', '--b']);
      expect(await page.evaluate('new URLSearchParams(location.search).get("surface")')).toBe(
        'a b',
      );
      expect(await page.evaluate('typeof bridgeHost')).toBe('undefined');
    });

    it('answers requests with copies, and failures with their message', async () => {
      const { page } = await open();
      const stop = [
        shell.requests.handle('echo', (sender, ...args) => [sender.page === page, ...args]),
        shell.requests.handle('fail', () => {
          throw Object.assign(new Error('no such thing'), { errorCode: 'NOT_FOUND' });
        }),
      ];
      // These values break easily on the way: undefined, nested data with a letter beyond ASCII,
      // and bytes. The page itself compares b with undefined and picks d[1], so the test gets back
      // true and 255 rather than the values that are hard to carry.
      const script = 'bridge.invoke("echo", undefined, { a: [1, "ü"] }, new Uint8Array([0, 255]))';
      expect(
        await page.evaluate(`${script}.then(([a, b, c, d]) => [a, b === undefined, c, d[1]])`),
      ).toEqual([true, true, { a: [1, 'ü'] }, 255]);
      // String turns the caught error into text within the page. 'Error: no such thing' therefore
      // means that the message arrived with nothing put around it.
      const failure = (channel: string) =>
        page.evaluate(`bridge.invoke("${channel}").catch(String)`);
      expect(await failure('fail')).toBe('Error: no such thing');
      for (const end of stop) end();
      expect(await failure('echo')).toMatch(/no handler/);
    });

    it('pushes to the listeners of a channel until they unsubscribe', async () => {
      const { page } = await open();
      // The closing 0 is the value of the script. Without it that would be the unsubscribe
      // function, which can't be cloned on its way out of the page.
      await page.evaluate(
        'heard = []; stop = bridge.on("news", (payload) => heard.push(payload)); 0',
      );
      page.send('news', { n: 1 });
      page.send('other', { n: 2 });
      page.send('news', 'three');
      await eventually(async () =>
        expect(await page.evaluate('heard')).toEqual([{ n: 1 }, 'three']),
      );
      await page.evaluate('stop()');
      page.send('news', 4);
      expect(await page.evaluate('heard.length')).toBe(2);
    });

    it('closes a window only when no listener refuses', async () => {
      const window = await open();
      const closed = vi.fn();
      window.onClosed(closed);
      // Refusal has to work synchronously: isDestroyed is read right after close. Once this
      // listener is gone, the same call closes the window, and onClosed has fired once for the two
      // attempts.
      const stop = window.onClose((event) => event.refuse());
      window.close();
      expect(window.isDestroyed).toBe(false);
      stop();
      window.close();
      expect(window.isDestroyed).toBe(true);
      expect(window.page.isDestroyed).toBe(true);
      expect(closed).toHaveBeenCalledOnce();
      await expect(window.page.evaluate('1')).rejects.toThrow();
    });

    it('fails to load what is not there', async () => {
      const { page } = await open();
      await expect(page.loadFile(files.path('app/missing.html'))).rejects.toThrow();
      // The second is the reason on a machine without a network.
      await expect(page.load('https://nowhere.invalid/')).rejects.toThrow(
        /ERR_(?:NAME_NOT_RESOLVED|INTERNET_DISCONNECTED)/,
      );
    });

    it('moves and resizes, and remembers where it comes back to', async () => {
      const window = await open({
        position: { x: 40, y: 50 },
        minimumSize: { width: 300, height: 200 },
      });
      const heard: string[] = [];
      window.onMove(() => heard.push('move'));
      window.onResize(() => heard.push('resize'));
      window.onStateChange(() => heard.push('state'));
      expect(window.bounds).toEqual({ x: 40, y: 50, width: 700, height: 500 });
      // Fields left out keep their values: from 40, 50, 700 and 500, only x and width change,
      // which gives 60, 50, 800 and 500.
      window.setBounds({ x: 60, width: 800 });
      const placed = { x: 60, y: 50, width: 800, height: 500 };
      expect(window.bounds).toEqual(placed);
      // Waiting here also keeps these two events apart from those of maximize. The later check
      // asks only that 'state' is among them, as maximizing may move and resize too.
      await eventually(() => expect(heard).toEqual(['move', 'resize']));
      window.maximize();
      expect(window.isMaximized).toBe(true);
      expect(window.normalBounds).toEqual(placed);
      await eventually(() => expect(heard).toContain('state'));
      window.restore();
      expect([window.isMaximized, window.normalBounds]).toEqual([false, placed]);
      window.setFullScreen(true);
      expect(window.isFullScreen).toBe(true);
      window.setFullScreen(false);
      window.minimize();
      expect([window.isFullScreen, window.isMinimized]).toEqual([false, true]);
      window.destroy();
      // A destroyed window takes calls without throwing, and no longer counts as minimized,
      // although it was when it ended.
      window.setBounds({ x: 1 });
      expect([window.isMinimized, window.isVisible]).toEqual([false, false]);
    });

    it('tells when a window is shown, hidden and in front', async () => {
      const window = await open({ show: false });
      expect(window.isVisible).toBe(false);
      const heard: string[] = [];
      window.onShow(() => heard.push('show'));
      window.onFocus(() => heard.push('focus'));
      window.onHide(() => heard.push('hide'));
      window.show();
      window.focus();
      expect(window.isVisible).toBe(true);
      await eventually(() => expect(heard).toEqual(['show', 'focus']));
      expect(window.isFocused).toBe(true);
      window.hide();
      expect([window.isVisible, window.isFocused]).toEqual([false, false]);
      await eventually(() => expect(heard).toContain('hide'));
    });

    it('announces a page before it loads anything, and once it can be shown', async () => {
      const created: string[] = [];
      // The url is noted inside the listener, so it is the one at the time of the announcement and
      // not that of the file loaded later.
      const stop = shell.windows.onPageCreated((page) => created.push(page.url));
      const window = shell.windows.create({
        title: 'W',
        size: { width: 400, height: 300 },
        page: {},
      });
      // Subscribes before the load, since the event may come while loadFile is still pending.
      const ready = new Promise<void>((resolve) => window.onReadyToShow(resolve));
      await window.page.loadFile(files.path('app/index.html'));
      await ready;
      expect(created).toEqual(['']);
      expect(shell.windows.ofPage(window.page)).toBe(window);
      stop();
    });

    it('keeps a view when its window closes', async () => {
      const window = await open();
      const view = shell.windows.createView({ bridge: { path: files.path('bridge.js') } });
      view.setBounds({ x: 10, y: 20, width: 300, height: 200 });
      window.views.add(view);
      await view.page.loadFile(files.path('app/index.html'));
      expect(window.views.all).toEqual([view]);
      // The view was made by the shell and only added to the window, so its page must still run
      // scripts afterwards. Whoever made it has to close it, as the test does below.
      window.destroy();
      expect(await view.page.evaluate('typeof bridge')).toBe('object');
      const destroyed = vi.fn();
      view.page.onDestroyed(destroyed);
      view.page.close();
      expect(destroyed).toHaveBeenCalledOnce();
    });

    it('quits when nobody refuses, and closes all windows first', async () => {
      await open();
      const allClosed = vi.fn();
      shell.application.onAllWindowsClosed(allClosed);
      const asked = vi.fn();
      const stop = shell.application.onQuitRequested((event) => {
        asked();
        event.refuse();
      });
      shell.application.quit();
      await eventually(() => expect(asked).toHaveBeenCalledOnce());
      // Not an exact count, because earlier tests leave windows open. A refused quit must not have
      // closed them all.
      expect(shell.windows.all).not.toEqual([]);
      stop();
      shell.application.quit();
      await eventually(() => expect(ended).toHaveBeenCalledWith(0));
      // Windows closed by quitting don't count as the user closing the last one, so this listener
      // stays silent.
      expect(allClosed).not.toHaveBeenCalled();
      expect(shell.windows.all).toEqual([]);
    });
  });
}
