/*
 * Drives an application made for tests and reads back the results from its menu bar, windows and
 * power blockers. The tests of menu commands follow a click from the queue before the start,
 * through the gate that the page opens, to the message sent to the page. The tests of the settings
 * apply the same values twice or drop them, to see that effects come once and are undone. Every
 * test opens its own application, which is closed after it.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { createContributions } from '#main/contributions';
import type { MenuItem } from '#platform';
import { labelsOf } from '#platform/memory';
import { IPC } from '#shared/ipc';
import { openApplication } from '#test/application';
import { createFakeHost, fakeBackends } from '#test/fake-host';

/**
 * Assigned by the test itself, since the platform and other options differ; afterEach relies on it
 * being set.
 */
let application: ReturnType<typeof openApplication>;
afterEach(() => application.close());

/**
 * Lets promises that are already settled run their callbacks, so that a check for something that
 * must not happen comes late enough to catch it.
 */
const turn = () => new Promise(setImmediate);

/** An item of the menu bar, by the labels that lead to it. */
function item(menu: string, label: string) {
  // An item without a label goes by its role: View holds 'zoomIn' while it has its keys and 'Zoom
  // In' once they are gone.
  const find = (items: readonly MenuItem[] | null | undefined, name: string) =>
    items
      ?.flatMap((one) => (one.type === 'separator' ? [] : [one]))
      .find((one) => (one.label ?? one.role) === name);
  return find(find(application.shell.menus.application, menu)?.submenu, label);
}

describe('the menu bar of macOS', () => {
  it('follows language, shortcuts and developer mode, and only these', async () => {
    application = openApplication({ platform: 'darwin' });
    const { desktopShell, shell } = application;
    desktopShell.installFirstApplicationMenu();
    expect(labelsOf(shell.menus.application ?? [])).toEqual([
      ...['Tessary', 'File', 'Edit', 'View', 'Window', 'Help'],
    ]);
    expect(item('File', 'New Task')).toMatchObject({ accelerator: 'Command+N' });
    expect(item('View', 'zoomIn')).toMatchObject({ accelerator: 'Command+Plus' });

    // Null takes the keys of an action away, whereas one that is left out keeps its own.
    const keybindings = { newTask: 'Mod+Shift+N', openSettings: null, zoomIn: null };
    desktopShell.applyApplicationMenuSettings({ keybindings, developerMode: true });
    expect(item('File', 'New Task')).toMatchObject({ accelerator: 'Command+Shift+N' });
    expect(item('Tessary', 'Settings…')).not.toHaveProperty('accelerator');
    expect(item('View', 'Developer Tools')).toMatchObject({ role: 'toggleDevTools' });
    const window = await application.window();
    // Without keys the item no longer has a role, so the click itself has to reach the page, and
    // one step takes the zoom to 1.1.
    item('View', 'Zoom In')?.click?.(false);
    expect(window.page.zoomFactor).toBeCloseTo(1.1);

    const installed = shell.menus.application;
    // The theme is no part of the menu, so the very same object must still be installed; an equal
    // copy would fail here.
    desktopShell.applyApplicationMenuSettings({ keybindings, developerMode: true, theme: 'dark' });
    expect(shell.menus.application).toBe(installed);
    desktopShell.applyApplicationMenuSettings({ keybindings, language: 'de' });
    expect(item('Datei', 'Neue Aufgabe')).toBeDefined();
  });

  it('exists nowhere else', () => {
    application = openApplication({ platform: 'win32' });
    application.desktopShell.installFirstApplicationMenu();
    expect(application.shell.menus.application).toBeNull();
  });
});

describe('a command of the menu', () => {
  const commands = (window: Awaited<ReturnType<typeof application.window>>) =>
    window.page.sent
      .filter(({ channel }) => channel === IPC.event.menuCommand)
      .map(({ payload }) => payload);

  it('waits for the start, for the window and for its page', async () => {
    application = openApplication({ platform: 'darwin' });
    const { desktopShell, state, ask, shell } = application;
    desktopShell.installFirstApplicationMenu();
    // The application is not up yet, so both clicks are only put in the queue and no window is
    // opened for them.
    item('File', 'New Task')?.click?.(false);
    item('View', 'Search…')?.click?.(false);
    await turn();
    expect(state.mainWindow).toBeNull();

    state.applicationBooted = true;
    desktopShell.flushPendingApplicationMenuCommands();
    await vi.waitFor(() => expect(state.mainWindow?.page.isLoading).toBe(false));
    const [window] = shell.windows.all;
    if (!window) throw new Error('no window was opened');
    await turn();
    // A page that has loaded does not count as listening; delivery is held until it asks
    // menuRendererReady, and then follows the order of the clicks.
    expect(commands(window)).toEqual([]);
    await ask(window, 'menuRendererReady');
    await vi.waitFor(() =>
      expect(commands(window)).toEqual([{ command: 'newTask' }, { command: 'openSearch' }]),
    );
  });

  it('is lost with the page that it waited for', async () => {
    application = openApplication({ platform: 'darwin' });
    const { desktopShell, state, ask } = application;
    desktopShell.installFirstApplicationMenu();
    state.applicationBooted = true;
    const window = await application.window();
    window.page.reload();
    item('File', 'New Task')?.click?.(false);
    // The command has to be waiting at the gate of the first reload before the second one replaces
    // it; otherwise it could wait at the new gate and be delivered.
    await turn();
    window.page.reload();
    await turn();
    await ask(window, 'menuRendererReady');
    item('View', 'Search…')?.click?.(false);
    await vi.waitFor(() => expect(commands(window)).toEqual([{ command: 'openSearch' }]));
  });
});

