const safe = (text: string) => text.replace(/[^a-zA-Z0-9_]/g, '_');

/** Under which name the agent sees a plugin's tool. Two plugins can come to the same one. */
export const pluginToolName = (pluginId: string, toolName: string) =>
  `plugin_${safe(pluginId)}_${safe(toolName)}`;

/** Under which name the user is asked for a tool that a plugin's agent extension brings. */
export const extensionToolName = (pluginId: string, toolName: string) =>
  `extension_${safe(pluginId)}_${safe(toolName)}`;

/** How a tool of a plugin's MCP server is called within the plugin. */
export const pluginMcpToolKey = (serverId: string, toolName: string) => `${serverId}_${toolName}`;

/** Under which name the agent sees a tool of one of the user's own MCP servers. */
export const userMcpToolName = (serverId: string, toolName: string) =>
  `mcp_${safe(serverId)}_${safe(toolName)}`;

export const pluginSkillId = (pluginId: string, skillId: string) => `${pluginId}/${skillId}`;

export const pluginThemeId = (pluginId: string, themeId: string) => `plugin:${pluginId}:${themeId}`;

/** The plugin of ours whose view holds the pages of the built-in browser. */
export const BROWSER_PLUGIN_ID = 'wexa.browser';
export const BROWSER_VIEW_ID = 'browser';

/** The form of ids in packages and new plugins. */
export const PLUGIN_ID_PATTERN = /^[a-z0-9]+(\.[a-z0-9_-]+)+$/;

/**
 * The plugin's id as the name of a folder, of its process and of its pages' storage. Two plugins
 * whose names are the same here, but for capitals, can't be loaded side by side.
 */
export const pluginFolderName = (pluginId: string) => pluginId.replace(/[^a-zA-Z0-9._-]/g, '_');

/** What a plugin is called; some have an id alone. */
export const pluginName = ({ id, name }: { id: string; name?: string | undefined }): string =>
  name || id;
