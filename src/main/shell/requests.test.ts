/*
 * Checks what the shell's requests pass on and what they refuse, by sending them as a page would
 * and looking at the calls and windows that result. setUp registers the requests on the
 * application that beforeEach opened, with a fake host that records its calls; the test of
 * external addresses needs no requests and calls the opener directly.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { HostClient } from '#shared/host';
import { openApplication } from '#test/application';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { createRequests } from '#test/requests';
import { createSafeOpenExternal, registerAppIpc } from './index.ts';

let application: ReturnType<typeof openApplication>;
beforeEach(() => {
  application = openApplication();
});
afterEach(() => application.close());

function setUp() {
  const { shell, state, desktopShell } = application;
  const host = createFakeHost({ 'settings.set': {} });
  const { registrar, invoke, send } = createRequests(state);
  registerAppIpc({
    registrar,
    backends: fakeBackends(() => host as HostClient),
    application: shell.application,
    state,
    togglePluginLauncher: desktopShell.togglePluginLauncher,
    renewStore: async () => {},
    retryStart: async () => {},
  });
  return { host, invoke, send };
}

it('hands nothing but web pages and mail addresses to other programs', async () => {
  const logger = { app: vi.fn() };
  const { system } = application.shell;
  const open = createSafeOpenExternal(system, logger);
  // The space and the capitals are gone from the address that is opened, and a slash ends it.
  await open(' HTTPS://example.com');
  await expect(open(`file:///${'a'.repeat(300)}`)).rejects.toThrow('DISALLOWED_EXTERNAL_URL');
  expect(system.opened).toEqual(['https://example.com/']);
  // The refused address has 308 characters, 8 before the 300 letters, and 256 of them reach the
  // log.
  expect(logger.app.mock.calls[0]?.[3].data.url).toHaveLength(256);
});

it('leaves other settings alone when the onboarding is put away', async () => {
  const { host, invoke } = setUp();
  await invoke('appDismissOnboarding');
  expect(host.calls).toEqual([['settings.set', { onboardingDismissed: true }]]);
});

it('hides the launcher for its own page only', async () => {
  const { send } = setUp();
  const { state, desktopShell } = application;
  const main = await application.window();
  state.applicationBooted = true;
  await desktopShell.togglePluginLauncher();
  const launcher = state.pluginLauncherWindow;
  if (!launcher) throw new Error('there is no launcher');
  // The launcher's page is compared with the one that sent the request, so the same request from
  // the main window leaves it visible.
  await send(main.page, 'pluginLauncherDismiss');
  expect(launcher.isVisible).toBe(true);
  await send(launcher.page, 'pluginLauncherDismiss');
  expect(launcher.isVisible).toBe(false);
});
