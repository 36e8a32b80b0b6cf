import { availableParallelism } from 'node:os';
import { inTime } from '#main/core';
import type { Logger } from '#main/log';
import { messageOf } from '#shared/errors';
import type { InstalledPluginRecord } from '#shared/host';
import type { InstalledPlugins } from './installed.ts';

/** A turn does not wait longer for the tools of plugins that are still starting. */
const PATIENCE_MS = 1000;

export interface PluginStartOptions {
  logger: Pick<Logger, 'app'>;
  installed: Pick<InstalledPlugins, 'list' | 'follow' | 'update'>;
  /** All that could be loaded are there. */
  onStarted(): void;
}

/** Starts the user's plugins after the window, so that it waits for none of them. Nothing here fails. */
export interface PluginStart {
  /** Finds out which plugins are enabled. */
  list(): Promise<void>;
  /** Loads them, as soon as they are listed. */
  begin(): void;
  /** For a turn that may need them: begins at once, and is done when they are there or take too long. */
  ready(): Promise<void>;
}

export function createPluginStart(options: PluginStartOptions): PluginStart {
  const { logger, installed } = options;
  let waiting: InstalledPluginRecord[] | undefined;
  let isWanted = false;
  let loading = Promise.resolve();

  const failed = (message: string, error: unknown, pluginId?: string) =>
    logger.app('plugin', 'error', message, { pluginId, data: messageOf(error) });

  async function load({ id: pluginId }: InstalledPluginRecord): Promise<void> {
    try {
      // The user may have switched it off meanwhile.
      await installed.follow(pluginId);
      logger.app('plugin', 'info', 'plugin restored', { pluginId });
    } catch (error) {
      failed('plugin restore failed', error, pluginId);
    }
  }

  /** At most one a core, each as soon as there is room: one that hangs holds up no other for long. */
  async function loadAll(rows: InstalledPluginRecord[]): Promise<void> {
    const next = rows.values();
    const lane = async () => {
      for (const row of next) await load(row);
    };
    await Promise.all(Array.from({ length: availableParallelism() }, lane));
    options.onStarted();
    // Plugins that have just been started are hardly at work yet, so an update disturbs nobody.
    if (rows.some(({ autoUpdate }) => autoUpdate)) {
      void installed
        .update({ onlyAuto: true })
        .catch((error) => failed('plugins could not be updated', error));
    }
  }

  function begin(): void {
    isWanted = true;
    if (!waiting) return;
    const rows = waiting.filter(({ enabled, path }) => enabled && path);
    waiting = undefined;
    if (rows.length > 0) loading = loadAll(rows);
  }

  return {
    async list() {
      try {
        waiting = await installed.list();
      } catch (error) {
        return failed('plugin list failed', error);
      }
      if (isWanted) begin();
    },
    begin,
    async ready() {
      begin();
      await inTime(loading, PATIENCE_MS);
    },
  };
}
