/*
 * Answers requests about the application: versions and health, onboarding, renewing the store,
 * retrying the start, quitting, fonts and the plugin launcher. registerAppIpc ties them to
 * handlers that ask the host, run a callback from the options or look at the launcher's window.
 * The host and the launcher are looked up when a request arrives, so registration can come before
 * either exists.
 */
import type { Backends, IpcRegistrar, LauncherState } from '#main/core';
import type { Application } from '#platform';
import { APP_NAME, APP_VERSION, PROTOCOL_VERSION } from '#shared/app';
import { createFontList } from './fonts.ts';

export interface AppIpcOptions {
  registrar: IpcRegistrar;
  backends: Backends;
  application: Pick<Application, 'quit'>;
  state: Pick<LauncherState, 'pluginLauncherWindow'>;
  togglePluginLauncher(): Promise<void>;
  renewStore(): Promise<void>;
  retryStart(): Promise<void>;
  platform?: string;
  arch?: string;
}

/** Registers the requests about the application as a whole. */
export function registerAppIpc(options: AppIpcOptions): void {
  const { registrar, backends, state } = options;
  const { platform = process.platform, arch = process.arch } = options;
  const { host } = backends;

  registrar.handle('appGetVersion', async () => {
    // With no host yet, the empty object leaves both host fields undefined and the app's own
    // versions are still answered; a call that fails rejects the request.
    const { version, protocolVersion } = (await backends.getHost()?.call('app.getVersion')) ?? {};
    return {
      name: APP_NAME,
      version: APP_VERSION,
      protocolVersion: PROTOCOL_VERSION,
      hostProtocolVersion: protocolVersion,
      hostVersion: version,
      platform,
      arch,
    };
  });
  registrar.handle('appHealth', () => host().call('app.health'));
  registrar.handle('appGetOnboarding', () => host().call('app.getOnboarding'));
  registrar.handle('appDismissOnboarding', async () => {
    await host().call('settings.set', { onboardingDismissed: true });
    return { ok: true };
  });
  registrar.handle('appRenewStore', async () => {
    await options.renewStore();
    return { ok: true };
  });
  registrar.handle('appRetryStart', async () => {
    await options.retryStart();
    return { ok: true };
  });
  registrar.handle('appQuit', () => {
    options.application.quit();
    return { ok: true };
  });
  // createFontList runs once, here; what it returns is the handler.
  registrar.handle('systemFontsList', createFontList());

  registrar.handle('pluginLauncherToggle', async () => {
    await options.togglePluginLauncher();
    const window = state.pluginLauncherWindow;
    // Read after the toggle has finished, as that may have made or hidden the window; null,
    // destroyed and hidden all give false.
    return { visible: window !== null && !window.isDestroyed && window.isVisible };
  });
  registrar.handleWithEvent('pluginLauncherDismiss', ({ page }) => {
    const window = state.pluginLauncherWindow;
    if (window && !window.isDestroyed && window.page === page) window.hide();
    return { visible: false };
  });
}
