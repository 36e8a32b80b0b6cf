import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, sep } from 'node:path';
import { pathIsWithin } from '#node/files';
import type { PermissionMode, PermissionSentence } from '#shared/chat';
import { FOLDER_INSTRUCTIONS } from '#shared/documents';
import type { ToolDefinition } from '#shared/host';
import { legibleName } from '#shared/legible';
import { factsOf } from '#shared/tools';
import type { Place } from '../files/places.ts';
import type { Access } from '../tool.ts';

/** The question that the user has to answer before a call may run. */
export interface PermissionQuestion {
  risk: ToolDefinition['risk'];
  reason: PermissionSentence;
  /** The calls that "allow for this chat" covers, and the words for them. */
  grant: Grant;
  scope: PermissionSentence;
  /** Whether a program gets the arguments, which may read them otherwise than they look. */
  isForProgram?: boolean;
}

/**
 * Leave for all calls of a tool, or only for those about one thing: a command, or a file. Or for
 * one kind of access to a file or to a folder and all below it. Leave for a tool of a plugin or a
 * server is for its "runner" alone, not for another one that comes to have the same name.
 */
export type Grant =
  { tool: string; about?: string; runner?: string } | { kind: 'read' | 'write'; path: string };

export const grantCovers = (grant: Grant, wanted: Grant) =>
  'tool' in grant
    ? 'tool' in wanted &&
      grant.tool === wanted.tool &&
      grant.about === wanted.about &&
      grant.runner === wanted.runner
    : 'path' in wanted && grant.kind === wanted.kind && pathIsWithin(grant.path, wanted.path);

/** Files and folders that do more than be read, wherever they lie, and what they do. */
const STEERING = new Map<string, PermissionSentence['key']>([
  ['.git', 'permission.why.changeGit'],
  ...['.wexa', '.agents', ...FOLDER_INSTRUCTIONS.flatMap((file) => file.split('/'))].map(
    (name) => [name.toLowerCase(), 'permission.why.changeInstructions'] as const,
  ),
]);

/** How the sentences about a file begin. */
const DOES = { read: 'permission.why.read', write: 'permission.why.change' } as const;

/** The sentences about a file that is written as a whole. */
const WHOLE = { makes: 'permission.why.make', replaces: 'permission.why.replace' } as const;

const steeringIn = ({ path, otherNames }: Place) =>
  [path, ...otherNames]
    .flatMap((one) => one.split(sep))
    .flatMap((name) => STEERING.get(name.toLowerCase()) ?? [])[0];

/** Leave for this one or a folder around it would open up everything. */
function homeFolder(): string {
  try {
    return realpathSync.native(homedir());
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
 * The question that a call must ask; nothing when it is free to run.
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
): PermissionQuestion | undefined {
  const ofTool = { tool: toolName };
  const tool = named(toolName);
  if (access.kind === 'run') {
    if (mode === 'auto') return undefined;
    const { risk, asks: key = 'permission.why.command' } = factsOf(toolName);
    const { command } = access;
    const asks = { risk, reason: { key }, isForProgram: true };
    return command === undefined
      ? { ...asks, grant: ofTool, scope: { key: 'permission.covers.tool', values: { tool } } }
      : {
          ...asks,
          grant: { ...ofTool, about: command },
          scope: { key: 'permission.covers.command' },
        };
  }

  const { kind, place } = access;
  const file = named(place.label);
  /** For what nobody would want to allow along with something else. */
  const alone = (
    why: PermissionSentence['key'],
    risk: PermissionQuestion['risk'] = 'high',
  ): PermissionQuestion => ({
    risk,
    reason: { key: why, values: { file } },
    grant: { ...ofTool, about: place.path },
    scope: { key: 'permission.covers.file', values: { tool, file } },
  });

  if (kind === 'read' && place.freeToRead) return undefined;
  if (place.root === 'scratch') return undefined;
  if (place.isPrivate) return alone(`${DOES[kind]}Private`);
  const steering = kind === 'write' && steeringIn(place);
  if (steering) return alone(steering);
  if (place.root === 'outside') {
    const why = `${DOES[kind]}Outside` as const;
    const risk = kind === 'read' ? 'medium' : 'high';
    const folder = place.isFolder ? place.path : dirname(place.path);
    if (pathIsWithin(folder, homeFolder())) return alone(why, risk);
    return {
      risk,
      reason: { key: why, values: { file } },
      grant: { kind, path: folder },
      scope: {
        key: kind === 'read' ? 'permission.covers.readFolder' : 'permission.covers.changeFolder',
        values: { folder: named(folder) },
      },
    };
  }
  if (mode !== 'ask') return undefined;
  const why =
    access.kind === 'write' && access.effect ? WHOLE[access.effect] : 'permission.why.change';
  return {
    risk: 'medium',
    reason: { key: why, values: { file } },
    grant: ofTool,
    scope: { key: 'permission.covers.project', values: { tool } },
  };
}
