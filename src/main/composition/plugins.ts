import type { Contributions } from '#main/contributions';
import type { Ends, MainEvents, MainProcessState, SendToRenderer } from '#main/core';
import type { Logger } from '#main/log';
import { createHostApi, createPluginRuntime, type PluginRuntime } from '#main/plugins';
import type { Shell } from '#platform';
import { resolveLocale } from '#shared/locales';
import type { PluginEvent } from '#shared/plugins';
import { textsIn } from '#shared/translations';

export interface PluginsOptions {
  shell: Shell;
  /** The program that runs a plugin. */
  hostEntry: string;
  dataDir: string;
  logger: Pick<Logger, 'app'>;
  state: MainProcessState;
  ends: Ends;
  sendToRenderer: SendToRenderer;
  /** The runtime enters here what each plugin adds, and takes it out when the plugin ends. */
  contributions: Contributions;
  /** Plugins hear of these as the page does. */
  events: Pick<MainEvents, 'plugins' | 'workspace' | 'appearance' | 'turns' | 'models'>;
}

/** Hands plugins what they may work with. The runtime is made last, so all of that is there. */
export function composePlugins(options: PluginsOptions): PluginRuntime {
  const { shell, logger, state, ends, events, contributions, sendToRenderer } = options;
  const texts = () => textsIn(resolveLocale(state.updaterLocale));
  const toast = (message: string) => sendToRenderer('toast', { message });

  const plugins = createPluginRuntime({
    processes: shell.processes,
    hostEntry: options.hostEntry,
    dataDir: options.dataDir,
    contributions,
    api: createHostApi({ contributions }),
    declared: [],
    audit: ({ pluginId, ...data }) =>
      logger.app('plugin', 'info', 'plugin.api', { pluginId, data }),
    onCrash({ pluginId, name, ...data }) {
      logger.app('plugin', 'error', 'plugin crashed', { pluginId, data });
      toast(texts().text('pluginNotice.crashed', { name }));
      events.plugins.emit({ reason: 'crash', pluginId });
    },
    onEnded() {},
    onServiceChange({ pluginId, serviceId, state, restarts }) {
      const data = { serviceId, state, restarts };
      logger.app('plugin', 'info', 'plugin.service', { pluginId, data });
      events.plugins.emit({ reason: 'service', pluginId });
    },
    onReloaded({ pluginId, name, ok, message = '' }) {
      const level = ok ? 'info' : 'warn';
      logger.app('plugin', level, 'development plugin reloaded', { pluginId, data: message });
      const { text } = texts();
      toast(
        ok
          ? text('pluginNotice.reloaded', { name })
          : text('pluginNotice.reloadFailed', { name, message }),
      );
      events.plugins.emit({ reason: 'reload', pluginId });
    },
  });
  ends.add('ending plugins', () => plugins.disposeAll());

  const tellAll = (event: PluginEvent) => (payload: unknown) => {
    for (const run of plugins.runs()) run.tell(event, payload);
  };
  events.workspace.event(tellAll('workspace:changed'));
  events.appearance.event(tellAll('appearance:changed'));
  events.turns.event(tellAll('session:turnEnded'));
  events.models.event(tellAll('session:modelChanged'));
  return plugins;
}
