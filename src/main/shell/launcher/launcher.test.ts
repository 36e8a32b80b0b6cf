/*
 * Exercises the launcher window and the global shortcuts through a whole application on a fake
 * shell, where the tests press keys, move the pointer and change the focus. The launcher ignores
 * requests until the application has booted, so tests that show it set that flag first. Windows
 * are made asynchronously, which is why many checks wait for a state instead of reading it at
 * once.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { IPC } from '#shared/ipc';
import { openApplication } from '#test/application';
import { createFakeHost, fakeBackends } from '#test/fake-host';

let application: ReturnType<typeof openApplication>;
afterEach(() => application.close());

/**
 * Finds the shell's window that the state holds, by identity. It throws when there is none, so
 * inside a waitFor it is simply tried again until the window exists.
 */
const launcher = () => {
  const { shell, state } = application;
  const window = shell.windows.all.find((one) => one === state.pluginLauncherWindow);
  if (!window) throw new Error('there is no launcher');
  return window;
};

describe('the launcher', () => {
  it('opens where the user points, and goes when they look elsewhere', async () => {
    application = openApplication();
    const { desktopShell, shell, state } = application;
    // A second display to the right of the first, so that a position taken from the wrong display
    // would show.
    const second = { x: 1920, y: 0, width: 1000, height: 1000 };
    shell.displays.change([
      ...shell.displays.all,
      { id: '2', bounds: second, workArea: second, scaleFactor: 1 },
    ]);
    // The shortcut is registered before the application has booted, but pressing it then must not
    // make a window.
    desktopShell.applyPluginLauncherShortcut();
    shell.shortcuts.press('Alt+Space');
    expect(shell.windows.all).toHaveLength(0);

    state.applicationBooted = true;
    shell.displays.pointer = { x: 2000, y: 10 };
    shell.shortcuts.press('Alt+Space');
    await vi.waitFor(() => expect(launcher().isFocused).toBe(true));
    expect(shell.windows.all).toHaveLength(1);
    // On the second display x is 1920 + (1000 - 620) / 2 = 2110 and y is (1000 - 440) / 2 = 280.
    expect(launcher().bounds).toEqual({ x: 2110, y: 280, width: 620, height: 440 });
    expect(launcher().page.url).toMatch(/surface=plugin-launcher/);
    expect(launcher().page.sent.map(({ channel }) => channel)).toEqual([
      IPC.event.pluginLauncherShown,
    ]);

    // While the developer tools are open, losing the focus must not hide the launcher, or it could
    // not be inspected.
    launcher().page.devTools.open();
    launcher().change({ focused: false });
    // A turn of the event loop gives a wrong hiding the time to happen before the check.
    await new Promise(setImmediate);
    expect(launcher().isVisible).toBe(true);
    launcher().page.devTools.close();
    // The focus has to come back first, so that the next change is a loss of focus again.
    launcher().change({ focused: true });
    launcher().change({ focused: false });
    await vi.waitFor(() => expect(launcher().isVisible).toBe(false));
  });

  it('waits unseen for its first use, except where nothing can be hidden', async () => {
    application = openApplication();
    const { desktopShell, shell, state } = application;
    state.applicationBooted = true;
    // A window made ahead of time would be in plain sight here, so warming up does nothing.
    shell.windows.canHide = false;
    desktopShell.prewarmPluginLauncher();
    expect(shell.windows.all).toHaveLength(0);

    shell.windows.canHide = true;
    desktopShell.prewarmPluginLauncher();
    // The window is in the state as soon as the warm-up returns, although its page is still
    // loading.
    const window = launcher();
    expect(window.isVisible).toBe(false);
    // The toggle joins the creation that the warm-up began, so there is still one window
    // afterwards.
    await desktopShell.togglePluginLauncher();
    expect([window.isVisible, shell.windows.all.length]).toEqual([true, 1]);
  });

  it('is made anew after its page has crashed', async () => {
    application = openApplication();
    const { desktopShell, state } = application;
    state.applicationBooted = true;
    await desktopShell.togglePluginLauncher();
    const crashed = launcher();
    // The crashed window is destroyed rather than shown again, and the next toggle builds another.
    crashed.page.crash();
    await desktopShell.togglePluginLauncher();
    expect(crashed.isDestroyed).toBe(true);
    expect(launcher().isVisible).toBe(true);
  });

  it('closes with the main window', async () => {
    application = openApplication();
    const { desktopShell, state } = application;
    const window = await application.window();
    state.applicationBooted = true;
    await desktopShell.togglePluginLauncher();
    window.destroy();
    expect(state.pluginLauncherWindow).toBeNull();
  });
});

