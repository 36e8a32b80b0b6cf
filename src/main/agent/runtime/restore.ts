import type { Backends } from '#main/core';
import type { Logger } from '#main/log';
import { messageOf } from '#shared/errors';
import type { AppSettings } from '#shared/settings';

export interface RestoreOptions {
  backends: Backends;
  logger: Pick<Logger, 'app'>;
  applyNetworkProxyFromAppSettings(settings: AppSettings): Promise<void>;
  setCurrentWorkspacePath(path: string | null): void;
  /** Loads the plugins that are enabled. */
  listPlugins(): Promise<void>;
  /** Reads the user's MCP servers of the current project. */
  refreshUserMcp(): Promise<unknown>;
}

/** Takes up again what the last run left: network, project, plugins, MCP servers. Never fails. */
export function createRestore(options: RestoreOptions) {
  const { backends, logger } = options;

  const failed = (message: string, error: unknown) =>
    logger.app('runtime', 'error', message, { data: messageOf(error) });

  /** Without readable settings the system's own proxy and the usual policy hold. */
  async function restoreNetwork(): Promise<void> {
    try {
      const settings = await backends.getHost()?.call('settings.get');
      await options.applyNetworkProxyFromAppSettings(settings ?? {});
    } catch {
      await options
        .applyNetworkProxyFromAppSettings({})
        .catch((error) => failed('network settings failed', error));
    }
  }

  async function restoreWorkspace(): Promise<void> {
    const answer = await backends
      .getHost()
      ?.call('workspace.get')
      .catch(() => undefined);
    options.setCurrentWorkspacePath(answer?.workspace?.path ?? null);
  }

  return {
    restoreNetwork,

    async restoreProject(): Promise<void> {
      await restoreWorkspace();
      await options.listPlugins();
      await options
        .refreshUserMcp()
        .catch((error) => failed('MCP servers could not be read', error));
    },
  };
}
