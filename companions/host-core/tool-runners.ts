import type { McpMethods, PluginMethods } from '#shared/host';
import { pluginToolName, userMcpToolName } from '#shared/plugins';
import { fingerprint } from './mcp/servers.ts';
import type { TaskHandlers } from './server/handlers.ts';
import type { ToolPorts } from './tools/index.ts';

/** Finds what runs the tools of plugins and servers, by the names that the agent knows. */
export function createRunnerOf({
  plugins,
  servers,
  opening,
}: {
  plugins: Pick<TaskHandlers<keyof PluginMethods>, 'plugins.list'>;
  servers: Pick<TaskHandlers<keyof McpMethods>, 'mcp.active'>;
  /** Settles when secrets can be read, as the list of servers needs. */
  opening(): Promise<void> | undefined;
}): ToolPorts['runnerOf'] {
  return async (toolName, projectPath) => {
    if (toolName.startsWith('mcp_')) {
      await opening();
      const { servers: active } = await servers['mcp.active']({ projectPath });
      const own = active.filter(({ id }) => toolName.startsWith(userMcpToolName(id, '')));
      return own.map(fingerprint).join();
    }
    // The name of an extension's tool does not tell the plugin.
    const isOfExtension = toolName.startsWith('extension_');
    if (!isOfExtension && !toolName.startsWith('plugin_')) return '';
    const { plugins: installed } = await plugins['plugins.list'](undefined);
    const own = installed.filter(({ id, capabilities }) =>
      isOfExtension
        ? capabilities?.includes('agentExtension')
        : toolName.startsWith(pluginToolName(id, '')),
    );
    return JSON.stringify(own.map(({ id, path, version }) => [id, path, version]));
  };
}
