/*
 * Tests the life of the main window in a whole application that runs on fake timers. Each test
 * opens its application with `open`, plays the system or the user by changing the window, its page
 * or the displays, and then moves the clock by hand. The results are read from the window's
 * bounds, the saved state file, the messages to the page and the log. `application` is shared by
 * the helpers, so `open` has to come before any of them.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { IPC, type PushKey } from '#shared/ipc';
import { openApplication } from '#test/application';

type Application = ReturnType<typeof openApplication>;

let application: Application;
const open = (options: Parameters<typeof openApplication>[0] = {}) => {
  application = openApplication(options);
  return application;
};

// The clock is replaced before an application opens, so that its timers are fake from the start.
beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  // Closed while the timers are still fake, so that what closing cancels belongs to the same
  // clock.
  application.close();
  vi.useRealTimers();
});

/**
 * What the page was sent on one channel, in the order of sending.
 */
const pushes = (window: Awaited<ReturnType<Application['window']>>, key: PushKey) =>
  window.page.sent.filter(({ channel }) => channel === IPC.event[key]).map((one) => one.payload);

const stateFile = () => join(application.dataDir, 'window-state.json');
/**
 * Has to run after `open`, which settles the folder, and before the window is asked for, when a
 * saved place is wanted at its opening.
 */
const save = (bounds: unknown) => writeFileSync(stateFile(), JSON.stringify(bounds));
/**
 * Throws while there is no file, which one test uses to show that nothing has been saved yet.
 */
const saved = () => JSON.parse(readFileSync(stateFile(), 'utf8'));

