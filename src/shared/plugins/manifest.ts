import type { ApiStyle } from '#shared/models';
import type { PluginFsMode, PluginFsRule } from './file-policy.ts';
import type { PluginMcpServer } from './mcp-servers.ts';
import type { PluginThemeVariable } from './theme-variables.ts';

/*
 * The content of a plugin's "manifest.json" once it was checked. Fields that the check leaves alone
 * are `unknown` here: they hold whatever the author wrote.
 */

/** A text in one language, or in the two that plugins can bring. */
export type PluginLocalizedText = string | { en: string; 'zh-CN': string };

export interface PluginManifest {
  id: string;
  name: string;
  version: string;
  /** The module that the plugin's process runs, below the plugin's folder. */
  main: string;
  schemaVersion: number;
  enabledByDefault?: boolean;
  author?: string | { name: string; email?: string; url?: string };
  homepage?: string;
  repository?: string;
  /** By locale. */
  i18n?: Record<string, { name?: string; description?: string; safetyNotes?: string }>;
  /** The plugin's own window. */
  ui?: {
    title?: PluginLocalizedText;
    panel?: string;
    shape?: 'panel' | 'widget';
    alwaysOnTop?: boolean;
    resizable?: boolean;
    width?: unknown;
    height?: unknown;
  };
  contributes?: PluginContributions;
  /**
   * The wished permissions, not the granted ones. May hold names that this version does not know.
   */
  permissions?: string[];
  /** Read it with `parseNetDomains`. */
  net?: { domains?: string[] };
  /** Read it with `resolveFsAccess`. */
  fs?: { [Mode in PluginFsMode]?: Partial<PluginFsRule> };
  description?: unknown;
  /** A picture below the plugin's folder. */
  icon?: unknown;
}

/**
 * The plugin's additions to the application. The runtime registers them when the plugin has
 * started.
 */
export interface PluginContributions {
  commands?: PluginCommandContribution[] | null;
  globalShortcuts?: PluginShortcutContribution[] | null;
  settings?: PluginSettingContribution[] | null;
  /** A path by itself, or with more about the skill. */
  skills?: (string | PluginSkillContribution)[] | null;
  /** Paths of modules for the agent. */
  agentExtensions?: string[] | null;
  providers?: PluginProviderContribution[] | null;
  themes?: PluginThemeContribution[] | null;
  scenicThemes?: ScenicThemesContribution;
  windowAppearance?: WindowAppearanceContribution;
  views?: PluginViewContribution[] | null;
  sessionSources?: PluginSessionSourceContribution[] | null;
  mcpServers?: PluginMcpServer[] | null;
  services?: PluginServiceContribution[] | null;
  bus?: PluginBusContribution;
  /** Read by the plugin's own code, which registers its tools when it starts. */
  agentTools?: unknown;
}

/** The plugin's code registers what the command does. */
export interface PluginCommandContribution {
  id: string;
  title: string;
  category?: unknown;
  keywords?: unknown;
}

/** A key combination that works in the whole system. */
export interface PluginShortcutContribution {
  id: string;
  /** One of the plugin's commands. */
  command: string;
  default?: string;
}

interface PluginSettingBase {
  key: string;
  title: string;
  description?: unknown;
  /** Not held against the type. */
  default?: unknown;
}

export type PluginSettingContribution = PluginSettingBase &
  (
    | { type: 'string' | 'number' | 'boolean' | 'json' }
    | { type: 'select'; enum: { label: string; value: string | number | boolean }[] }
    | {
        /** Keys that run a command of the plugin while the window has the focus. */
        type: 'shortcut';
        command: string;
        scope?: 'plugin';
        default?: string;
      }
  );

/** A setting as the user edits it. */
export type PluginSettingView = PluginSettingContribution & {
  /** As it is set now, or the default; unknown while the plugin does not run. */
  value?: unknown;
};

export interface PluginSkillContribution {
  path: string;
  id?: unknown;
  name?: unknown;
  description?: unknown;
}

export const PLUGIN_PROVIDER_AUTH_KINDS = ['api_key', 'none'] as const;

export interface PluginProviderContribution {
  id: string;
  name: string;
  vendorKey?: string;
  baseUrl?: string;
  apiStyle?: ApiStyle;
  authKind?: (typeof PLUGIN_PROVIDER_AUTH_KINDS)[number];
  models: PluginProviderModelContribution[];
}

export interface PluginProviderModelContribution {
  /** Counts without the blanks around it. */
  id: string;
  name?: string;
  contextWindow?: number;
  maxTokens?: number;
  supportsImages?: boolean;
  thinkingLevels?: string[];
  defaultThinkingLevel?: string;
}

export interface PluginThemeContribution {
  id: string;
  /** The theme's style sheet. */
  path: string;
  base?: 'light' | 'dark';
  label?: unknown;
  /** Pictures and fonts, as `normalizeThemeAssetPath` reads them. */
  assets?: string[];
  variables?: PluginThemeVariable[];
}

/** May be empty, unlike `PluginLocalizedText`. */
export interface ScenicText {
  en: string;
  'zh-CN': string;
}

/** One page of picture themes, whose blur the user can set. */
export interface ScenicThemesContribution {
  id: string;
  label: ScenicText;
  description: ScenicText;
  keywords?: ScenicText[];
  icon: 'palette';
  themes: ScenicThemeCardContribution[];
}

export interface ScenicThemeCardContribution {
  /** One of the plugin's themes. */
  themeId: string;
  label: ScenicText;
  description: ScenicText;
  previewAsset: string;
}

export interface WindowAppearanceContribution {
  /** "#rrggbb" or "#rrggbbaa". */
  backgroundColor?: { light?: string; dark?: string };
}

/** The pictures that a view can name. */
export const PLUGIN_VIEW_ICONS = [
  'bell',
  'book',
  'bot',
  'branch',
  'browser',
  'chat',
  'clock',
  'diff',
  'files',
  'folder',
  'image',
  'key',
  'link',
  'list-checks',
  'palette',
  'plug',
  'pull-request',
  'search',
  'server',
  'shield',
  'sparkles',
  'target',
  'terminal',
  'workflow',
  'wrench',
] as const;

/** A page beside the chat. */
export interface PluginViewContribution {
  id: string;
  title: PluginLocalizedText;
  /** The page's file. */
  entry: string;
  /** One of `PLUGIN_VIEW_ICONS`; else the view gets a letter. */
  icon?: unknown;
  order?: number;
}

/** A source of the sessions that the plugin imports. */
export interface PluginSessionSourceContribution {
  id: string;
  label?: PluginLocalizedText;
}

/** Runs as long as the plugin does. */
export interface PluginServiceContribution {
  id: string;
  label?: unknown;
  /** Only `false` keeps a crashed plugin from being started again. */
  autoRestart?: unknown;
}

export interface PluginBusContribution {
  /** Topics. */
  publish?: string[] | null;
  /** Patterns of topics. */
  subscribe?: string[] | null;
}