describe('the global shortcuts', () => {
  it('follow the settings, and stay claimed when the system refuses them', () => {
    application = openApplication();
    const { desktopShell, shell, logged } = application;
    // Another program holds this chord; it is what "Mod+Shift+L" becomes on this platform.
    shell.shortcuts.taken.add('Control+Shift+L');
    const apply = (keybindings: Record<string, string | null>) =>
      desktopShell.applyApplicationMenuSettings({ keybindings });
    // Without overrides both shortcuts take their defaults.
    apply({});
    expect(shell.shortcuts.registered).toEqual(['Alt+Space', 'Alt+Shift+W']);
    apply({ openPluginLauncher: 'Mod+Shift+L', toggleWindow: null });
    // The old launcher chord is given up before the new one is tried, so a refusal leaves the
    // launcher with none; null switches the window toggle off.
    expect(shell.shortcuts.registered).toEqual([]);
    // The refused binding still counts as the application's own, so that plugins can't have it.
    expect(desktopShell.hostGlobalShortcutBindings()).toEqual(['Mod+Shift+L']);
    // The same chord is refused a second time, which must not be logged again. Leaving out
    // toggleWindow also brings its default back for now.
    desktopShell.applyApplicationMenuSettings({
      keybindings: { openPluginLauncher: 'Mod+Shift+L' },
    });
    expect(logged.map(({ message }) => message)).toEqual(['plugin launcher shortcut unavailable']);
    // Once the chord is free, applying the same settings is enough to get it.
    shell.shortcuts.taken.clear();
    apply({ openPluginLauncher: 'Mod+Shift+L', toggleWindow: null });
    expect(shell.shortcuts.registered).toEqual(['Control+Shift+L']);
  });

  it('show and hide the main window', async () => {
    application = openApplication();
    const { desktopShell, shell } = application;
    desktopShell.applyToggleWindowShortcut();
    const window = await application.window();
    await vi.waitFor(() => expect(window.isFocused).toBe(true));
    shell.shortcuts.press('Alt+Shift+W');
    expect(window.isVisible).toBe(false);
    shell.shortcuts.press('Alt+Shift+W');
    await vi.waitFor(() => expect(window.isFocused).toBe(true));
  });

  it('leave "Alt+Space" to host-core on Windows, also to a new one', async () => {
    const host = createFakeHost({ 'keyboard.setGlobalShortcut': () => ({ ok: true }) });
    application = openApplication({ platform: 'win32', backends: fakeBackends(() => host) });
    const { desktopShell, shell, state } = application;
    desktopShell.applyPluginLauncherShortcut();
    // Stands for the call after a handshake: a new host-core has to be told the binding again,
    // even though it didn't change.
    desktopShell.tellHostLauncherBinding();
    desktopShell.applyPluginLauncherShortcut({ openPluginLauncher: 'F9' });
    const told = host.calls.map(([, params]) => params);
    expect(told).toEqual([{ binding: 'Alt+Space' }, { binding: 'Alt+Space' }, { binding: 'F9' }]);
    // "Alt+Space" was never registered with the system, because host-core watches for it; "F9" is
    // an ordinary shortcut.
    expect(shell.shortcuts.registered).toEqual(['F9']);

    // Goes back to the default, which gives up "F9" and leaves the chord to host-core once more.
    desktopShell.applyPluginLauncherShortcut();
    state.applicationBooted = true;
    const { page } = await application.window();
    // The two presses differ only in Control, and the page must treat them differently: only the
    // exact chord is the launcher's.
    expect(page.press({ code: 'Space', alt: true, control: true })).toBe(true);
    expect(page.press({ code: 'Space', alt: true })).toBe(false);
    await vi.waitFor(() => expect(launcher().isVisible).toBe(true));
  });
});