describe('the main window', () => {
  it('is made once, however many ask for it', async () => {
    const { desktopShell, shell } = open();
    // Both callers ask before the window exists and share one creation, so both hear true. The
    // later call finds the window and hears false.
    const answers = await Promise.all([desktopShell.ensureWindow(), desktopShell.ensureWindow()]);
    expect(answers).toEqual([true, true]);
    expect(shell.windows.all).toHaveLength(1);
    expect(await desktopShell.ensureWindow()).toBe(false);
  });

  it('is gone, with a word to the user, when its page does not load', async () => {
    const { desktopShell, shell, state } = open({ pageAddress: 'http://page.invalid/' });
    const creation = desktopShell.ensureWindow();
    // The expectation is attached before the dialog is answered. Otherwise the rejection could
    // arrive while nobody handles it, and the run would report that instead.
    const failure = expect(creation).rejects.toThrow(/ERR_NAME_NOT_RESOLVED/);
    await vi.waitFor(() => expect(shell.dialogs.questions).toHaveLength(1));
    shell.dialogs.questions[0]?.answer(0);
    await failure;
    expect(shell.windows.all).toHaveLength(0);
    expect(state.mainWindow).toBeNull();
  });

  // The display measures 1920 by 1080. A window at x 1500 that is 1200 wide moves to 1920 - 1200 =
  // 720, and a y of -70 becomes 0. The rows without an expected place use the default of the test
  // below: 1200 by 800 in the middle, at (1920 - 1200) / 2 = 360 and (1080 - 800) / 2 = 140.
  it.each([
    ['where it was', { x: 100, y: 50, width: 1300, height: 900 }, [100, 50, 1300, 900]],
    ['from numbers as texts', { x: '9', y: '9', width: '1200', height: '800' }, [9, 9, 1200, 800]],
    ['moved into the display', { x: 1500, y: -70, width: 1200, height: 800 }, [720, 0, 1200, 800]],
    ['shrunk to the display', { x: 9, y: 9, width: 4000, height: 3000 }, [0, 0, 1920, 1080]],
    ['in the middle when it was too small', { x: 9, y: 9, width: 1000, height: 800 }],
    ['in the middle when the file is broken', [1, 2]],
  ])('opens %s', async (_case, bounds, expected = [360, 140, 1200, 800]) => {
    open();
    save(bounds);
    const { x, y, width, height } = (await application.window()).bounds;
    expect([x, y, width, height]).toEqual(expected);
  });

  it('is small enough for a small display', async () => {
    const { shell } = open();
    const area = { x: 0, y: 0, width: 1000, height: 600 };
    // The display changes before the window is made, since the test looks at the options it is
    // made with. The minimum has to shrink along with the size, or the window could not fit.
    shell.displays.change([{ id: '1', bounds: area, workArea: area, scaleFactor: 1 }]);
    const { options } = await application.window();
    expect(options).toMatchObject({
      size: { width: 1000, height: 600 },
      minimumSize: { width: 1000, height: 600 },
    });
  });

  it('keeps its place a moment after the last move, and when it closes', async () => {
    open();
    const window = await application.window();
    const bounds = { x: 10, y: 20, width: 1300, height: 900 };
    window.change({ bounds });
    await vi.advanceTimersByTimeAsync(500);
    // The second move starts the wait anew. A full second after the first move there is still no
    // file; it comes between 500 and 600 milliseconds after the last one.
    window.change({ bounds: { ...bounds, x: 30 } });
    await vi.advanceTimersByTimeAsync(500);
    expect(saved).toThrow();
    await vi.advanceTimersByTimeAsync(100);
    expect(saved()).toEqual({ ...bounds, x: 30 });

    // The bounds of a maximised window fill the display and are not a place the user chose, so
    // closing must leave the earlier one in the file.
    window.change({ state: 'maximized', bounds: { x: 0, y: 0, width: 1920, height: 1080 } });
    await vi.advanceTimersByTimeAsync(0);
    application.state.quitting = true;
    window.clickClose();
    expect(saved()).toEqual({ ...bounds, x: 30 });
  });

  it('is maximised again when the user left it so', async () => {
    const { shell, desktopShell } = open();
    const window = await application.window();
    window.change({ state: 'maximized' });
    // Going on to full screen must not make the application forget that the window was maximised
    // before.
    window.change({ state: 'fullscreen' });
    await vi.advanceTimersByTimeAsync(0);
    window.destroy();
    await desktopShell.ensureWindow();
    expect(shell.windows.all[0]?.isMaximized).toBe(true);
  });

  it("keeps the user's place when the system moves the window to another display", async () => {
    const { shell } = open();
    const window = await application.window();
    const bounds = { x: 200, y: 100, width: 1300, height: 900 };
    window.change({ bounds });
    // Long enough for the user's own move to be saved before the displays change.
    await vi.advanceTimersByTimeAsync(3000);
    const area = { x: 0, y: 0, width: 1400, height: 1000 };
    shell.displays.change([{ id: '2', bounds: area, workArea: area, scaleFactor: 1 }]);
    // The narrower width is the system's doing on the smaller display. The file must keep 1300,
    // not 1250.
    window.change({ bounds: { ...bounds, width: 1250 } });
    await vi.advanceTimersByTimeAsync(700);
    expect(saved()).toEqual(bounds);

    // This move is the user's, so its x is kept, together with the full width.
    window.change({ bounds: { ...bounds, x: 60 } });
    await vi.advanceTimersByTimeAsync(700);
    expect(saved()).toEqual({ ...bounds, x: 60 });
  });

  it('is put back when the system has shrunk it to a sliver, and comes down again', async () => {
    // The repair prints a line to the console. The spy catches it for the check below and keeps it
    // out of the test's output.
    const print = vi.spyOn(console, 'log').mockImplementation(() => {});
    open();
    const window = await application.window();
    window.change({ bounds: { x: 5, y: 5, width: 120, height: 900 } });
    await vi.advanceTimersByTimeAsync(300);
    // The window returns at its usual size and stays above the others for a while, so that the
    // user finds it.
    expect(window.bounds).toEqual({ x: 40, y: 30, width: 1200, height: 800 });
    expect(window.isAlwaysOnTop).toBe(true);
    expect(print.mock.calls).toEqual([['BOUNDS_RESTORE', expect.any(String)]]);
    await vi.advanceTimersByTimeAsync(4000);
    expect(window.isAlwaysOnTop).toBe(false);

    // A hidden window is left as it is: five seconds later it is still 120 wide.
    window.hide();
    window.change({ bounds: { x: 5, y: 5, width: 120, height: 900 } });
    await vi.advanceTimersByTimeAsync(5000);
    expect(window.bounds.width).toBe(120);
    print.mockRestore();
  });

  it('fits its display again when it comes back from maximised', async () => {
    const { shell } = open();
    // Fits the first display, as 300 + 1500 is less than 1920. While the window is maximised the
    // display shrinks to 1440 by 870, so on return both sides are too large and the window takes
    // the whole work area.
    save({ x: 300, y: 100, width: 1500, height: 900 });
    const window = await application.window();
    window.maximize();
    await vi.advanceTimersByTimeAsync(0);
    const area = { x: 0, y: 30, width: 1440, height: 870 };
    shell.displays.change([{ id: '1', bounds: area, workArea: area, scaleFactor: 1 }]);
    window.restore();
    await vi.advanceTimersByTimeAsync(0);
    expect(window.bounds).toEqual(area);
    expect(pushes(window, 'windowMaximized')).toEqual([{ maximized: true }, { maximized: false }]);
  });

  it('keeps its page: links go to the browser, and nothing leads away', async () => {
    const { shell, logged } = open();
    const { page } = await application.window();
    page.openWindow('https://tessary.example/help');
    expect(shell.system.opened).toEqual(['https://tessary.example/help']);
    // False tells that the page stayed where it was.
    expect(page.navigate('https://elsewhere.example/')).toBe(false);
    expect(logged.at(-1)).toMatchObject({ message: 'blocked navigation attempt' });
  });

  it.each([
    ['linux', false, { code: 'F12' }, false],
    ['linux', true, { code: 'F12' }, true],
    ['linux', true, { code: 'KeyI', control: true, shift: true }, true],
    ['darwin', true, { code: 'KeyI', control: true, shift: true }, false],
  ] as const)(
    'on %s, developer mode %s, %j opens the tools: %s',
    async (...[platform, developerMode, key, opens]) => {
      const { desktopShell } = open({ platform });
      // Set before there is a window, so a window made later has to follow the mode as well.
      desktopShell.applyDeveloperMode({ developerMode });
      const { page } = await application.window();
      // In the rows where the tools open, the press answers false; elsewhere it answers true.
      expect(page.press(key)).toBe(!opens);
      expect(page.devTools.isOpen).toBe(opens);
      // A missing setting counts as off, and tools that are open have to close.
      desktopShell.applyDeveloperMode({});
      expect(page.devTools.isOpen).toBe(false);
    },
  );

  it.each([
    ['linux', true],
    ['darwin', false],
  ] as const)('quits with Ctrl+Q on %s: %s', async (platform, quits) => {
    const { shell } = open({ platform });
    // Refusing keeps the application alive, so the test can count the requests and close it in the
    // usual way.
    const asked = vi.fn(({ refuse }) => refuse());
    shell.application.onQuitRequested(asked);
    const { page } = await application.window();
    expect(page.press({ code: 'KeyQ', control: true })).toBe(!quits);
    await vi.advanceTimersByTimeAsync(0);
    expect(asked).toHaveBeenCalledTimes(quits ? 1 : 0);
  });

  it('hides instead of minimising on macOS, as long as there is a tray', async () => {
    const { desktopShell } = open({ platform: 'darwin' });
    const window = await application.window();
    // Without a tray the window is minimised in the ordinary way and still counts as visible. The
    // second round differs in nothing but the tray.
    window.minimize();
    await vi.advanceTimersByTimeAsync(0);
    expect(window.isVisible).toBe(true);
    window.restore();
    desktopShell.createTray();
    window.minimize();
    await vi.advanceTimersByTimeAsync(0);
    expect(window.isVisible).toBe(false);
  });
});

