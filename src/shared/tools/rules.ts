import type { SessionMode } from '#shared/chat';
import type { ErrorCode } from '#shared/errors';
import type { ContributedFacts, ToolFacts } from './facts.ts';
import { CONTRIBUTED, OTHER_TOOL, TOOLS, type ToolName } from './table.ts';

const isToolName = (name: string): name is ToolName => Object.hasOwn(TOOLS, name);

/**
 * The facts that all tools of plugins, of MCP servers or of extensions share, if the name is that
 * of one.
 */
export const contributedKind = (name: string): (ToolFacts & { timeoutMs: number }) | undefined =>
  Object.entries(CONTRIBUTED).find(([start]) => name.startsWith(start))?.[1];

/** The facts of any tool. One that came at run time adds what it says of itself. */
export function factsOf(name: string, own: ContributedFacts = {}): ToolFacts {
  if (isToolName(name)) return TOOLS[name];
  return { ...(contributedKind(name) ?? OTHER_TOOL), ...own };
}

/** All that the table has, in its order. */
export const toolNames = Object.keys(TOOLS).filter(isToolName);

/** Services refuse a request with more tools. */
export const MAX_TOOLS = 128;

/** How many plugins and servers can bring. The model gets all of our own, and may search the web. */
export const MAX_CONTRIBUTED_TOOLS = MAX_TOOLS - toolNames.length - 1;

/**
 * The code by which a session that still plans refuses a tool. A plugin's actions that change
 * nothing come under the mode "goal", and the desktop holds them against the plugin's own list.
 */
export function disabledIn(mode: SessionMode, name: string): ErrorCode | undefined {
  const { whilePlanning, planSafeActions } = factsOf(name);
  if (mode === 'agent' || whilePlanning === 'works') return undefined;
  return mode === 'goal' && planSafeActions ? undefined : whilePlanning;
}

/** Whether a call that was cut off has left nothing that somebody would have to look for. */
export const leavesNothing = ({ risk, does, submits }: ToolFacts): boolean =>
  risk === 'low' || (does === 'talks to the user' && !submits);
