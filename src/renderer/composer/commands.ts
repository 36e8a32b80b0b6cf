import { api, translator } from '#renderer/foundation';
import type { StoreAccess } from '#renderer/store';
import { type ComposerCommand, type Match, scorePathMatch, topMatches } from '#shared/composer';
import type { WorkspaceFileIndex } from '#shared/ipc';
import type { TextKey } from '#shared/texts';

/** A draft that begins with a slash: the word behind it, and what follows. */
export interface ParsedSlashCommand {
  name: string;
  body: string;
}

export function parseSlashCommand(text: string): ParsedSlashCommand | undefined {
  const [, name, body = ''] = /^\/(\S+)([\s\S]*)$/.exec(text) ?? [];
  return name ? { name, body: body.trim() } : undefined;
}

/** What the list of commands knows of a name. */
export type CommandResolution =
  | { status: 'resolved'; command: ComposerCommand }
  | { status: 'unknown' }
  | { status: 'unavailable'; error: unknown };

export type SlashAction =
  /** The text goes to the agent as it is. The main process fills templates in. */
  | { action: 'prompt' }
  | { action: 'blocked'; error: unknown }
  | { action: 'dispatch'; command: ComposerCommand & { id: string }; body: string };

export function slashCommandAction(
  parsed: ParsedSlashCommand | undefined,
  resolution: CommandResolution | undefined,
): SlashAction {
  if (!parsed || !resolution || resolution.status === 'unknown') return { action: 'prompt' };
  if (resolution.status === 'unavailable') return { action: 'blocked', error: resolution.error };
  const { command } = resolution;
  const { id, kind } = command;
  return id && kind !== 'template'
    ? { action: 'dispatch', command: { ...command, id }, body: parsed.body }
    : { action: 'prompt' };
}

/** The groups of the menu of commands, in their order, with their headings. */
export const COMMAND_GROUP_LABELS: Record<ComposerCommand['kind'], TextKey> = {
  template: 'chat.slashGroupTemplates',
  builtin: 'chat.slashGroupApp',
  plugin: 'chat.slashGroupPlugins',
  extension: 'chat.slashGroupExtensions',
  skill: 'chat.slashGroupSkills',
};
export const COMMAND_KIND_ORDER = Object.keys(COMMAND_GROUP_LABELS) as ComposerCommand['kind'][];

export interface PathSuggestion {
  kind: 'path';
  entry: WorkspaceFileIndex['entries'][number];
  match: Match;
}

const MAX_PATH_SUGGESTIONS = 50;

/** The files and folders that answer best to what was typed behind an "@". */
export function pathSuggestions(
  entries: WorkspaceFileIndex['entries'],
  query: string,
): PathSuggestion[] {
  const matching = entries.flatMap((entry): PathSuggestion[] => {
    const match = scorePathMatch(query, entry.path, entry.kind);
    return match ? [{ kind: 'path', entry, match }] : [];
  });
  return topMatches(matching, MAX_PATH_SUGGESTIONS, ({ entry, match }) => ({
    score: match.score,
    text: entry.path,
  }));
}

const FRESH_MS = 10_000;

/** What suggestions are made of: read once for a project, and again after ten seconds. */
export function createSuggestionSource<Value>(read: () => Promise<Value>, now = Date.now) {
  let latest: { key: string; at: number; value: Value } | undefined;
  return async (workspacePath = ''): Promise<Value> => {
    if (latest?.key === workspacePath && now() - latest.at < FRESH_MS) return latest.value;
    const value = await read();
    latest = { key: workspacePath, at: now(), value };
    return value;
  };
}

export const composerCommands = createSuggestionSource(() => api.composerCommands());
export const workspaceFiles = createSuggestionSource(() => api.fsIndex());

/** Runs a command of an agent extension in the session that is on screen. */
export async function runActiveExtensionCommand(
  { get }: Pick<StoreAccess, 'get'>,
  name: string,
  args: string,
): Promise<void> {
  const { activeSessionId: sessionId } = get();
  if (!sessionId) throw new Error(translator.t('plugins.agentExtension.commandNeedsSession'));
  await api.runExtensionCommand({ sessionId, name, args });
}