describe('a page whose process ends', () => {
  it('is loaded again, but not faster than every two seconds', async () => {
    // A fixed start lets the loads be noted as milliseconds since the first crash.
    vi.setSystemTime(1_000_000);
    const { logged } = open();
    const { page } = await application.window();
    const loads: number[] = [];
    page.onLoadStarted(() => loads.push(Date.now() - 1_000_000));
    page.crash();
    await vi.advanceTimersByTimeAsync(500);
    page.crash();
    await vi.advanceTimersByTimeAsync(5000);
    // The second crash comes at 500, and its load waits until 2000, which is two seconds after the
    // first load and not after the crash.
    expect(loads).toEqual([0, 2000]);
    // Computers with two systems often set their clocks right after the start.
    vi.setSystemTime(0);
    // The clock now stands far before the last load. Waiting for it to catch up would leave the
    // page empty for many minutes, so the load has to come within a millisecond.
    page.crash();
    await vi.advanceTimersByTimeAsync(1);
    expect(loads).toHaveLength(3);
    expect(logged.at(-1)).toMatchObject({ level: 'warn', fields: { data: { reloaded: true } } });
  });

  it.each(['clean-exit', 'crashed'])(
    'stays away after "%s" when nobody needs it',
    async (reason) => {
      const { state, logged } = open();
      const { page } = await application.window();
      // Each row has one reason to stay away: a clean exit while the application runs on, or a
      // crash while it is quitting.
      state.quitting = reason !== 'clean-exit';
      page.crash(reason);
      expect(page.isLoading).toBe(false);
      expect(logged.at(-1)).toMatchObject({
        level: reason === 'clean-exit' ? 'info' : 'warn',
        fields: { data: { reason, reloaded: false } },
      });
    },
  );
});

