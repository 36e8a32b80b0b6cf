import type { ToolFacts } from './facts.ts';

const DEFAULT_COMMAND_TIMEOUT_MS = 60_000;
/** For all pictures of one call. */
const IMAGE_BATCH_TIMEOUT_MS = 950_000;
const PLATFORM_MEDIA_TIMEOUT_MS = 1_200_000;
/** For a tool that a plugin or a server brings. */
const DESKTOP_TOOL_DISPATCH_TIMEOUT_MS = 150_000;

/** A tool of the sidecar asks nobody for leave and is not refused while planning: its code sees to both. */
type OwnTool = ToolFacts &
  Required<Pick<ToolFacts, 'row'>> &
  (
    | { runsIn: 'host-core' | 'desktop' }
    | { runsIn: 'sidecar'; whilePlanning: 'works'; asks?: undefined }
  );

/**
 * The agent's tools. What a program does with a tool follows from its entry, and the type checker
 * leads from here to the places that must know a new one.
 */
export const TOOLS = {
  Read: {
    runsIn: 'host-core',
    does: 'reads',
    risk: 'low',
    whilePlanning: 'works',
    row: 'read',
    opensFile: true,
    subagents: 'usual',
  },
  List: { runsIn: 'host-core', does: 'reads', risk: 'low', whilePlanning: 'works', row: 'list' },
  Glob: {
    runsIn: 'host-core',
    does: 'reads',
    risk: 'low',
    whilePlanning: 'works',
    row: 'list',
    subagents: 'usual',
  },
  Grep: {
    runsIn: 'host-core',
    does: 'reads',
    risk: 'low',
    whilePlanning: 'works',
    row: 'search',
    subagents: 'usual',
  },
  BrowserPreview: {
    runsIn: 'desktop',
    does: 'talks to the user',
    risk: 'medium',
    whilePlanning: 'works',
    row: 'use',
    // What the agent has read could leave with its address.
    asks: 'permission.why.preview',
    subagents: 'on request',
  },
  Bash: {
    runsIn: 'host-core',
    does: 'runs programs',
    risk: 'high',
    // Planning needs commands to look around. They ask like everywhere.
    whilePlanning: 'works',
    row: 'run',
    asks: 'permission.why.command',
    timeoutMs: DEFAULT_COMMAND_TIMEOUT_MS,
    takesTimeout: true,
    subagents: 'on request',
  },
  Edit: {
    runsIn: 'host-core',
    does: 'changes files',
    risk: 'medium',
    whilePlanning: 'EDIT_DISABLED_IN_PLAN',
    row: 'edit',
    opensFile: true,
    subagents: 'on request',
  },
  Write: {
    runsIn: 'host-core',
    does: 'changes files',
    risk: 'medium',
    whilePlanning: 'WRITE_DISABLED_IN_PLAN',
    row: 'write',
    opensFile: true,
    subagents: 'on request',
  },
  Skill: {
    runsIn: 'desktop',
    does: 'reads',
    risk: 'low',
    whilePlanning: 'TOOL_DISABLED_IN_PLAN',
    row: 'use',
  },
  GenerateImages: {
    runsIn: 'desktop',
    does: 'spends',
    risk: 'medium',
    whilePlanning: 'TOOL_DISABLED_IN_PLAN',
    row: 'use',
    asks: 'permission.why.images',
    timeoutMs: IMAGE_BATCH_TIMEOUT_MS,
  },
  PlatformMedia: {
    runsIn: 'desktop',
    does: 'spends',
    risk: 'medium',
    whilePlanning: 'TOOL_DISABLED_IN_PLAN',
    row: 'use',
    asks: 'permission.why.media',
    timeoutMs: PLATFORM_MEDIA_TIMEOUT_MS,
    marginMs: 160_000,
  },
  PluginScaffold: {
    runsIn: 'desktop',
    does: 'changes files',
    risk: 'medium',
    whilePlanning: 'TOOL_DISABLED_IN_PLAN',
    row: 'use',
    asks: 'permission.why.pluginScaffold',
  },
  PluginCheck: {
    runsIn: 'desktop',
    does: 'reads',
    risk: 'low',
    whilePlanning: 'TOOL_DISABLED_IN_PLAN',
    row: 'use',
  },
  PluginPack: {
    runsIn: 'desktop',
    does: 'changes files',
    risk: 'medium',
    whilePlanning: 'TOOL_DISABLED_IN_PLAN',
    row: 'use',
    asks: 'permission.why.pluginPack',
  },
  Ask: {
    runsIn: 'sidecar',
    does: 'talks to the user',
    risk: 'medium',
    whilePlanning: 'works',
    row: 'use',
  },
  EnterPlan: {
    runsIn: 'sidecar',
    does: 'talks to the user',
    risk: 'medium',
    whilePlanning: 'works',
    row: 'use',
  },
  SubmitPlan: {
    runsIn: 'sidecar',
    does: 'talks to the user',
    risk: 'medium',
    whilePlanning: 'works',
    row: 'use',
    submits: 'plan',
  },
  SubmitGoal: {
    runsIn: 'sidecar',
    does: 'talks to the user',
    risk: 'medium',
    whilePlanning: 'works',
    row: 'use',
    submits: 'goal',
  },
  Task: {
    runsIn: 'sidecar',
    does: 'delegates',
    risk: 'low',
    whilePlanning: 'works',
    row: 'delegate',
  },
  TaskWait: {
    runsIn: 'sidecar',
    does: 'delegates',
    risk: 'low',
    whilePlanning: 'works',
    row: 'delegate',
  },
  TaskList: {
    runsIn: 'sidecar',
    does: 'delegates',
    risk: 'low',
    whilePlanning: 'works',
    row: 'delegate',
  },
  TaskStop: {
    runsIn: 'sidecar',
    does: 'delegates',
    risk: 'medium',
    whilePlanning: 'works',
    row: 'delegate',
  },
} as const satisfies Record<string, OwnTool>;