describe('the settings', () => {
  it('carry theme and language to windows and plugins, each change once', async () => {
    const heard: unknown[] = [];
    const releaseNotes = vi.fn();
    const host = createFakeHost({ 'plugins.setLocale': () => ({ ok: true }) });
    const contributions = createContributions();
    const theme = { id: 'plugin:a:night', base: 'dark', css: 'x' } as const;
    const plugin = {};
    contributions.add('themes', plugin, { ...theme, pluginId: 'a', label: 'Night' });
    application = openApplication({
      backends: fakeBackends(() => host),
      refreshReleaseNotes: releaseNotes,
      contributions,
    });
    const { desktopShell, shell, state } = application;
    application.events.appearance.event((appearance) => heard.push(appearance));
    const apply = desktopShell.applyApplicationMenuSettings;

    apply({ theme: 'plugin:a:night', palette: 'ocean', language: 'fr' });
    apply({ theme: 'plugin:a:night', palette: 'ocean', language: 'fr' });
    expect(shell.theme.source).toBe('dark');
    expect(releaseNotes).toHaveBeenCalledTimes(1);
    expect(host.calls).toEqual([['plugins.setLocale', { locale: 'fr' }]]);
    const appearance = { theme: 'plugin:a:night', base: 'dark', palette: 'ocean', locale: 'fr' };
    expect(heard).toEqual([{ ...appearance, pluginTheme: theme }]);

    contributions.release(plugin);
    application.events.plugins.emit({ reason: 'disable' });
    // The setting still names the theme that has just gone, and the appearance falls back to
    // 'system' without being applied again.
    expect(shell.theme.source).toBe('system');
    expect(desktopShell.resolveAppearance()).toMatchObject({ base: 'system', pluginTheme: null });

    shell.theme.systemIs(true);
    apply({ theme: 'system', language: 'auto' });
    expect(state).toMatchObject({ updaterLocale: 'en-US', pluginPanelTheme: 'dark' });
  });

  it('keep the machine awake until the application ends', async () => {
    application = openApplication();
    const { desktopShell, shell, ends } = application;
    desktopShell.applyKeepAwakeWhileRunning({ keepAwakeWhileRunning: true });
    desktopShell.applyKeepAwakeWhileRunning({ keepAwakeWhileRunning: true });
    desktopShell.applyPreventScreenSleep({ preventScreenSleep: true });
    expect(shell.power.held).toEqual(['prevent-app-suspension', 'prevent-display-sleep']);
    // A setting that is missing counts as off, and letting go of one blocker leaves the other
    // held.
    desktopShell.applyPreventScreenSleep({});
    expect(shell.power.held).toEqual(['prevent-app-suspension']);
    await ends.run();
    // After the end, switching a blocker on again must hold nothing.
    desktopShell.applyPreventScreenSleep({ preventScreenSleep: true });
    expect(shell.power.held).toEqual([]);
  });

  it('are taken again when the system has let go, and it is said once', async () => {
    vi.useFakeTimers();
    application = openApplication();
    const { desktopShell, shell, ends, logged } = application;
    desktopShell.applyPreventScreenSleep({ preventScreenSleep: true });
    for (const count of [2, 3]) {
      shell.power.lose(new Error('refused'));
      vi.advanceTimersByTime(60_000);
      // A lost blocker stays in this list, so the length counts starts: one at first, then one
      // more after each loss once the 60 seconds have passed, giving 2 and 3.
      expect(shell.power.held).toHaveLength(count);
    }
    // Two losses give one message, because the failure counts as known until the blocker is
    // switched off.
    expect(logged.map(({ message }) => message)).toEqual(['power blocker display start failed']);
    await ends.run();
    vi.useRealTimers();
  });
});
