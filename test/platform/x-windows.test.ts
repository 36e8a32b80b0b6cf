/*
 * Drives a shell on a real X server with a window manager and checks what a user would see and do:
 * focus, dragging, stacking of views, closing, printing, notifications and permissions. The setup
 * starts server, message bus and window manager before the shell, because the browser inherits
 * their environment. Most tests open a frameless window at a fixed place, act through xdotool in
 * screen coordinates or through the page's protocol session, and wait with eventually until the
 * result shows. Shell, pointer and keyboard are shared, so the tests rely on running one after
 * another and on removing their windows.
 */
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import type { ProxyRules, Shell, WindowOptions } from '#platform';
import { createShell } from '#platform/chromium';
import { startTestBus, type TestBus } from '#test/desktop-bus';
import { eventually } from '#test/eventually';
import { pageFolder } from '#test/pages';
import { startProxy } from '#test/proxy';
import { connectScreen } from '#test/screen';
import { buildDisplayWorker, startXServer } from '#test/x-server';
import type { ProtocolSession } from '../../src/platform/chromium/browser/connection.ts';
import { findBrowser } from '../../src/platform/chromium/find-browser.mjs';
import type { ChromiumPage } from '../../src/platform/chromium/page/page.ts';
import { hasProgram } from '../../src/platform/chromium/system/programs.ts';
import type * as display from '../../src/platform/chromium/system/x11/display.ts';

/** From the sources, the thread that talks to the server has to be built first. */
const thread = vi.hoisted(() => ({ file: '' }));
// The path is read when connectDisplay is called, not when the mock is made, so the setup can fill
// it in later. Everything else in the module stays real.
vi.mock('../../src/platform/chromium/system/x11/display.ts', async (original) => {
  const { connectDisplay, ...others } = await original<typeof display>();
  return { ...others, connectDisplay: () => connectDisplay(thread.file) };
});

const hasDesktop = ['Xvfb', 'openbox', 'xdotool'].every(
  (program) => spawnSync('which', [program]).status === 0,
);

const NOTIFICATIONS = 'org.freedesktop.Notifications';

