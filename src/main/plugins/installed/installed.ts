import type { Backends, MainEvents } from '#main/core';
import { messageOf } from '#shared/errors';
import type { InstalledPluginRecord, MarketMethods } from '#shared/host';
import type { PluginRuntime } from '../process/runtime.ts';

export interface InstalledPluginsOptions {
  backends: Pick<Backends, 'host'>;
  events: Pick<MainEvents, 'plugins'>;
  plugins: Pick<PluginRuntime, 'getLoaded' | 'loadFromPath' | 'unload'>;
  /** Gets all plugins in their order, each time they are read. */
  onListed(rows: InstalledPluginRecord[]): void;
}

/**
 * The plugins that host-core keeps, and what runs of them here. However close upon each other the
 * user's changes come, what runs in the end is what host-core's list says.
 */
export interface InstalledPlugins {
  list(): Promise<InstalledPluginRecord[]>;
  /** Runs a plugin anew as it was listed last, or ends it when it is off or gone. */
  follow(pluginId: string): Promise<void>;
  /**
   * Does that for one plugin after its change in host-core's list, and announces the change. Fails
   * when the plugin can't be started; it stays in the list as it is now.
   */
  settle(reason: string, pluginId: string): Promise<void>;
  /**
   * Installs what updates the market has, or those of the plugins that are to update themselves, and
   * runs the new versions. One that fails stops no other.
   */
  update(request: { onlyAuto: boolean }): Promise<Updates>;
  /**
   * Runs a folder as a plugin under development, with what the user has accepted. Without a list, it
   * keeps what it had, and a new one gets what it asks for.
   */
  loadDev(
    path: string,
    reason: string,
    grantedPermissions?: string[],
  ): Promise<InstalledPluginRecord>;
  /** Why a plugin that is on does not run, or not as its author has changed it. */
  faultOf(pluginId: string): string | undefined;
  noteFault(pluginId: string, message: string): void;
  /** A plugin under development has changed, and runs anew unless there is a problem. */
  noteChange(pluginId: string, problem: string | undefined): void;
}

type Updates = ReturnType<MarketMethods['market.applyUpdates']>;

export function createInstalledPlugins(options: InstalledPluginsOptions): InstalledPlugins {
  const { backends, events, plugins } = options;
  const faults = new Map<string, string>();
  /** Changes that could not be loaded. The former code may go on. */
  const refusals = new Map<string, string>();
  let rows: InstalledPluginRecord[] = [];
  let readings = 0;
  let latest = 0;

  async function list(): Promise<InstalledPluginRecord[]> {
    readings += 1;
    const reading = readings;
    const answer = await backends.host().call('plugins.list');
    // Answers can overtake each other.
    if (reading > latest) {
      latest = reading;
      rows = answer.plugins;
      options.onListed(rows);
    }
    return answer.plugins;
  }

  async function start(
    { id, permissions = [], source }: InstalledPluginRecord,
    path: string,
  ): Promise<void> {
    const development = source === 'dev';
    faults.delete(id);
    try {
      await plugins.loadFromPath(path, permissions, { development });
    } catch (error) {
      faults.set(id, messageOf(error));
      throw error;
    }
  }

  /** The runtime does one thing after another for a plugin, in the order in which it was asked to. */
  async function follow(pluginId: string): Promise<void> {
    refusals.delete(pluginId);
    const row = rows.find(({ id }) => id === pluginId);
    if (row?.enabled && row.path) await start(row, row.path);
    else await plugins.unload(pluginId);
  }

  /** The page reads the list again when it hears of a change, so it hears of failures as well. */
  async function settle(reason: string, pluginId: string): Promise<void> {
    try {
      await list();
      await follow(pluginId);
    } finally {
      events.plugins.emit({ reason, pluginId });
    }
  }

  return {
    list,
    follow,
    settle,

    async update(request) {
      const updates = await backends.host().call('market.applyUpdates', request);
      try {
        await list();
        const starts = updates.results.map(async ({ plugin: { id } }) => {
          try {
            await follow(id);
            return [];
          } catch (error) {
            return [{ id, error: messageOf(error) }];
          }
        });
        const failed = (await Promise.all(starts)).flat();
        return { ...updates, failed: [...updates.failed, ...failed] };
      } finally {
        events.plugins.emit({ reason: 'market.applyUpdates' });
      }
    },

    async loadDev(path, reason, grantedPermissions) {
      const params = { path, ...(grantedPermissions && { grantedPermissions }) };
      const { plugin } = await backends.host().call('plugins.loadDev', params);
      await settle(reason, plugin.id);
      return plugin;
    },

    faultOf: (pluginId) =>
      refusals.get(pluginId) ?? (plugins.getLoaded(pluginId) ? undefined : faults.get(pluginId)),
    noteFault: (pluginId, message) => void faults.set(pluginId, message),
    noteChange(pluginId, problem) {
      if (problem === undefined) refusals.delete(pluginId);
      else refusals.set(pluginId, problem);
    },
  };
}
