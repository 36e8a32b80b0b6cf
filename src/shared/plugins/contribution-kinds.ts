import type { PluginContributions } from './manifest.ts';
import type { PluginPermission } from './permissions.ts';

interface KindFacts {
  /** A plugin that was not granted it goes without these entries. */
  permission?: PluginPermission;
  /** A manifest that does not ask for the permission is refused, for the first such kind here. */
  isDemanded?: true;
  /** A manifest with more entries is refused. */
  most?: number;
  /** Of more entries, only so many are taken. */
  taken?: number;
}

const MAX_AGENT_EXTENSIONS_PER_PLUGIN = 8;
const MAX_PLUGIN_PROVIDERS_PER_PLUGIN = 8;
const MAX_GLOBAL_SHORTCUTS_PER_PLUGIN = 8;

/** The kinds of contributions in a manifest. MCP servers need the permission of their transport. */
export const CONTRIBUTION_KINDS = {
  commands: {},
  settings: {},
  skills: { permission: 'agent.prompt.inject', taken: 32 },
  agentExtensions: {
    permission: 'agent.extension',
    isDemanded: true,
    most: MAX_AGENT_EXTENSIONS_PER_PLUGIN,
  },
  providers: {
    permission: 'provider.register',
    isDemanded: true,
    most: MAX_PLUGIN_PROVIDERS_PER_PLUGIN,
  },
  themes: { permission: 'ui.theme' },
  scenicThemes: { permission: 'ui.settings' },
  windowAppearance: {
    permission: 'ui.window.appearance',
    isDemanded: true,
  },
  globalShortcuts: {
    permission: 'keyboard.globalShortcut',
    isDemanded: true,
    most: MAX_GLOBAL_SHORTCUTS_PER_PLUGIN,
  },
  views: { permission: 'ui.view' },
  sessionSources: {},
  mcpServers: { taken: 8 },
  services: { permission: 'background.service', taken: 4 },
  bus: {},
  agentTools: { permission: 'agent.tool.register' },
} as const satisfies Record<keyof PluginContributions, KindFacts>;

export type PluginContributionKind = keyof typeof CONTRIBUTION_KINDS;

export const contributionFacts = (kind: PluginContributionKind): KindFacts =>
  CONTRIBUTION_KINDS[kind];

export const contributionKinds = Object.keys(CONTRIBUTION_KINDS) as PluginContributionKind[];
