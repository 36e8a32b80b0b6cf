import type { InstalledPluginRecord, MarketMethods, PluginMethods } from '#shared/host';
import type { TaskHandlers } from '../../server/handlers.ts';
import { type FiledThings, found, MISSING, OWN, type Standing } from './things.ts';

const PREFIX = 'plugin:';

export type PluginRequests = Pick<
  TaskHandlers<keyof PluginMethods | keyof MarketMethods>,
  'plugins.list' | 'plugins.enable' | 'plugins.disable' | 'plugins.uninstall' | 'market.install'
>;

/**
 * Which plugins of the market the user wants. Each device gets them from the market by itself, as it
 * does their updates, and without any rights: those are granted where the plugin runs.
 */
export function pluginThings(handlers: PluginRequests): FiledThings {
  const idOf = (key: string) => key.slice(PREFIX.length);
  const list = async () => (await handlers['plugins.list']({})).plugins;
  /** One that came from a file has taken the place of that of the market, here only. */
  const standingOf = ({ id, name = id, enabled, source }: InstalledPluginRecord): Standing =>
    source === 'market' ? found({ name, enabled }) : OWN;

  return {
    lacks: () => undefined,
    mayYield: (member) => member !== 'enabled',
    guarded: (wanted, now) => (now && !wanted.enabled ? [] : ['enabled']),
    label: (key, { name }) => [name, idOf(key)].filter(Boolean).join(' · '),
    async read() {
      return (await list()).map((plugin) => [PREFIX + plugin.id, standingOf(plugin)]);
    },
    async look(key) {
      const plugin = (await list()).find(({ id }) => id === idOf(key));
      return plugin ? standingOf(plugin) : MISSING;
    },
    async write(key, wanted, now) {
      const id = idOf(key);
      if (!wanted) await handlers['plugins.uninstall']({ id });
      else if (now.is !== 'here') {
        const enable = wanted.enabled === true;
        await handlers['market.install']({ id, enable, grantedPermissions: [] });
      } else await handlers[wanted.enabled ? 'plugins.enable' : 'plugins.disable']({ id });
    },
  };
}
