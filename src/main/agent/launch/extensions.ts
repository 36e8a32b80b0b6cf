import { readFile } from 'node:fs/promises';
import type { SkillDocument } from '#main/contributions';
import type { Backends } from '#main/core';
import type { Logger } from '#main/log';
import type { SubagentDocument } from '#main/prompts';
import { messageOf, stableCode } from '#shared/errors';
import type { HostClient, McpServerRecord, UserSkill } from '#shared/host';
import { isActiveInProject } from '#shared/projects';

export interface UserExtensionOptions {
  backends: Backends;
  logger: Pick<Logger, 'app'>;
  /** Connects the user's servers. */
  userMcp: { setRecords(servers: McpServerRecord[], projectPath: string | null): void };
  currentWorkspacePath(): string | null;
}

/**
 * The user's own skills, servers and subagents, as host-core keeps them. A list that cannot be read
 * is empty: the agent works without it.
 */
export interface UserExtensions {
  /** Hands the servers of a project to those who connect them; without one, of the window's. */
  refreshUserMcp(projectPath?: string | null): Promise<McpServerRecord[]>;
  /** The skills of the user that hold in a project; without one, those that hold everywhere. */
  activeUserSkills(projectPath?: string): Promise<UserSkill[]>;
  /** The same for the subagents that they have described. */
  activeUserSubagentDocuments(projectPath?: string): Promise<SubagentDocument[]>;
  /** The subagents of the application that the user does without. */
  disabledBuiltinSubagents(): Promise<string[]>;
  /** Nothing for a skill that is not the user's; fails for one that is not active here. */
  loadUserSkillBody(
    id: string,
    projectPath: string | undefined,
  ): Promise<SkillDocument | undefined>;
}

export function createUserExtensions(options: UserExtensionOptions): UserExtensions {
  const { backends, logger, userMcp, currentWorkspacePath } = options;

  const warn = (message: string, data: unknown) => logger.app('plugin', 'warn', message, { data });

  async function list<Item>(failure: string, read: (host: HostClient) => Promise<Item[]>) {
    const host = backends.getHost();
    if (!host?.isAvailable()) return [];
    try {
      return await read(host);
    } catch (error) {
      if (stableCode(error) !== 'HOST_UNAVAILABLE') warn(failure, messageOf(error));
      return [];
    }
  }

  return {
    refreshUserMcp: (projectPath = currentWorkspacePath()) =>
      list('mcp active list failed', async (host) => {
        const { servers } = await host.call('mcp.active', { projectPath });
        userMcp.setRecords(servers, projectPath);
        return servers;
      }),

    activeUserSkills: (projectPath?: string): Promise<UserSkill[]> =>
      list('skills list failed', async (host) => {
        const params = { projectPath: projectPath ?? null };
        return (await host.call('skills.active', params)).skills;
      }),

    async activeUserSubagentDocuments(projectPath?: string): Promise<SubagentDocument[]> {
      const subagents = await list('subagent list failed', async (host) => {
        const params = { projectPath: projectPath ?? null };
        return (await host.call('agents.active', params)).subagents;
      });
      const documents = subagents.map(async ({ id, path: filePath }) => {
        try {
          return { id, document: await readFile(filePath, 'utf8'), filePath };
        } catch (error) {
          warn('subagent document unreadable', { id, error: messageOf(error) });
          return [];
        }
      });
      return (await Promise.all(documents)).flat();
    },

    disabledBuiltinSubagents: (): Promise<string[]> =>
      list(
        'builtin subagent state failed',
        async (host) => (await host.call('agents.disabledBuiltins')).disabled,
      ),

    async loadUserSkillBody(
      id: string,
      projectPath: string | undefined,
    ): Promise<SkillDocument | undefined> {
      const host = backends.getHost();
      // Only plugins name their skills with a slash.
      if (!host || id.includes('/')) return undefined;
      const params = { id, projectPath: projectPath ?? null };
      const { skill, body } = await host.call('skills.read', params);
      if (!skill || typeof body !== 'string') return undefined;
      if (!isActiveInProject(skill, projectPath)) {
        throw new Error(`skill "${id}" is not enabled for this project`);
      }
      return { id, name: skill.name, body, location: skill.path };
    },
  };
}