export type ToolName = keyof typeof TOOLS;

/** The names of the tools whose entries have these facts. */
export type ToolWith<Facts extends Partial<ToolFacts>> = {
  [Name in ToolName]: (typeof TOOLS)[Name] extends Facts ? Name : never;
}[ToolName];

export type HostCoreTool = ToolWith<{ runsIn: 'host-core' }>;
export type DesktopTool = ToolWith<{ runsIn: 'desktop' }>;
export type SidecarTool = ToolWith<{ runsIn: 'sidecar' }>;

/**
 * Tools that come at run time, by how their names begin. Those of the desktop are handed back to it;
 * those of agent extensions go by such a name only where the user is asked.
 */
export const CONTRIBUTED = {
  plugin_: {
    runsIn: 'desktop',
    does: 'runs programs',
    risk: 'medium',
    whilePlanning: 'PLUGIN_DISABLED_IN_PLAN',
    asks: 'permission.why.plugin',
    timeoutMs: DESKTOP_TOOL_DISPATCH_TIMEOUT_MS,
    takesTimeout: true,
    planSafeActions: [],
  },
  mcp_: {
    runsIn: 'desktop',
    does: 'runs programs',
    risk: 'medium',
    // Planning needs what servers know. They ask like everywhere.
    whilePlanning: 'works',
    asks: 'permission.why.mcp',
    timeoutMs: DESKTOP_TOOL_DISPATCH_TIMEOUT_MS,
    takesTimeout: true,
  },
  extension_: {
    runsIn: 'sidecar',
    does: 'runs programs',
    risk: 'medium',
    whilePlanning: 'TOOL_DISABLED_IN_PLAN',
    asks: 'permission.why.extension',
    // The question alone takes none.
    timeoutMs: 1000,
  },
} satisfies Record<string, ToolFacts>;

/** A tool that no entry tells of. */
export const OTHER_TOOL: ToolFacts = {
  runsIn: 'sidecar',
  does: 'runs programs',
  risk: 'medium',
  whilePlanning: 'works',
};
