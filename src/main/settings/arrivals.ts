import type { Backends, MainEvents, SendToRenderer } from '#main/core';
import type { Logger } from '#main/log';
import { messageOf } from '#shared/errors';
import type { ConfigSyncArrival, ConfigSyncCategory } from '#shared/host';
import { normalizeSettings } from '#shared/settings';
import type { FollowSettings } from './follow.ts';

export interface ArrivalOptions {
  backends: Pick<Backends, 'host'>;
  events: Pick<MainEvents, 'arrivals' | 'plugins'>;
  logger: Pick<Logger, 'app'>;
  followSettings: FollowSettings;
  /** Runs a plugin as host-core has it now. */
  settlePlugin(reason: string, pluginId: string): Promise<void>;
  refreshUserMcp(): Promise<unknown>;
  sendToRenderer: SendToRenderer;
  platform?: string;
}

/** Pages read their lists of these again when they hear of a change of plugins for this reason. */
const REASONS: Partial<Record<ConfigSyncCategory, string>> = {
  skills: 'skill',
  subagents: 'subagent',
  mcp: 'mcp',
  credentials: 'mcp',
};

/** Has the running application follow what other devices have changed, as if it was changed here. */
export function followArrivals(options: ArrivalOptions): void {
  const { backends, events, logger, sendToRenderer, platform = process.platform } = options;

  async function follow({ categories, pluginIds }: ConfigSyncArrival): Promise<void> {
    const stored = normalizeSettings(await backends.host().call('settings.get'), platform);
    if (categories.includes('application')) {
      // A proxy that was useless before is no failure of what arrived.
      await options.followSettings(stored).catch(() => {});
    }
    sendToRenderer('configSyncArrived', { categories });
    const reasons = new Set(categories.map((category) => REASONS[category]));
    if (reasons.has('mcp')) await options.refreshUserMcp();
    for (const reason of reasons) if (reason) events.plugins.emit({ reason });
    await Promise.allSettled(pluginIds.map((id) => options.settlePlugin('sync', id)));
  }

  events.arrivals.event((arrival) => {
    follow(arrival).catch((error) => {
      const data = messageOf(error);
      logger.app('runtime', 'warn', 'what other devices have changed is not followed', { data });
    });
  });
}
