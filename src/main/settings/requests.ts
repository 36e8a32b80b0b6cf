import type { Backends, IpcRegistrar } from '#main/core';
import type { ProxyPassword } from '#main/network';
import type { NetworkProxyTestResult } from '#shared/ipc';
import { type AppSettings, normalizeSettings, validateSettingsWrite } from '#shared/settings';
import type { CommandShellCatalog } from '#shared/shells';
import { record } from '#shared/values';
import type { FollowSettings } from './follow.ts';

export interface SettingsIpcOptions {
  registrar: IpcRegistrar;
  backends: Backends;
  followSettings: FollowSettings;
  testNetworkProxy(proxy: unknown): Promise<NetworkProxyTestResult>;
  proxyPassword: Pick<ProxyPassword, 'conceal' | 'mask'>;
  resolveEffectiveCommandShell(): Promise<CommandShellCatalog>;
  platform?: string;
}

/** Registers the requests about the user's settings, which the running application follows. */
export function registerSettingsIpc(options: SettingsIpcOptions): void {
  const { registrar, backends, proxyPassword, platform = process.platform } = options;

  const forPage = async (settings: AppSettings): Promise<AppSettings> => {
    const { networkProxy } = settings;
    return networkProxy
      ? { ...settings, networkProxy: await proxyPassword.mask(networkProxy) }
      : settings;
  };

  /** Each write is followed before the next one is, whatever came of it. */
  let following: Promise<void> = Promise.resolve();

  registrar.handle('settingsGet', async () =>
    forPage(normalizeSettings(await backends.host().call('settings.get'), platform)),
  );

  registrar.handle('settingsSet', async (written) => {
    const host = backends.host();
    const changes = validateSettingsWrite(written);
    const fields = record(changes);
    // Reports have a request of their own.
    if (fields) delete fields.reporting;
    if (changes.networkProxy) {
      changes.networkProxy = await proxyPassword.conceal(changes.networkProxy);
    }
    const settings = await host.call('settings.set', changes);
    const followed = following.then(() => options.followSettings(settings));
    following = followed.catch(() => {});
    await followed.catch((error) => {
      // A proxy that was useless before is no failure of a write that leaves it alone.
      if (fields && ('networkProxy' in fields || 'networkPolicy' in fields)) throw error;
    });
    return forPage(settings);
  });

  registrar.handle('networkProxyTest', (proxy) => options.testNetworkProxy(proxy));
  registrar.handle('commandShellList', () => options.resolveEffectiveCommandShell());
}
