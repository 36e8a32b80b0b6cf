/** Every tool of the agent by name, and what follows from its entry. */
export type { ContributedFacts, ToolFacts, ToolKind } from './facts.ts';
export {
  contributedKind,
  disabledIn,
  factsOf,
  leavesNothing,
  MAX_CONTRIBUTED_TOOLS,
  MAX_TOOLS,
  toolNames,
} from './rules.ts';
export {
  type DesktopTool,
  type HostCoreTool,
  type SidecarTool,
  TOOLS,
  type ToolName,
  type ToolWith,
} from './table.ts';
