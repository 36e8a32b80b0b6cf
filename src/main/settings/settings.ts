import { type IpcRegistrar, requireHost } from '#main/core';
import type { ApplicationLifecycle } from '#main/shell';
import type { HostClient } from '#shared/host';
import type { NetworkProxyTestResult, UpdatePreference } from '#shared/ipc';
import { type AppSettings, normalizeSettings, validateSettingsWrite } from '#shared/settings';
import type { CommandShellCatalog } from '#shared/shells';
import { record } from '#shared/values';

export interface SettingsIpcOptions {
  registrar: IpcRegistrar;
  getHost(): HostClient | null;
  lifecycle: Pick<
    ApplicationLifecycle,
    | 'applyApplicationMenuSettings'
    | 'applyDeveloperMode'
    | 'applyKeepAwakeWhileRunning'
    | 'applyPreventScreenSleep'
  >;
  setUpdatePreference(preference: UpdatePreference): void;
  applyNetworkProxyFromAppSettings(settings: AppSettings): Promise<void>;
  testNetworkProxy(proxy: unknown): Promise<NetworkProxyTestResult>;
  /** Tells the running sidecar of the proxy; there may be none. */
  reconfigureSidecar(): Promise<void>;
  resolveEffectiveCommandShell(): Promise<CommandShellCatalog>;
  platform?: string;
}

/** Registers the requests about the user's settings, which the running application follows. */
export function registerSettingsIpc(options: SettingsIpcOptions): void {
  const { registrar, getHost, lifecycle, platform = process.platform } = options;

  /**
   * Takes all settings, as they are after a write. Fails when the network can't follow; everything
   * else has followed then.
   */
  async function follow(settings: AppSettings): Promise<void> {
    if (settings.updatePreference) options.setUpdatePreference(settings.updatePreference);
    lifecycle.applyKeepAwakeWhileRunning(settings);
    lifecycle.applyPreventScreenSleep(settings);
    lifecycle.applyApplicationMenuSettings(settings);
    lifecycle.applyDeveloperMode(settings);
    try {
      await options.applyNetworkProxyFromAppSettings(settings);
    } finally {
      // It reads its requests in order, so nothing has to wait for this one.
      options.reconfigureSidecar().catch(() => {});
    }
  }

  /** Each write is followed before the next one is, whatever came of it. */
  let following: Promise<void> = Promise.resolve();

  registrar.handle('settingsGet', async () =>
    normalizeSettings(await requireHost(getHost).call('settings.get'), platform),
  );

  registrar.handle('settingsSet', async (written) => {
    const host = requireHost(getHost);
    const changes = validateSettingsWrite(written);
    const fields = record(changes);
    // Reports have a request of their own.
    if (fields) delete fields.reporting;
    const settings = await host.call('settings.set', changes);
    const followed = following.then(() => follow(settings));
    following = followed.catch(() => {});
    await followed.catch((error) => {
      // A proxy that was useless before is no failure of a write that leaves it alone.
      if (fields && ('networkProxy' in fields || 'networkPolicy' in fields)) throw error;
    });
    return settings;
  });

  registrar.handle('networkProxyTest', (proxy) => options.testNetworkProxy(proxy));
  registrar.handle('commandShellList', () => options.resolveEffectiveCommandShell());
}
