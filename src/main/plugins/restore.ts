import type { Backends } from '#main/core';
import type { Logger } from '#main/log';
import { messageOf } from '#shared/errors';
import type { PluginRow } from '#shared/host';
import type { PluginRuntime } from './index.ts';

export interface PluginRestoreOptions {
  backends: Backends;
  logger: Pick<Logger, 'app'>;
  plugins: Pick<PluginRuntime, 'loadFromPath' | 'watchDevPlugin'>;
  /** Gets all plugins of the user in their order, before the first one is loaded. */
  onListed(rows: PluginRow[]): void;
}

/** Loads the plugins that were enabled when the application last ran. Never fails. */
export async function restorePlugins(options: PluginRestoreOptions): Promise<void> {
  const { backends, logger, plugins } = options;
  const failed = (message: string, error: unknown, pluginId?: string) =>
    logger.app('plugin', 'error', message, { pluginId, data: messageOf(error) });

  let rows: PluginRow[];
  try {
    rows = (await backends.getHost()?.call('plugins.list'))?.plugins ?? [];
  } catch (error) {
    return failed('plugin list failed', error);
  }
  options.onListed(rows);
  for (const { id: pluginId, enabled, path, permissions = [], source } of rows) {
    if (!enabled || !path) continue;
    const development = source === 'dev';
    try {
      await plugins.loadFromPath(path, permissions, { development });
      if (development) plugins.watchDevPlugin(pluginId);
      logger.app('plugin', 'info', 'plugin restored', { pluginId });
    } catch (error) {
      failed('plugin restore failed', error, pluginId);
    }
  }
}
