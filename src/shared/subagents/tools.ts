/** The tools that a subagent can be given, in the order in which they are offered. */
export const SUBAGENT_TOOL_NAMES = [
  'Read',
  'Glob',
  'Grep',
  'BrowserPreview',
  'Bash',
  'Edit',
  'Write',
] as const;
export type SubagentToolName = (typeof SUBAGENT_TOOL_NAMES)[number];

/** These can change the project. */
export const SUBAGENT_WRITE_TOOLS: readonly SubagentToolName[] = ['Bash', 'Edit', 'Write'];
export const SUBAGENT_DEFAULT_TOOLS: readonly SubagentToolName[] = ['Read', 'Glob', 'Grep'];

/** In a list of tools: also whatever the parent may use. */
export const INHERIT_TOOLS = 'inherit';

/** The longest reply that can be asked for; 0 leaves it to the model. */
export const MAX_SUBAGENT_MAX_TOKENS = 200_000;

/** A stored list of tools. Unknown names drop out; an empty list means the usual tools. */
export function splitInheritTools(names: readonly string[]): {
  inheritTools: boolean;
  tools: SubagentToolName[];
} {
  const inheritTools = names.includes(INHERIT_TOOLS);
  const tools = names.flatMap((name) => SUBAGENT_TOOL_NAMES.find((known) => known === name) ?? []);
  const isEmpty = tools.length === 0 && !inheritTools;
  return { inheritTools, tools: isEmpty ? [...SUBAGENT_DEFAULT_TOOLS] : tools };
}