describe('a window that is gone without anyone closing it', () => {
  it('comes back from a tray that nobody shows any more', async () => {
    const { desktopShell, shell, state } = open();
    const window = await application.window();
    desktopShell.createTray();
    // With this setting the close button hides the window and does not end it.
    state.closeBehavior = 'tray';
    window.clickClose();
    // The tray object is still there, but the desktop has stopped showing it, so the user has no
    // way back to the hidden window. It returns between nine and eleven seconds later.
    shell.trays.show(false);
    await vi.advanceTimersByTimeAsync(9000);
    expect(window.isVisible).toBe(false);
    await vi.advanceTimersByTimeAsync(2000);
    expect(window.isVisible).toBe(true);
  });

  // `stood` is how long the window had been open when it was lost. One that lasted six seconds
  // returns at once; one that lasted a tenth of a second has to wait five seconds, which keeps a
  // window that fails again and again from returning in a tight loop.
  it.each([
    { name: 'comes back', stood: 6000, isHidden: false, returnsAfter: 0 },
    { name: 'stays in the tray', stood: 6000, isHidden: true, returnsAfter: undefined },
    {
      name: 'comes back later when it did not last',
      stood: 100,
      isHidden: false,
      returnsAfter: 5000,
    },
  ])('$name', async ({ stood, isHidden, returnsAfter }) => {
    const { state } = open();
    const window = await application.window();
    await vi.advanceTimersByTimeAsync(stood);
    if (isHidden) window.hide();
    // Lets the application take note of the hiding before the window is lost.
    await vi.advanceTimersByTimeAsync(0);
    window.lose();
    // Looks 100 milliseconds before the expected return and again 100 after it: at 4900 and 5100
    // for the late one. The other rows are looked at after 100 and 300.
    await vi.advanceTimersByTimeAsync(returnsAfter ? returnsAfter - 100 : 100);
    expect(state.mainWindow !== null).toBe(returnsAfter === 0);
    await vi.advanceTimersByTimeAsync(200);
    expect(state.mainWindow !== null).toBe(returnsAfter !== undefined);
  });
});
