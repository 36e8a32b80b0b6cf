import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, sep } from 'node:path';
import { APP_NAME } from '#shared/app';
import type { PermissionMode, SessionMode } from '#shared/chat';
import type { ErrorCode } from '#shared/errors';
import type { ToolDefinition } from '#shared/host';
import { legibleName } from '#shared/legible';
import { isWithin, type Place } from '../files/places.ts';
import type { Access } from '../tool.ts';

/** What the user has to decide before a call may run. */
export interface Question {
  risk: ToolDefinition['risk'];
  reason: string;
  /** What "allow for this chat" covers, and how the user is told of it. */
  grant: Grant;
  scope: string;
  /** Whether a program gets the arguments, which may read them otherwise than they look. */
  isForProgram?: boolean;
}

/**
 * Leave for all calls of a tool, or only for those about one thing: a command, or a file. Or for
 * one kind of access to a file or to a folder and all below it.
 */
export type Grant = { tool: string; about?: string } | { kind: 'read' | 'write'; path: string };

export const covers = (grant: Grant, wanted: Grant) =>
  'tool' in grant
    ? 'tool' in wanted && grant.tool === wanted.tool && grant.about === wanted.about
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

const ALLOWS = 'Allowing it for this chat covers';

/** Folders whose files do more than be read, wherever they lie. */
const STEERING: Record<string, string> = {
  '.git': 'by which Git can be made to run commands',
  '.wexa': 'which tells the agent how to work',
};

const steeringIn = ({ path }: Place) =>
  path.split(sep).flatMap((name) => STEERING[name.toLowerCase()] ?? [])[0];

/** Leave for this one or a folder around it would open up everything. */
function homeFolder(): string {
  try {
    return realpathSync(homedir());
  } catch {
    return homedir();
  }
}

/** A name within a sentence: letters written from right to left can't turn the words around it. */
function named(name: string): string {
  const shown = legibleName(name);
  return /^\p{ASCII}*$/u.test(shown) ? shown : `\u2068${shown}\u2069`;
}

/**
 * What a call must ask for.
 *
 * | | ask | accept-edits | auto |
 * |---|---|---|---|
 * | read in the project | – | – | – |
 * | change in the project | asks | – | – |
 * | run a command or a tool elsewhere | asks | asks | – |
 * | change what steers Git or the agent | asks | asks | asks |
 * | read or change outside | asks | asks | asks |
 *
 * The session's own folder is free in every mode. The application's own data is outside.
 */
export function questionFor(
  toolName: string,
  access: Access,
  mode: PermissionMode,
): Question | undefined {
  const tool = { tool: toolName };
  if (access.kind === 'run') {
    if (mode === 'auto') return undefined;
    const { risk, reason, command } = access;
    const asks = { risk, reason, isForProgram: true };
    if (command === undefined) {
      return { ...asks, grant: tool, scope: `${ALLOWS} every call of ${named(toolName)}.` };
    }
    const scope = `${ALLOWS} this command as it stands, and no other.`;
    return { ...asks, grant: { ...tool, about: command }, scope };
  }

  const { kind, place } = access;
  const name = named(place.label);
  const does = `${kind === 'read' ? 'Reads' : 'Changes'} ${name}`;
  /** For what nobody would want to allow along with something else. */
  const alone = (why: string, risk: Question['risk'] = 'high'): Question => ({
    risk,
    reason: `${does}, ${why}.`,
    grant: { ...tool, about: place.path },
    scope: `${ALLOWS} ${named(toolName)} for ${name} alone.`,
  });

  if (kind === 'read' && place.freeToRead) return undefined;
  if (place.root === 'scratch') return undefined;
  if (place.isPrivate) return alone(`where ${APP_NAME} keeps its own data`);
  const steering = kind === 'write' && steeringIn(place);
  if (steering) return alone(steering);
  if (place.root === 'outside') {
    const why = 'which is outside the project';
    const risk = kind === 'read' ? 'medium' : 'high';
    const folder = place.isFolder ? place.path : dirname(place.path);
    if (isWithin(folder, homeFolder())) return alone(why, risk);
    return {
      risk,
      reason: `${does}, ${why}.`,
      grant: { kind, path: folder },
      scope: `${ALLOWS} ${kind === 'read' ? 'reading' : 'changing'} everything in ${named(folder)}.`,
    };
  }
  if (mode !== 'ask') return undefined;
  return {
    risk: 'medium',
    reason: `${does}.`,
    grant: tool,
    scope: `${ALLOWS} ${named(toolName)} for every file of the project, except in .git and .wexa.`,
  };
}
