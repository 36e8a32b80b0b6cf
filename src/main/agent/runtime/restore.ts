import type { Backends } from '#main/core';
import type { Logger } from '#main/log';
import { APP_VERSION } from '#shared/app';
import { messageOf } from '#shared/errors';
import type { PluginRow } from '#shared/host';
import type { AppSettings } from '#shared/settings';

export interface RestoreOptions {
  backends: Backends;
  logger: Pick<Logger, 'app'>;
  applyNetworkProxyFromAppSettings(settings: AppSettings): Promise<void>;
  getCurrentWorkspacePath(): string | null;
  setCurrentWorkspacePath(path: string | null): void;
  rememberPluginScopes(plugins: PluginRow[]): void;
  plugins: {
    setServices(services: { getWorkspacePath(): string | null; getAppVersion(): string }): void;
    loadFromPath(
      path: string,
      permissions: string[],
      options: { development: boolean },
    ): Promise<unknown>;
    watchDevPlugin(pluginId: string): void;
  };
  /** Reads the user's MCP servers of the current project. */
  refreshUserMcp(): Promise<unknown>;
}

/** Takes up again what the last run left: network, project, plugins, MCP servers. Never fails. */
export function createRestore(options: RestoreOptions) {
  const { backends, logger, plugins } = options;

  const failed = (category: string, message: string, error: unknown, pluginId?: string) =>
    logger.app(category, 'error', message, { pluginId, data: messageOf(error) });

  /** Without readable settings the system's own proxy and the usual policy hold. */
  async function restoreNetwork(): Promise<void> {
    try {
      const settings = await backends.getHost()?.call('settings.get');
      await options.applyNetworkProxyFromAppSettings(settings ?? {});
    } catch {
      await options
        .applyNetworkProxyFromAppSettings({})
        .catch((error) => failed('runtime', 'network settings failed', error));
    }
  }

  async function restoreWorkspace(): Promise<void> {
    const answer = await backends
      .getHost()
      ?.call('workspace.get')
      .catch(() => undefined);
    options.setCurrentWorkspacePath(answer?.workspace?.path ?? null);
  }

  /** One after the other, so that plugins register in the order of the list. */
  async function restorePlugins(): Promise<void> {
    let rows: PluginRow[];
    try {
      rows = (await backends.getHost()?.call('plugins.list'))?.plugins ?? [];
    } catch (error) {
      return failed('plugin', 'plugin list failed', error);
    }
    options.rememberPluginScopes(rows);
    for (const { id: pluginId, enabled, path, permissions = [], source } of rows) {
      if (!enabled || !path) continue;
      const development = source === 'dev';
      try {
        await plugins.loadFromPath(path, permissions, { development });
        if (development) plugins.watchDevPlugin(pluginId);
        logger.app('plugin', 'info', 'plugin restored', { pluginId });
      } catch (error) {
        failed('plugin', 'plugin restore failed', error, pluginId);
      }
    }
  }

  return {
    restoreNetwork,

    async restoreProject(): Promise<void> {
      plugins.setServices({
        getWorkspacePath: options.getCurrentWorkspacePath,
        getAppVersion: () => APP_VERSION,
      });
      await restoreWorkspace();
      await restorePlugins();
      await options
        .refreshUserMcp()
        .catch((error) => failed('runtime', 'MCP servers could not be read', error));
    },
  };
}