/** Needs a window manager: what is special about windows that somebody sees. */
describe.runIf(hasDesktop)('windows on an X server', () => {
  // The sheet fixes the geometry that the pointer tests count on: the top 40 pixels drag the
  // window, and the field begins right below them.
  const files = pageFolder({
    'app/index.html': `<!doctype html><title>One</title><link rel="stylesheet" href="main.css">
      <header>bar</header><input id="field">`,
    'app/main.css': 'body { margin: 0 } header { height: 40px; -webkit-app-region: drag }',
  });
  const display = process.env.DISPLAY;
  const browser = findBrowser() ?? '';
  let shell: Shell;
  let desktop: TestBus | undefined;
  /** The last notification that the panel was asked to show. */
  let shownAs: unknown[] = [];
  let stop = () => {};

  beforeAll(async () => {
    const server = await startXServer();
    // The browser looks once for a panel that shows notifications.
    if (hasProgram('dbus-daemon')) desktop = await startTestBus();
    // Each answer is a D-Bus signature followed by its values. Notify returns 7 as the
    // notification's id, and the click test has to send the same number back.
    await desktop?.play(NOTIFICATIONS, {
      GetCapabilities: () => ['as', ['actions', 'body']],
      GetServerInformation: () => ['ssss', 'panel', 'maker', '1', '1.2'],
      Notify(...content) {
        shownAs = content;
        return ['u', 7];
      },
    });
    const manager = spawn('openbox', { stdio: 'ignore' });
    stop = () => {
      manager.kill();
      server.stop();
    };
    // In place of the user's own browser: notes what it is to show.
    const script = `#!/bin/sh
      case "$*" in
        *--user-data-dir=*) exec '${browser}' "$@" ;;
        *) echo "$*" > '${files.path('passed-on')}' ;;
      esac`;
    // A start with --user-data-dir comes from the shell and becomes the real browser. A start
    // without it opens nothing: its arguments replace the content of passed-on.
    writeFileSync(files.path('browser'), script, { mode: 0o755 });
    vi.stubEnv('TESSARY_BROWSER', files.path('browser'));
    // Has to be set and built before the shell exists, since the mocked connectDisplay hands this
    // path on.
    thread.file = files.path('x11-worker.mjs');
    await buildDisplayWorker(thread.file);
    shell = createShell({ applicationPath: files.path(''), endProcess() {} });
    shell.application.setFolder('userData', files.path('data'));
    shell.application.setName('Tessary');
    await shell.application.whenReady();
  });
  afterAll(async () => {
    // The shell lets go of its browser while display and bus are still there.
    await shell.dispose();
    stop();
    desktop?.stop();
    process.env.DISPLAY = display;
    vi.unstubAllEnvs();
    files.remove();
  });

  const x = (...args: string[]) => execFileSync('xdotool', args, { encoding: 'utf8' }).trim();
  // Uses spawnSync because xdotool exits with an error when it finds no window, and here that is a
  // valid answer: empty output.
  const visible = () => spawnSync('xdotool', ['search', '--onlyvisible', '--class', 'Tessary']);
  // Opens a window whose page starts exactly at the window's corner, as it has no frame. A point
  // of the page is therefore found on the screen by adding 100 and 80. The options come last and
  // can replace any default.
  const open = async (options: Partial<WindowOptions> = {}) => {
    const window = shell.windows.create({
      title: 'Window',
      size: { width: 400, height: 300 },
      position: { x: 100, y: 80 },
      frame: 'none',
      page: { bridge: { path: files.path('bridge.js') } },
      ...options,
    });
    await window.page.loadFile(files.path('app/index.html'));
    return window;
  };

  it('keeps a window off the screen until it is shown, and then where it was put', async () => {
    const window = await open({ show: false });
    expect(visible().stdout.toString()).toBe('');
    window.show();
    window.focus();
    // The place is measured once the window has the focus, when the window manager has dealt with
    // it.
    await eventually(() => expect(window.isFocused).toBe(true));
    const place = '[screenX, screenY, innerWidth, innerHeight]';
    await eventually(async () =>
      expect(await window.page.evaluate(place)).toEqual([100, 80, 400, 300]),
    );
    window.hide();
    await eventually(() => expect(visible().stdout.toString()).toBe(''));
    window.destroy();
  });

  it('asks before the window manager closes a window', async () => {
    const window = await open();
    const asked = vi.fn();
    // onClose hands back a function that removes the handler. Once it is called, the second Alt+F4
    // meets no refusal and the window goes.
    const end = window.onClose((event) => {
      asked();
      event.refuse();
    });
    // The shortcut goes to whatever window is active, so the focus has to be here first.
    await eventually(() => expect(window.isFocused).toBe(true));
    x('key', 'alt+F4');
    await eventually(() => expect(asked).toHaveBeenCalled());
    // The browser begins no other close before its page has heard of the refusal.
    await window.page.evaluate('0');
    expect(window.isDestroyed).toBe(false);
    end();
    x('key', 'alt+F4');
    await eventually(() => expect(window.isDestroyed).toBe(true));
  });

  it('shows what is about to be printed', async () => {
    const page = { bridge: { path: files.path('bridge.js') } };
    const window = shell.windows.create({
      title: 'Window',
      size: { width: 400, height: 300 },
      page,
    });
    // Asked for before the page loads, so that the session is not missed if it starts with the
    // load.
    const attached = new Promise<ProtocolSession>((resolve) => {
      (window.page as ChromiumPage).onSession(resolve);
    });
    await window.page.loadFile(files.path('app/index.html'));
    const session = await attached;
    // Settles only when the dialog is gone.
    window.page.evaluate('print()').catch(() => {});
    // The preview is an iframe target whose address ends in .pdf. expect.fail() throws until it is
    // there, which makes eventually try again.
    const frame = await eventually(async () => {
      const { targetInfos } = await session.send('Target.getTargets');
      const found = targetInfos.find(({ type, url }) => type === 'iframe' && url.endsWith('.pdf'));
      return found ?? expect.fail();
    });
    const { targetId } = frame;
    // With flatten the attached target talks over the same connection and is told apart by its
    // session id, which other() takes.
    const { sessionId } = await session.send('Target.attachToTarget', { targetId, flatten: true });
    const preview = session.other(sessionId);
    await eventually(async () => {
      // Where it is refused, a page with the reason stands there.
      const { result } = await preview.send('Runtime.evaluate', { expression: 'location.href' });
      expect(result.value).toBe(frame.url);
    });
    // Takes the open dialog along; the evaluate that is still waiting may then reject, which its
    // empty catch absorbs.
    window.destroy();
  });

  it('comes back from minimised and full screen as large as it was', async () => {
    const window = await open();
    await eventually(() => expect(window.isFocused).toBe(true));
    // Both states are compared at once, so a window that is maximised but still minimised does not
    // pass.
    const isMaximized = () =>
      eventually(() => expect([window.isMinimized, window.isMaximized]).toEqual([false, true]));
    window.maximize();
    await isMaximized();
    window.minimize();
    await eventually(() => expect(window.isMinimized).toBe(true));
    // Restoring must lead back to maximised and not to the 400 by 300 the window was opened with.
    window.restore();
    await isMaximized();
    window.setFullScreen(true);
    await eventually(() => expect(window.isFullScreen).toBe(true));
    window.setFullScreen(false);
    await eventually(() => expect(window.isFullScreen).toBe(false));
    await isMaximized();
    // The full width of the test screen. The flags alone could be right while the page still had
    // an old size.
    await eventually(async () => expect(await window.page.evaluate('innerWidth')).toBe(640));
    window.destroy();
  });

  it('passes on the links that the system hands to its browser, and comes when it is called', async () => {
    const window = await open();
    const activated = vi.fn();
    shell.application.onActivate(activated);
    // A second start with the same user data folder passes its arguments to the browser that
    // already runs, which is how a system hands over links.
    const call = (...args: string[]) =>
      spawn(browser, [`--user-data-dir=${files.path('data/browser')}`, '--no-sandbox', ...args]);
    call('http://example.com/link');
    await eventually(() =>
      expect(readFileSync(files.path('passed-on'), 'utf8')).toContain('http://example.com/link'),
    );
    // Checked once the link has come through, so an activation by mistake would have had its
    // chance.
    expect(activated).not.toHaveBeenCalled();
    // Without a link the start means that the application is called.
    call();
    await eventually(() => expect(activated).toHaveBeenCalledOnce());
    window.destroy();
  });

  it.runIf(hasProgram('dbus-daemon'))('shows notifications, and hears of a click', async () => {
    const window = await open();
    const clicked = vi.fn();
    // The profile that was used last is another now.
    const view = shell.windows.createView({ session: shell.sessions.of('persist:web') });
    await view.page.loadFile(files.path('app/index.html'));
    const { notifier } = window.page as ChromiumPage;
    notifier.show({ title: 'Finished', body: 'the task' }).onClick(clicked);
    // Notify receives the application name, the id to replace, the icon and then the title, hence
    // index 3.
    await eventually(() => expect(shownAs[3]).toBe('Finished'));
    // The object path follows from the name: org.freedesktop.Notifications becomes
    // /org/freedesktop/Notifications.
    const path = `/${NOTIFICATIONS.replaceAll('.', '/')}`;
    // Carries the id that Notify returned. "default" is the action that stands for a click on the
    // notification itself.
    desktop?.signal(path, NOTIFICATIONS, 'ActionInvoked', 'us', 7, 'default');
    await eventually(() => expect(clicked).toHaveBeenCalled());
    view.destroy();
    window.destroy();
  });

  it('follows a proxy that was changed since its last start', async () => {
    const { seen, proxyUrl, targetUrl } = await startProxy();
    // Each visit is a whole life of a shell on the same folder, so the next one starts with what
    // the last has stored. It has to be disposed of before another opens that folder.
    const visit = async (proxy: ProxyRules) => {
      const other = createShell({ applicationPath: files.path(''), endProcess() {} });
      other.application.setFolder('userData', files.path('proxied'));
      await other.application.whenReady();
      const session = other.sessions.of('persist:web');
      await session.setProxy(proxy);
      await other.windows.createView({ session }).page.load(`${targetUrl}/`);
      await other.dispose();
    };
    await visit({ mode: 'direct' });
    expect(seen).toEqual([]);
    // Browsers go past a proxy for loopback addresses by default; <-loopback> takes that exception
    // away.
    await visit({ mode: 'custom', rules: proxyUrl, bypass: '<-loopback>' });
    expect(seen).toContain(`${targetUrl}/`);
    // The proxy's list keeps the earlier requests, so the last visit is measured by its unchanged
    // length, not by an empty list.
    const before = seen.length;
    await visit({ mode: 'direct' });
    expect(seen).toHaveLength(before);
  });

  it('refuses what a page may not have without asking the user', async () => {
    const { targetUrl } = await startProxy();
    const { page } = shell.windows.createView({ session: shell.sessions.of('persist:asking') });
    await page.load(`${targetUrl}/`);
    // Tells three outcomes apart: the length of what was given, the name of the error, or the text
    // after a minute in which nothing settled. A refused screen capture gives NotAllowedError, an
    // empty list of fonts gives 0.
    const ask = (wish: string) =>
      page.evaluate(`Promise.race([
        ${wish}.then((given) => given.length, ({ name }) => name),
        new Promise((done) => setTimeout(done, 60_000, 'the user is asked')),
      ])`);
    expect(await ask('navigator.mediaDevices.getDisplayMedia()')).toBe('NotAllowedError');
    expect(await ask('queryLocalFonts()')).toBe(0);
    // void keeps the assignment from handing a value back to evaluate.
    await page.evaluate(`void (location = 'vscode://anything')`);
    expect(await page.evaluate('location.href')).toBe(`${targetUrl}/`);
    // The page that stands in a frame from elsewhere does not hear where it is sent.
    await page.evaluate(`new Promise((done) => {
      frame = document.createElement('iframe');
      frame.onload = done;
      frame.src = 'data:text/html,elsewhere';
      document.body.append(frame);
    }).then(() => 0)`);
    // The frame's load event is the sign that the attempt is over. The empty array then gives
    // ask() a length of 0, while a question to the user would leave it waiting for the timeout.
    const refusal = `new Promise((done) => { frame.onload = done; frame.src = 'vscode://anything' })`;
    expect(await ask(`${refusal}.then(() => [])`)).toBe(0);
    page.close();
  });

  it('lets a page reach a server of this machine without a question, where it may', async () => {
    // The page has another origin than this server, so without the header fetch would reject even
    // when the connection is allowed.
    const server = createServer((_, response) => {
      response.setHeader('access-control-allow-origin', '*');
      response.end();
    }).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const session = shell.sessions.of('persist:friend');
    // Grants the permissions whose names end in -network and refuses the rest.
    session.setPermissionHandler(({ permission }) => permission.endsWith('-network'));
    const hosts = ['127.0.0.1'];
    // The handler is one half of the consent; the site also names the host that its page wants to
    // reach.
    const site = {
      name: 'friend',
      folder: files.path('app'),
      hosts,
      schemes: [],
      mayListen: false,
    };
    const { page } = shell.windows.createView({ session, site });
    await page.loadFile(files.path('app/index.html'));
    const { port } = server.address() as AddressInfo;
    const answer = page.evaluate(`Promise.race([
      fetch('http://127.0.0.1:${port}/').then(({ status }) => status, String),
      new Promise((done) => setTimeout(done, 60_000, 'the user is asked')),
    ])`);
    // A failed fetch would give its error as text here, and an open question the timeout's text.
    expect(await answer).toBe(200);
    page.close();
    server.close();
  });

  it('moves by its drag region', async () => {
    const window = await open();
    await eventually(() => expect(window.isFocused).toBe(true));
    // The whole drag is repeated. The bounds are read anew each time, because an earlier try may
    // have moved the window after all.
    await vi.waitFor(async () => {
      // A window that is not drawn yet does not take the pointer, and stays.
      const { bounds } = window;
      const pointTo = (right: number, down: number) =>
        x('mousemove', String(bounds.x + right), String(bounds.y + down));
      // Lets go of the button that a failed try has left pressed; otherwise the next press would
      // not begin a drag.
      x('mouseup', '1');
      // 20 pixels down is the middle of the 40 pixel drag region.
      pointTo(100, 20);
      x('mousedown', '1');
      pointTo(110, 25);
      pointTo(130, 40);
      // The pointer goes from (100, 20) to (130, 40), so the window has to follow by 30 and 20.
      const moved = { x: bounds.x + 30, y: bounds.y + 20 };
      await vi.waitFor(() => expect(window.bounds).toMatchObject(moved), 2000);
    });
    x('mouseup', '1');
    window.destroy();
  });

  it('keeps the order of its views, whichever of them paints last', async () => {
    const window = await open();
    const [below, above] = [shell.windows.createView({}), shell.windows.createView({})];
    const load = ({ page }: typeof above) => page.loadFile(files.path('app/index.html'));
    for (const view of [below, above]) {
      view.setBounds({ x: 100, y: 100, width: 250, height: 150 });
      window.views.add(view);
    }
    // Loaded against the order in which they were added, so that the lower view is the last to
    // paint.
    await load(above);
    await load(below);
    const isClicked = () => above.page.evaluate('document.hasFocus()');
    // Now reaches 10 pixels beyond the upper view on all sides. If the change of size raised it,
    // it would cover the other completely.
    below.setBounds({ x: 90, y: 90, width: 270, height: 170 });
    await eventually(async () => {
      // On the screen this is (150, 150) in the window, a point inside both views; the click
      // belongs to the upper one.
      x('mousemove', '250', '230', 'click', '1');
      expect(await isClicked()).toBe(true);
    });
    below.destroy();
    above.destroy();
    window.destroy();
  });

  it('gives the keyboard to the view that is clicked', async () => {
    const window = await open();
    const view = shell.windows.createView({});
    view.setBounds({ x: 100, y: 100, width: 250, height: 150 });
    window.views.add(view);
    await view.page.loadFile(files.path('app/index.html'));
    await eventually(() => expect(window.isFocused).toBe(true));
    /** A page takes a click once it is drawn. */
    const type = async (text: string, { page }: typeof window | typeof view, ...at: string[]) => {
      await eventually(async () => {
        x('mousemove', ...at, 'click', '1');
        expect(await page.evaluate('document.activeElement === field')).toBe(true);
        expect(await page.evaluate('document.hasFocus()')).toBe(true);
      });
      x('type', text);
    };
    const fields = () =>
      Promise.all([window, view].map(({ page }) => page.evaluate('field.value')));
    // The point is (50, 50) within the view, just below its header.
    await type('view', view, '250', '230');
    await eventually(async () => expect(await fields()).toEqual(['', 'view']));
    // The point is (50, 50) in the window, above and to the left of the view that begins at (100,
    // 100).
    await type('page', window, '150', '130');
    await eventually(async () => expect(await fields()).toEqual(['page', 'view']));
    // The pointer rests on the view while somebody types into the window's page.
    x('mousemove', '250', '230');
    // Typed without a click: the keyboard has to stay with the field that was clicked last,
    // wherever the pointer is.
    x('type', 's');
    await eventually(async () => expect(await fields()).toEqual(['pages', 'view']));
    // Here a menu of the window lies over the view. Its field has room for the text in any font.
    await window.page.evaluate(
      `field.style.cssText = 'position: fixed; top: 110px; left: 110px; width: 180px'; field.blur()`,
    );
    // Holes are given in the window's coordinates, like the field's style. The click at (350, 205)
    // on the screen is (250, 125) in the window: within the view's area, but also within the hole
    // from (110, 110) to (310, 140), so the window's page gets it. The blur before makes sure that
    // the field becomes active by this click.
    view.setHoles([{ x: 110, y: 110, width: 200, height: 30 }]);
    await type(' menu', window, '350', '205');
    await eventually(async () => expect(await fields()).toEqual(['pages menu', 'view']));
    // Who works in the view through the protocol takes no keys from the user.
    for (const press of ['mousePressed', 'mouseReleased']) {
      const place = { x: 30, y: 50, button: 'left', clickCount: 1 };
      await view.page.debugger.send('Input.dispatchMouseEvent', { type: press, ...place });
    }
    // Still arrives in the window's field, although the view was just pressed through the
    // protocol.
    x('type', '!');
    await eventually(async () => expect(await fields()).toEqual(['pages menu!', 'view']));
    // Whoever comes back from another window goes on where they were.
    const comeBack = async () => {
      // A second window takes the focus from both the window and its view; focusing the first
      // again must restore whichever of the two had the keyboard.
      const other = await open();
      await eventually(() => expect([other.isFocused, view.isFocused]).toEqual([true, false]));
      window.focus();
      await eventually(() => expect(window.isFocused).toBe(true));
      other.destroy();
    };
    await type('s', view, '250', '230');
    expect(view.isFocused).toBe(true);
    await comeBack();
    x('type', '!');
    // The view was clicked last, so the "!" after coming back belongs to it: "view", then "s",
    // then "!".
    await eventually(async () => expect(await fields()).toEqual(['pages menu!', 'views!']));
    await type('!', window, '350', '205');
    await comeBack();
    x('type', '!');
    // This time the page was clicked last. One "!" was there already, one came with the click and
    // the third after the return.
    await eventually(async () => expect(await fields()).toEqual(['pages menu!!!', 'views!']));
    view.destroy();
    window.destroy();
  });

  it('opens the lists in a view with the first press', async () => {
    const window = await open();
    const view = shell.windows.createView({});
    view.setBounds({ x: 100, y: 100, width: 250, height: 150 });
    window.views.add(view);
    await view.page.load('data:text/html,<select style="width:200px;height:100px"><option>One');
    const isOpen = `document.querySelector('select').matches(':open')`;
    // Puts the keyboard into the window's page first, so that the press on the list is the one
    // that has to bring it over.
    await eventually(async () => {
      x('mousemove', '150', '130', 'click', '1');
      expect(await window.page.evaluate('document.activeElement === field')).toBe(true);
    });
    // A single click outside any retry: a second one would close the list or hide that the first
    // was lost.
    x('mousemove', '250', '230', 'click', '1');
    await eventually(async () => expect(await view.page.evaluate(isOpen)).toBe(true));
    // It would close a moment later.
    await window.page.evaluate('new Promise((done) => setTimeout(done, 300))');
    expect(await view.page.evaluate(isOpen)).toBe(true);
    // Closes the list, which would otherwise still be open when its view is destroyed.
    x('key', 'Escape');
    view.destroy();
    window.destroy();
  });

  it('lays no offer to translate over a page', async () => {
    const text = 'Die Schiffe laufen am Morgen aus und kehren gegen Abend mit ihrem Fang zurück. ';
    // Text and background have the same colour, so any pixel of the page reads 0x123456 and
    // something laid over it stands out. The German text is repeated to give the browser enough to
    // recognise the language.
    const server = createServer((_, response) => {
      response.setHeader('content-type', 'text/html; charset=utf-8');
      response.end(
        `<html lang="de" style="background: #123456; color: #123456">${text.repeat(30)}`,
      );
    }).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const window = await open();
    const view = shell.windows.createView({ session: shell.sessions.of('persist:foreign') });
    // Its upper right corner lies over the middle of the screen.
    view.setBounds({ x: 0, y: 133, width: 400, height: 160 });
    window.views.add(view);
    await view.page.load(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
    const screen = await connectScreen();
    const isInSight = () => eventually(async () => expect(await screen.color()).toBe(0x123456));
    // The page has to be seen once before the wait, or a page that never painted would look like a
    // covered one.
    await isInSight();
    // The offer would come up within a second.
    await view.page.evaluate('new Promise((done) => setTimeout(done, 2000))');
    await isInSight();
    screen.close();
    view.destroy();
    window.destroy();
    server.close();
  });

  it('asks whoever has written something before a page leaves', async () => {
    const window = await open();
    const view = shell.windows.createView({ mayAskToStay: () => true });
    const { page } = view;
    view.setBounds({ x: 0, y: 100, width: 400, height: 200 });
    window.views.add(view);
    await page.load('data:text/html,<input id="field">');
    // Cancelling beforeunload is how a page asks for the question whether to leave.
    await page.evaluate(`field.value = 'words';
      addEventListener('beforeunload', (event) => event.preventDefault())`);
    const isAsked = () => eventually(() => expect(page.question?.type).toBe('beforeunload'));
    const field = () => page.evaluate('field.value');
    page.reload();
    await isAsked();
    // false means to stay: the reload is dropped and the text survives.
    page.answer(false);
    expect(await field()).toBe('words');
    // What it does later is its own will again.
    const refused: string[] = [];
    // Refuses whatever navigation it is told of and stays registered until the end of the test.
    page.onWillNavigate(({ url, refuse }) => {
      refused.push(url);
      refuse();
    });
    page.evaluate(`void (location = 'https://elsewhere.invalid/')`).catch(() => {});
    await isAsked();
    // The user agrees to leave, yet the navigation is the page's own and still has to pass the
    // handler, which refuses it. The text therefore remains.
    page.answer(true);
    await eventually(() => expect(refused).toEqual(['https://elsewhere.invalid/']));
    expect(await field()).toBe('words');
    page.reload();
    await isAsked();
    page.answer(true);
    // An empty field proves that the page was loaded anew. The handler above refuses all it hears
    // of, so it does not stand in the way of a reload that the application wants.
    await eventually(async () => expect(await field()).toBe(''));
    view.destroy();
    window.destroy();
  });

  it('keeps a view in its place, whatever its page wants', async () => {
    const window = await open();
    const view = shell.windows.createView({});
    view.setBounds({ x: 100, y: 100, width: 250, height: 150 });
    window.views.add(view);
    await view.page.loadFile(files.path('app/index.html'));
    const place = () => view.page.evaluate('[screenX, screenY, innerWidth, innerHeight]');
    // The view's (100, 100) in a window at (100, 80) makes (200, 180) on the screen.
    await eventually(async () => expect(await place()).toEqual([200, 180, 250, 150]));
    await view.page.evaluate(`moveTo(0, 0); resizeTo(600, 400); 0`);
    // Gives the page's wish time to take effect; checked at once, the old place could pass by
    // being early.
    await view.page.evaluate('new Promise((done) => setTimeout(done, 300))');
    await eventually(async () => expect(await place()).toEqual([200, 180, 250, 150]));
    view.destroy();
    window.destroy();
  });

  it('keeps a view in sight that the window manager has hidden', async () => {
    const window = await open();
    const view = shell.windows.createView({});
    view.setBounds({ x: 100, y: 100, width: 250, height: 150 });
    window.views.add(view);
    await view.page.load('data:text/html,<title>Seen</title>');
    // A view is an X window of its own, found by the title of its page. The anchors keep out
    // longer titles.
    const seen = () => spawnSync('xdotool', ['search', '--onlyvisible', '--name', '^Seen$']);
    await eventually(() => expect(seen().stdout.toString()).not.toBe(''));
    // Takes the view's window off the screen behind the shell's back, by the id that the search
    // printed.
    x('windowunmap', seen().stdout.toString().trim());
    await eventually(() => expect(seen().stdout.toString()).not.toBe(''));
    view.destroy();
    window.destroy();
  });

  it('lets a page rest that nobody sees, but for who works in it', async () => {
    const window = await open();
    const view = shell.windows.createView({ backgroundThrottling: true });
    view.setBounds({ x: 100, y: 100, width: 250, height: 150 });
    window.views.add(view);
    await view.page.load(
      'data:text/html,<body style="height:100vh" onclick="document.title = `pressed`">',
    );
    const is = (state: 'visible' | 'hidden') =>
      eventually(async () =>
        expect(await view.page.evaluate('document.visibilityState')).toBe(state),
      );
    // The timer that lets a page rest must be set while the clock is faked, so the change happens
    // after the fakes are in place; 30 seconds then pass at once. The real clock is back before
    // eventually is used again.
    const afterAWhile = async (change: () => unknown) => {
      vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
      await change();
      vi.advanceTimersByTime(30_000);
      vi.useRealTimers();
    };
    // It does not rest before it has painted.
    await view.page.evaluate('new Promise((done) => setTimeout(done, 300))');
    await eventually(() => expect(window.isFocused).toBe(true));
    await is('visible');
    // Out of its window the view is seen by nobody, and may rest once the time has passed.
    await afterAWhile(() => window.views.remove(view));
    await is('hidden');
    // The point lies on the body, which fills the page's height. A press through the protocol has
    // to work although the page is hidden.
    for (const type of ['mouseMoved', 'mousePressed', 'mouseReleased']) {
      const press = { type, x: 30, y: 50, button: 'left', clickCount: 1 };
      await view.page.debugger.send('Input.dispatchMouseEvent', press);
    }
    expect(await view.page.evaluate('document.title')).toBe('pressed');
    window.views.add(view);
    await is('visible');
    // minimize() takes effect later, so the change lasts until the window reports it; otherwise
    // the time would be advanced too early.
    await afterAWhile(() => {
      window.minimize();
      return new Promise<void>((done) => window.onStateChange(done));
    });
    await is('hidden');
    window.restore();
    await is('visible');
    view.destroy();
    window.destroy();
  });

  it('gives the keyboard to a view that is called, also before it shows', async () => {
    const window = await open();
    const view = shell.windows.createView({});
    await eventually(() => expect(window.isFocused).toBe(true));
    view.setBounds({ x: 100, y: 100, width: 250, height: 150 });
    window.views.add(view);
    // Asked for before the page has loaded: the wish has to be kept until the view can take the
    // keyboard.
    view.focus();
    const hasKeyboard = ({ page }: typeof window | typeof view) =>
      page.evaluate('document.hasFocus()');
    await view.page.loadFile(files.path('app/index.html'));
    await eventually(async () => expect(await hasKeyboard(view)).toBe(true));
    // A key sent to the window's page brings the keyboard back from the view without a call to
    // focus().
    window.page.pressKey({ code: 'F6', alt: false, control: false, meta: false, shift: false });
    await eventually(async () => expect(await hasKeyboard(window)).toBe(true));
    view.destroy();
    window.destroy();
  });
});
