import { factsOf, type ToolWith, toolNames } from '#shared/tools';

export type SubagentToolName = ToolWith<{ subagents: 'usual' | 'on request' }>;

/** The tools that a subagent can be given, in the order in which they are offered. */
export const SUBAGENT_TOOL_NAMES: readonly SubagentToolName[] = toolNames.filter(
  (name): name is SubagentToolName => factsOf(name).subagents !== undefined,
);

/** The tools that can change the project. */
export const SUBAGENT_WRITE_TOOLS = SUBAGENT_TOOL_NAMES.filter((name) =>
  ['changes files', 'runs programs'].includes(factsOf(name).does),
);
export const SUBAGENT_DEFAULT_TOOLS = SUBAGENT_TOOL_NAMES.filter(
  (name) => factsOf(name).subagents === 'usual',
);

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
