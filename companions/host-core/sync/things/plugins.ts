import type { InstalledPluginRecord, MarketMethods, PluginMethods } from '#shared/host';
import type { TaskHandlers } from '../../server/handlers.ts';
import type { Members } from '../record.ts';
import type { FiledThings } from './things.ts';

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
  const list = async () => {
    const { plugins } = await handlers['plugins.list']({});
    return plugins.filter(({ source }) => source === 'market');
  };
  const membersOf = ({ id, name = id, enabled }: InstalledPluginRecord): Members => ({
    name,
    enabled,
  });

  return {
    mayYield: (member) => member !== 'enabled',
    guarded: (wanted, now) => (now && !wanted.enabled ? [] : ['enabled']),
    label: (key, { name }) => [name, idOf(key)].filter(Boolean).join(' · '),
    async read() {
      return new Map((await list()).map((plugin) => [PREFIX + plugin.id, membersOf(plugin)]));
    },
    async find(key) {
      const plugin = (await list()).find(({ id }) => id === idOf(key));
      return plugin && membersOf(plugin);
    },
    async write(key, wanted, now) {
      const id = idOf(key);
      if (!wanted) await handlers['plugins.uninstall']({ id });
      else if (!now) {
        const enable = wanted.enabled === true;
        await handlers['market.install']({ id, enable, grantedPermissions: [] });
      } else await handlers[wanted.enabled ? 'plugins.enable' : 'plugins.disable']({ id });
    },
  };
}
