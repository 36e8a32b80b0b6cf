import { api, translator } from '#renderer/foundation';
import {
  type ComposerCommand,
  type ComposerToken,
  type Match,
  scorePathMatch,
  scoreTextMatch,
  topMatches,
} from '#shared/composer';
import type { WorkspaceFileIndex } from '#shared/ipc';
import { mentions, searchable } from '#shared/search';
import type { TextKey } from '#shared/texts';

/** The groups of the menu of commands, in their order, with their headings. */
export const COMMAND_GROUP_LABELS: Record<ComposerCommand['kind'], TextKey> = {
  template: 'chat.slashGroupTemplates',
  builtin: 'chat.slashGroupApp',
  plugin: 'chat.slashGroupPlugins',
  extension: 'chat.slashGroupExtensions',
  skill: 'chat.slashGroupSkills',
};
export const COMMAND_KIND_ORDER = Object.keys(COMMAND_GROUP_LABELS) as ComposerCommand['kind'][];

/**
 * Descriptions of the application's own skills. Their documents describe them to the agent, in
 * English.
 */
const SKILL_TEXTS: Record<string, TextKey> = {
  'wexa-desktop/tessary': 'chat.skillApplication',
  'wexa-desktop/imagegen': 'chat.skillPictures',
  'wexa-desktop/plugin-development': 'chat.skillPlugins',
};

/** A command as the menu describes it, in the user's language where there is a text for it. */
export function describedCommand(command: ComposerCommand): ComposerCommand {
  const text = SKILL_TEXTS[command.skillId ?? ''];
  return text ? { ...command, description: translator.t(text) } : command;
}

export interface CommandSuggestion {
  kind: 'command';
  command: ComposerCommand;
  match: Match;
}

export interface PathSuggestion {
  kind: 'path';
  entry: WorkspaceFileIndex['entries'][number];
  match: Match;
}

export type Suggestion = CommandSuggestion | PathSuggestion;

/** A match in title or description counts less than one in the name, and is not marked. */
const ASIDE = 20;

/** Among other words a slash may as well begin a path, so a skill must be called what was typed. */
function matchSkill(query: string, { name, title }: ComposerCommand): Match | undefined {
  return mentions([name, title], query)
    ? (scoreTextMatch(query, name) ?? { score: 0, ranges: [] })
    : undefined;
}

function matchCommand(query: string, command: ComposerCommand): Match | undefined {
  const { name, title, description = '' } = command;
  const byName = scoreTextMatch(query, name);
  if (byName) return byName;
  // Scattered letters are found in every longer text.
  const isDescribed = mentions([description], query);
  const aside = scoreTextMatch(query, title) ?? (isDescribed && scoreTextMatch(query, description));
  return aside ? { score: Math.max(0, aside.score - ASIDE), ranges: [] } : undefined;
}

/** The commands that answer to what was typed behind a slash, by group, the best of each first. */
export function matchComposerCommands(
  commands: readonly ComposerCommand[],
  query: string,
  { skillsOnly = false } = {},
): CommandSuggestion[] {
  const matching = commands.flatMap((command): CommandSuggestion[] => {
    if (skillsOnly && command.kind !== 'skill') return [];
    const match = (skillsOnly ? matchSkill : matchCommand)(query, command);
    return match ? [{ kind: 'command', command, match }] : [];
  });
  return COMMAND_KIND_ORDER.flatMap((kind) => {
    const group = matching.filter(({ command }) => command.kind === kind);
    return topMatches(group, group.length, ({ command, match }) => ({
      score: match.score,
      text: command.name,
    }));
  });
}

/** The place to begin at: whoever writes a whole name means that command, wherever it stands. */
export function firstChoice(items: readonly Suggestion[], query: string): number {
  const isCalled = (item: Suggestion) =>
    item.kind === 'command' && searchable(item.command.name) === searchable(query);
  return Math.max(0, items.findIndex(isCalled));
}

const MAX_PATH_SUGGESTIONS = 50;

function* matchingPaths(
  entries: WorkspaceFileIndex['entries'],
  query: string,
): Generator<PathSuggestion> {
  for (const entry of entries) {
    const match = scorePathMatch(query, entry.path, entry.kind);
    if (match) yield { kind: 'path', entry, match };
  }
}

/** The files and folders that answer best to what was typed behind an "@". */
export function pathSuggestions(
  entries: WorkspaceFileIndex['entries'],
  query: string,
): PathSuggestion[] {
  return topMatches(matchingPaths(entries, query), MAX_PATH_SUGGESTIONS, ({ entry, match }) => ({
    score: match.score,
    text: entry.path,
  }));
}

const FRESH_MS = 10_000;

/**
 * Keeps a list for suggestions by project, and reads it again after ten seconds, or once it was
 * forgotten. A failure is not kept.
 */
export function createSuggestionSource<Value>(read: () => Promise<Value>, now = Date.now) {
  let latest: { key: string; at: number; value: Value } | undefined;
  let age = 0;
  async function source(workspacePath = ''): Promise<Value> {
    if (latest?.key === workspacePath && now() - latest.at < FRESH_MS) return latest.value;
    const ageBefore = age;
    const value = await read();
    if (age === ageBefore) latest = { key: workspacePath, at: now(), value };
    return value;
  }
  source.forget = () => {
    age += 1;
    latest = undefined;
  };
  return source;
}

export const composerCommands = createSuggestionSource(() => api.composerCommands());

/** The skills, templates and extensions of this machine do nothing for a task on another one. */
export const isForAnyMachine = ({ kind }: ComposerCommand): boolean =>
  kind === 'builtin' || kind === 'plugin';

let lastFiles: { workspacePath: string; files: WorkspaceFileIndex } | undefined;

/** Shows the files of a project as they were last known, and then as they are. */
export async function showWorkspaceFiles(
  workspacePath: string,
  show: (files: WorkspaceFileIndex) => void,
): Promise<void> {
  if (lastFiles?.workspacePath === workspacePath) show(lastFiles.files);
  const files = await api.fsIndex();
  lastFiles = { workspacePath, files };
  show(files);
}

/** The lists that suggestions are taken from; each is there once it was needed. */
export interface SuggestionLists {
  commands?: readonly ComposerCommand[];
  files?: WorkspaceFileIndex;
}

/**
 * Suggestions that can replace the word at the caret; nothing before their list is known, or when
 * the word was not meant for one.
 */
export function suggestionsFor(
  token: ComposerToken,
  { commands, files }: SuggestionLists,
): Suggestion[] | undefined {
  const { mode, query, tokenStart } = token;
  if (mode === 'file') return files && pathSuggestions(files.entries, query);
  const skillsOnly = tokenStart > 0;
  const found = commands && matchComposerCommands(commands, query, { skillsOnly });
  return skillsOnly && found?.length === 0 ? undefined : found;
}
