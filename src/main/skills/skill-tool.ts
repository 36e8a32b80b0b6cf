/*
 * Answers an agent's request for a skill by id with the text of that skill. The id is looked up
 * among the builtin skills, then the user's, then those of plugins, and the first document found
 * is rendered as text. A failure in these lookups becomes a refusal that names the ids on offer in
 * the session's project.
 */
import { dirname } from 'node:path';
import { type LocalToolHandler, toolRefusal } from '#main/children';
import type { Contributions, SkillDocument } from '#main/contributions';
import type { SessionProjects } from '#main/core';
import { CodedError, messageOf } from '#shared/errors';
import type { UserSkill } from '#shared/host';
import { record, trimmed } from '#shared/values';
import type { BuiltinSkills } from './builtin.ts';

export interface SkillToolOptions {
  sessionProjects: Pick<SessionProjects, 'of'>;
  builtinSkills: BuiltinSkills;
  /** The user's own. */
  extensions: {
    activeUserSkills(projectPath?: string): Promise<UserSkill[]>;
    loadUserSkillBody(id: string, projectPath?: string): Promise<SkillDocument | undefined>;
  };
  contributions: Pick<Contributions, 'find' | 'list'>;
  pluginActiveInProject(pluginId: string, projectPath?: string): boolean;
}

const skillText = ({ id, name, location, body }: SkillDocument) =>
  [
    `# Skill: ${name} (${id})`,
    `Location: ${location}`,
    `References are relative to ${dirname(location)}.`,
    '',
    body,
  ].join('\n');

/** Hands the agent the document of a skill. */
export function createSkillTool(options: SkillToolOptions): LocalToolHandler {
  const { sessionProjects, builtinSkills, extensions, contributions } = options;

  // Lists the sources in the order in which the lookup tries them. Ids are not made unique, so one
  // that two sources share appears twice.
  async function availableIds(projectPath: string | undefined): Promise<string[]> {
    const ofPlugins = contributions
      .list('skills')
      .filter(({ pluginId }) => options.pluginActiveInProject(pluginId, projectPath));
    const ofUser = await extensions.activeUserSkills(projectPath);
    const builtin = await builtinSkills.list({ workspacePath: projectPath, pluginPaths: [] });
    return [...builtin, ...ofUser, ...ofPlugins].map(({ id }) => id);
  }

  return async ({ sessionId, args }) => {
    const id = trimmed(record(args)?.id);
    if (!id) return toolRefusal('Skill: `id` is required. Use an id from the Skills section.');
    const projectPath = await sessionProjects.of(sessionId);
    try {
      // A later source is asked only when the earlier ones gave null or undefined, so a builtin
      // skill hides a user's skill of the same id. A load that throws ends the search instead of
      // moving on.
      const skill =
        (await builtinSkills.load(id)) ??
        (await extensions.loadUserSkillBody(id, projectPath)) ??
        (await contributions.find('skills', id)?.load());
      // Thrown rather than returned, so an unknown id ends in the same refusal, with the list of
      // ids, as a failed load.
      if (!skill) throw new CodedError('NOT_FOUND', `there is no skill "${id}"`);
      return { ok: true, content: skillText(skill) };
    } catch (error) {
      const ids = await availableIds(projectPath);
      const available = ids.length > 0 ? ` Available skills: ${ids.join(', ')}.` : '';
      return toolRefusal(`Skill: ${messageOf(error)}.${available}`);
    }
  };
}
