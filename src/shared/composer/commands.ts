import type { SkillMention } from '#shared/chat';

/** Something that "/" and its name call up in the composer. */
export interface ComposerCommand {
  /** The word after the slash. The first command of a name wins. */
  name: string;
  kind: 'builtin' | 'template' | 'plugin' | 'extension' | 'skill';
  title: string;
  description?: string;
  /** Of templates: what to type behind the name, and where the template comes from. */
  argumentHint?: string;
  source?: 'project' | 'user';
  /** Of commands that the desktop carries out itself. */
  id?: string;
  /** Of skills. */
  skillId?: string;
}

/** The text that a chosen command puts into the draft. */
export function slashCommandText(name: string): string {
  return `/${name} `;
}

/** What Chinese input methods type for the key of "/". */
const IDEOGRAPHIC_COMMA = '、';

export function normalizeSlashPrefix(query: string): string {
  return query.startsWith(IDEOGRAPHIC_COMMA) ? `/${query.slice(1)}` : query;
}

const TRUSTED_EXTENSION_COMMAND_ID_PREFIX = 'extension:';

/** Commands of trusted agent extensions carry their name behind a prefix. */
export function trustedExtensionCommandId(name: string): string {
  return `${TRUSTED_EXTENSION_COMMAND_ID_PREFIX}${name}`;
}

export function trustedExtensionCommandName(commandId: string): string | undefined {
  return commandId.startsWith(TRUSTED_EXTENSION_COMMAND_ID_PREFIX)
    ? commandId.slice(TRUSTED_EXTENSION_COMMAND_ID_PREFIX.length)
    : undefined;
}

/**
 * The skills that a prompt names: each slash at the start of a word, when the whole word behind it
 * is the name of a skill's command. `skillIds` maps these names to the skills.
 */
export function findSkillMentions(
  content: string,
  skillIds: ReadonlyMap<string, string>,
): SkillMention[] {
  return [...content.matchAll(/(?<!\S)\/(\S+)/g)].flatMap(({ index, 0: word, 1: name = '' }) => {
    const id = skillIds.get(name);
    return id === undefined ? [] : { start: index, end: index + word.length, id };
  });
}
