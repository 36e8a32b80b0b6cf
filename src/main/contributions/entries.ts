import type { SessionMode, SessionThinkingLevel } from '#shared/chat';
import type { ContributedFacts } from '#shared/tools';
import type { PluginSpeechAdapter } from './speech.ts';

interface Contributed {
  /** The plugin that it came with. */
  pluginId: string;
}

/** A plugin whose process runs. */
export interface RunningPlugin extends Contributed {
  name: string;
  /** Its folder. */
  path: string;
}

/** A plugin's command, called up by "/" and its id, in the search, or by a shortcut. */
export interface PluginCommand extends Contributed {
  /** One name space for all plugins. */
  id: string;
  title: string;
  category?: string;
  keywords?: string[];
  run(): Promise<void>;
}

/** The context of a call, for the plugin's tool. */
export interface PluginToolContext {
  sessionId?: string;
  turnId?: string;
  mode?: SessionMode;
  /** "provider/model", when the session was looked up. */
  modelKey?: string;
  thinkingLevel?: SessionThinkingLevel;
  signal?: AbortSignal;
}

/** A tool for the agent: the plugin's own, or one of an MCP server that the plugin brings. */
export interface PluginTool extends Contributed, ContributedFacts {
  /** "plugin_…": unique among all plugins. */
  fullName: string;
  description: string;
  /** JSON schema of the arguments. */
  schema?: Record<string, unknown>;
  execute(args: unknown, context: PluginToolContext): Promise<unknown>;
}

/** A skill as the agent reads it. */
export interface SkillDocument {
  id: string;
  name: string;
  body: string;
  /** Its document: what it refers to lies beside it. */
  location: string;
}

export interface PluginSkill extends Contributed {
  /** "<plugin>/<skill>". */
  id: string;
  name: string;
  description: string;
  /** Reads its document anew. */
  load(): Promise<SkillDocument>;
}

export interface PluginTheme extends Contributed {
  /** "plugin:<plugin>:<theme>". */
  id: string;
  label: string;
  base: 'light' | 'dark';
  css: string;
  /** One rule with the values that the user or the plugin chose. */
  variablesCss?: string;
  /** "#rrggbb" or "#rrggbbaa", for the window behind the page. */
  windowBackground?: { light?: string; dark?: string };
}

/** A module that the agent sidecar loads itself. */
export interface PluginAgentExtension extends Contributed {
  /** The real path of its file. */
  id: string;
  pluginName: string;
  entry: string;
  /** The plugin's folder. */
  root: string;
}

/** A key combination that works everywhere in the system. */
export interface PluginShortcut extends Contributed {
  /** Unique within its plugin. */
  id: string;
  /** As `#shared/keys` writes it. */
  accelerator: string;
  /** The command that it runs, of the same plugin. */
  command: string;
}

/**
 * Everything that plugins can add, by kind. Two things stand elsewhere: the tools of a plugin's MCP
 * servers are among `tools`, and its model providers are rows of host-core like the user's own.
 */
export interface ContributionEntries {
  plugins: RunningPlugin;
  commands: PluginCommand;
  tools: PluginTool;
  skills: PluginSkill;
  themes: PluginTheme;
  agentExtensions: PluginAgentExtension;
  shortcuts: PluginShortcut;
  speechAdapters: PluginSpeechAdapter;
}

export type ContributionKind = keyof ContributionEntries;
