import type { Logger } from '#main/log';
import type { SkillMention } from '#shared/chat';
import { type ComposerCommand, findSkillMentions } from '#shared/composer';
import { messageOf } from '#shared/errors';

export interface PromptExpansionOptions {
  /** The folder that the window works in, for a session without a project; nothing without one. */
  optionalWorkspaceRoot(): Promise<string | null>;
  /** All that can follow a slash there, the first of each name. */
  buildComposerCommands(root: string | null): Promise<ComposerCommand[]>;
  /** The text that a prompt template of that folder makes of "/name and more". */
  expandTemplate(
    root: string | null,
    content: string,
  ): Promise<{ expanded: string; command: string } | undefined>;
  logger: Pick<Logger, 'app'>;
}

export interface ExpandedPrompt {
  content: string;
  /** The typed text, when it is not the content. */
  command?: string;
  skillMentions?: SkillMention[];
}

/** Asks the agent to load the mentioned skills, and leaves the rest of the prompt as it is. */
function loadSkills(typed: string, skillMentions: SkillMention[]): ExpandedPrompt {
  const ids = [...new Set(skillMentions.map(({ id }) => JSON.stringify(id)))].join(', ');
  const rest = skillMentions
    .toReversed()
    .reduce((text, { start, end }) => text.slice(0, start) + text.slice(end), typed)
    .trim();
  const instruction =
    'Call the `Skill` tool with each of these ids before answering this request, in order: ' +
    `${ids}. Follow the loaded skill instructions.`;
  return {
    content: rest ? `${instruction}\n\n${rest}` : instruction,
    command: typed,
    skillMentions,
  };
}

/**
 * Puts prompt templates and skills in the place of their slash commands. Never fails: a prompt
 * that cannot be expanded is sent as it was typed, like the commands of everybody else.
 */
export function createPromptExpansion(options: PromptExpansionOptions) {
  const { optionalWorkspaceRoot, buildComposerCommands, expandTemplate, logger } = options;

  async function expand(typed: string, projectPath: string | undefined): Promise<ExpandedPrompt> {
    const root = projectPath ?? (await optionalWorkspaceRoot());
    const commands = await buildComposerCommands(root);
    const commandName = /^\/(\S+)/.exec(typed)?.[1];
    const command = commands.find(({ name }) => name === commandName);
    const skillIds = new Map(
      commands.flatMap(({ kind, name, skillId }) =>
        kind === 'skill' && skillId ? [[name, skillId]] : [],
      ),
    );
    const mentions = findSkillMentions(typed, skillIds);
    if (mentions.length > 0 && (!command || command.kind === 'skill')) {
      return loadSkills(typed, mentions);
    }
    const template = typed.startsWith('/') ? await expandTemplate(root, typed) : undefined;
    return template
      ? { content: template.expanded, command: template.command }
      : { content: typed };
  }

  return async (
    sessionId: string,
    typed: string,
    projectPath: string | undefined,
  ): Promise<ExpandedPrompt> => {
    if (!/(?<!\S)\/\S/.test(typed)) return { content: typed };
    try {
      return await expand(typed, projectPath);
    } catch (error) {
      const message = 'slash expansion failed; sending literal text';
      logger.app('session', 'warn', message, { sessionId, data: messageOf(error) });
      return { content: typed };
    }
  };
}
