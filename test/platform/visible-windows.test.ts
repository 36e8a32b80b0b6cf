/*
 * Runs a shell whose browser knows a working X display while the test process itself has a DISPLAY
 * that leads nowhere, and checks that focus, opening and input still work. The setup starts an X
 * server and a window manager, wraps the browser in a script that carries the real display, and
 * only then spoils the process's own variable. The tests share this one shell, and ask xdotool,
 * which is given the real display, which window is active.
 */
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { readlinkSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import type { Shell } from '#platform';
import { createShell } from '#platform/chromium';
import { eventually } from '#test/eventually';
import { pageFolder } from '#test/pages';
import { startXServer } from '#test/x-server';
import { findBrowser } from '../../src/platform/chromium/find-browser.mjs';

const hasDesktop = ['Xvfb', 'openbox', 'xdotool'].every(
  (program) => spawnSync('which', [program]).status === 0,
);

/** As on Windows and macOS: only the browser knows the display. */
describe.runIf(hasDesktop)('windows that only the browser can reach', () => {
  const files = pageFolder({ 'app/index.html': '<!doctype html><input autofocus>' });
  const { DISPLAY: before } = process.env;
  let display: string | undefined;
  let shell: Shell;
  let stop = () => {};

  beforeAll(async () => {
    const server = await startXServer();
    // Read before DISPLAY is overwritten below; the browser script and activeTitle depend on this
    // value. The window manager also has to start before that, as it inherits the environment.
    display = process.env.DISPLAY;
    const manager = spawn('openbox', { stdio: 'ignore' });
    stop = () => {
      manager.kill();
      server.stop();
    };
    // The display is written into the script because the browser would otherwise inherit the dead
    // one. With exec the browser takes the place of the shell process, so a signal to the started
    // process reaches it.
    const script = `#!/bin/sh\nDISPLAY='${display}' exec '${findBrowser()}' --ozone-platform=x11 "$@"`;
    writeFileSync(files.path('browser'), script, { mode: 0o755 });
    vi.stubEnv('TESSARY_BROWSER', files.path('browser'));
    // Nobody answers there.
    process.env.DISPLAY = ':4999';
    vi.stubEnv('WAYLAND_DISPLAY', '');
    shell = createShell({ applicationPath: files.path(''), headless: false, endProcess() {} });
    shell.application.setFolder('userData', files.path('data'));
    await shell.application.whenReady();
  });
  afterAll(async () => {
    // The browser goes first, while the X server that holds its windows still runs.
    await shell.dispose();
    stop();
    process.env.DISPLAY = before;
    vi.unstubAllEnvs();
    files.remove();
  });

  // Throws when xdotool fails, for instance while no window is active, so callers put it inside
  // eventually.
  const activeTitle = () => {
    const env = { ...process.env, DISPLAY: display };
    const args = ['getactivewindow', 'getwindowname'];
    return execFileSync('xdotool', args, { env, encoding: 'utf8' }).trim();
  };

  it('come forward with the keyboard when they are asked for, and only then', async () => {
    const page = { bridge: { path: files.path('bridge.js') } };
    const main = shell.windows.create({ title: 'Main', size: { width: 400, height: 300 }, page });
    await main.page.loadFile(files.path('app/index.html'));
    await eventually(() => expect(activeTitle()).toContain('Main'));
    const view = shell.windows.createView({ ...page, title: 'View' });
    await view.page.loadFile(files.path('app/index.html'));
    main.views.add(view);
    // Without this wait the next check could pass before the view had any chance to take the
    // keyboard.
    await eventually(async () =>
      expect(await view.page.evaluate('document.visibilityState')).toBe('visible'),
    );
    // Whoever types in the window of the application goes on there.
    await eventually(() => expect([activeTitle(), main.isFocused]).toEqual(['Main', true]));
    expect(view.isFocused).toBe(false);
    view.focus();
    await eventually(() => expect([activeTitle(), main.isFocused]).toEqual(['View', false]));
    await eventually(() => expect(view.isFocused).toBe(true));
    // A key that was pressed there, and is meant for the window.
    main.page.pressKey({ code: 'F6', alt: false, control: false, meta: false, shift: false });
    await eventually(() => expect(activeTitle()).toContain('Main'));
    // focus() is repeated with each try, so a call that comes too early does not decide the
    // result.
    await eventually(() => {
      view.focus();
      expect(activeTitle()).toContain('View');
    });
  });

  it('open in a browser that answers only once it has read the whole message', async () => {
    const link = files.path('data/browser/SingletonSocket');
    const own = files.path('socket');
    const browser = readlinkSync(link);
    // text() settles when the sender has ended its side. allowHalfOpen keeps the other direction
    // open after that, so the browser's answer can still be piped back.
    const relay = createServer({ allowHalfOpen: true }, async (socket) => {
      const message = await text(socket);
      connect(browser).end(message).pipe(socket);
    }).listen(own);
    // A symlink cannot be made over an existing path, so the old one is removed first, here and
    // when it is put back.
    rmSync(link);
    symlinkSync(own, link);
    const window = shell.windows.create({
      title: 'Window',
      size: { width: 400, height: 300 },
      page: {},
    });
    await window.page.loadFile(files.path('app/index.html'));
    window.destroy();
    rmSync(link);
    symlinkSync(browser, link);
    relay.close();
  });

  it('take the first press of an agent also where nobody sees them', async () => {
    const { page } = shell.windows.createView({ title: 'View' });
    await page.load(
      'data:text/html,<body style="height:100vh" onclick="document.title = `pressed`">',
    );
    // The view was never added to a window, so its page has to count as hidden before the press
    // means anything.
    await eventually(async () =>
      expect(await page.evaluate('document.visibilityState')).toBe('hidden'),
    );
    for (const type of ['mouseMoved', 'mousePressed', 'mouseReleased']) {
      const press = { type, x: 30, y: 50, button: 'left', clickCount: 1 };
      await page.debugger.send('Input.dispatchMouseEvent', press);
    }
    // Read once, without a retry or a second press: the first one has to arrive.
    expect(await page.evaluate('document.title')).toBe('pressed');
    page.close();
  });
});
