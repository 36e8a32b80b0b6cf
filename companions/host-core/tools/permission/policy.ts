import { homedir } from 'node:os';
import { dirname, sep } from 'node:path';
import type { PermissionMode, SessionMode } from '#shared/chat';
import type { ErrorCode } from '#shared/errors';
import type { ToolDefinition } from '#shared/host';
import { isWithin, type Place } from '../files/places.ts';
import type { Access } from '../tool.ts';

/** What the user has to decide before a call may run. */
export interface Question {
  risk: ToolDefinition['risk'];
  reason: string;
  /** What "allow for this chat" covers. */
  grant: Grant;
}

/** Leave for one tool, or for one kind of access to a file or to a folder and all below it. */
export type Grant = { tool: string } | { kind: 'read' | 'write'; path: string };

export const covers = (grant: Grant, wanted: Grant) =>
  'tool' in grant
    ? 'tool' in wanted && grant.tool === wanted.tool
    : 'path' in wanted && grant.kind === wanted.kind && isWithin(grant.path, wanted.path);

const DISABLED_WHILE_PLANNING: Record<string, ErrorCode> = {
  Write: 'WRITE_DISABLED_IN_PLAN',
  Edit: 'EDIT_DISABLED_IN_PLAN',
  GenerateImages: 'TOOL_DISABLED_IN_PLAN',
  PlatformMedia: 'TOOL_DISABLED_IN_PLAN',
  PluginScaffold: 'TOOL_DISABLED_IN_PLAN',
  PluginPack: 'TOOL_DISABLED_IN_PLAN',
};

/**
 * The code by which a session that still plans refuses a tool. Commands and the tools of MCP
 * servers stay: planning needs them to look around, and they ask like everywhere. So do those
 * actions of a plugin that it calls harmless: they come under another mode than "plan", and the
 * desktop holds them against the plugin's list.
 */
export function disabledIn(mode: SessionMode, toolName: string): ErrorCode | undefined {
  if (mode === 'agent') return undefined;
  if (toolName.startsWith('plugin_')) {
    return mode === 'plan' ? 'PLUGIN_DISABLED_IN_PLAN' : undefined;
  }
  return Object.hasOwn(DISABLED_WHILE_PLANNING, toolName)
    ? DISABLED_WHILE_PLANNING[toolName]
    : undefined;
}

/** Files that version control runs or obeys, so that changing one is more than an edit. */
const steersCommands = ({ path }: Place) => path.split(sep).includes('.git');

/**
 * What a call must ask for.
 *
 * | | ask | accept-edits | auto |
 * |---|---|---|---|
 * | read in the project | – | – | – |
 * | change in the project | asks | – | – |
 * | run a command or a tool elsewhere | asks | asks | – |
 * | read or change outside | asks | asks | asks |
 *
 * The session's own folder is free in every mode.
 */
export function questionFor(
  toolName: string,
  access: Access,
  mode: PermissionMode,
): Question | undefined {
  const tool = { tool: toolName };
  if (access.kind === 'run') {
    return mode === 'auto' ? undefined : { risk: access.risk, reason: access.reason, grant: tool };
  }
  const { kind, place } = access;
  if (place.root === 'outside') {
    if (kind === 'read' && place.freeToRead) return undefined;
    const path = grantedPath(place);
    const does = kind === 'read' ? 'Reads' : 'Changes';
    return {
      risk: kind === 'read' ? 'medium' : 'high',
      reason: `${does} ${place.path}, which is outside the project. Allowing it for this chat covers ${path}.`,
      grant: { kind, path },
    };
  }
  if (kind === 'read' || place.root === 'scratch' || mode === 'auto') return undefined;
  if (mode === 'accept-edits' && !steersCommands(place)) return undefined;
  return { risk: 'medium', reason: `Changes ${place.label}.`, grant: tool };
}

/** The folder that a call looks into, unless that would open up the home folder or everything. */
function grantedPath({ path, isFolder }: Place): string {
  const folder = isFolder ? path : dirname(path);
  return isWithin(folder, homedir()) ? path : folder;
}
