import { join } from 'node:path';
import type { Contributions, PluginTool } from '#main/contributions';
import type { Backends, SessionProjects } from '#main/core';
import type { Logger } from '#main/log';
import { type Instructions, loadSubagentDefinitions } from '#main/prompts';
import type { ModelsDevCatalog, ProviderCatalogRuntime } from '#main/providers';
import { pathIsWithin, scratchFolder } from '#node/files';
import { normalizeMode } from '#shared/chat';
import type { UserSkill } from '#shared/host';
import type { LaunchSkill, LaunchTool } from '#shared/sidecar';
import { cutText, isShallow, trimmed } from '#shared/values';
import type { ResolveAgentRuntimeLaunch } from '../ports.ts';
import { createChatModelResolver, type ResolveChatModel } from './chat-model.ts';
import { resolveEffectiveCommandShell } from './command-shell.ts';
import {
  createUserExtensions,
  type UserExtensionOptions,
  type UserExtensions,
} from './extensions.ts';
import { readProjectTexts } from './project.ts';
import { resolveSubagentModels } from './subagent-models.ts';

/** Each request to the model brings all of them, also that of a skill which came with a project. */
const MAX_SKILL_DESCRIPTION = 1024;
/** Of many skills, each is described more briefly, down to this; then the last are left out. */
const MIN_SKILL_DESCRIPTION = 80;
const MAX_SKILLS_CHARS = 40_000;

function inShort(skills: readonly LaunchSkill[]): LaunchSkill[] {
  const sizeOf = ({ id, description }: LaunchSkill) => id.length + description.length;
  const sizes = skills.reduce((sum, skill) => sum + sizeOf(skill), 0);
  if (sizes <= MAX_SKILLS_CHARS) return [...skills];
  const length = Math.max(MIN_SKILL_DESCRIPTION, Math.floor(MAX_SKILLS_CHARS / skills.length));
  let left = MAX_SKILLS_CHARS;
  return skills.flatMap((skill) => {
    const short = { ...skill, description: cutText(skill.description, length) };
    left -= sizeOf(short);
    return left < 0 ? [] : short;
  });
}

/** The description of a plugin's tool that a turn gets. */
type OfferedTool = Omit<PluginTool, 'pluginId' | 'execute'>;

export interface SessionLaunchOptions {
  backends: Backends;
  logger: Pick<Logger, 'app'>;
  dataDir: string;
  modelsDevCatalog: Pick<ModelsDevCatalog, 'ensureLoaded'>;
  providers: Pick<ProviderCatalogRuntime, 'effectiveModel'>;
  instructions: Pick<Instructions, 'loadInstructionChain' | 'loadCustomSystemPrompt'>;
  userMcp: UserExtensionOptions['userMcp'] & {
    toolsForProject(projectPath: string | null): Promise<OfferedTool[]>;
  };
  contributions: Pick<Contributions, 'list'>;
  /** The skills that come with the application. */
  builtinSkills: {
    list(project: {
      workspacePath?: string;
      pluginPaths: string[];
    }): Promise<{ id: string; name: string; description?: string }[]>;
  };
  /** The desktop's own tools that the agent is told of. */
  desktopTools: readonly string[];
  sessionProjects: Pick<SessionProjects, 'note'>;
  pluginActiveInProject(pluginId: string, projectPath?: string): boolean;
  /**
   * Done when the plugins have brought their tools, or would keep the turn waiting for too long.
   */
  untilPluginsStarted(): Promise<void>;
  /** The folder that the window shows. */
  currentWorkspacePath(): string | null;
}

/** No model reads as deep, and programs fail that try. */
const MAX_SCHEMA_LEVELS = 100;

function launchTool(tool: OfferedTool): LaunchTool {
  const { fullName, description, schema, does, risk, opensFile, planSafeActions } = tool;
  const isRisk = risk === 'low' || risk === 'medium' || risk === 'high';
  return {
    name: fullName,
    description,
    parameters:
      schema && isShallow(schema, MAX_SCHEMA_LEVELS) ? schema : { type: 'object', properties: {} },
    ...(does && { does }),
    ...(isRisk && { risk }),
    ...(opensFile && { opensFile }),
    ...(planSafeActions?.length && { planSafeActions }),
  };
}

/** Puts together what a turn needs, anew for each: whatever the user has changed counts at once. */
export interface SessionLaunchRuntime extends UserExtensions {
  /** The shells that can run the agent's commands, and the one that does. */
  resolveEffectiveCommandShell(): ReturnType<typeof resolveEffectiveCommandShell>;
  /** The model that a session talks to now. */
  resolveChatModel: ResolveChatModel;
  /**
   * Lists the skills that hold in a project, or everywhere: the application's, those of plugins,
   * the user's.
   */
  listSkills(projectPath?: string): Promise<LaunchSkill[]>;
  /** All that a turn needs. Fails with a code when the session cannot run one as it is set up. */
  resolveAgentRuntimeLaunch: ResolveAgentRuntimeLaunch;
}

export function createSessionLaunchRuntime(options: SessionLaunchOptions): SessionLaunchRuntime {
  const { backends, logger, dataDir, instructions, userMcp, contributions, builtinSkills } =
    options;
  const { sessionProjects, pluginActiveInProject } = options;
  const { effectiveModel } = options.providers;
  const extensions = createUserExtensions(options);
  const resolveChatModel = createChatModelResolver({
    backends,
    catalog: options.modelsDevCatalog,
    effectiveModel,
  });

  async function listSkills(projectPath?: string): Promise<LaunchSkill[]> {
    const pluginPaths = contributions.list('plugins').map(({ path }) => path);
    const ofUser = await extensions.activeUserSkills(projectPath);
    const isOfProject = ({ path }: UserSkill) => !!projectPath && pathIsWithin(projectPath, path);
    const found = [
      ...(await builtinSkills.list({ workspacePath: projectPath, pluginPaths })),
      ...contributions
        .list('skills')
        .filter(({ pluginId }) => pluginActiveInProject(pluginId, projectPath)),
      ...ofUser.filter((skill) => !isOfProject(skill)),
      ...ofUser.filter(isOfProject),
    ];
    return found.map(({ id, name, description = '' }) => ({
      id,
      name,
      description: cutText(description, MAX_SKILL_DESCRIPTION),
    }));
  }

  async function toolsOf(projectPath: string | undefined): Promise<LaunchTool[]> {
    await extensions.refreshUserMcp(projectPath ?? null);
    return [
      ...contributions
        .list('tools')
        .filter(({ pluginId }) => pluginActiveInProject(pluginId, projectPath))
        .map(launchTool),
      ...(await userMcp.toolsForProject(projectPath ?? null)).map(launchTool),
    ];
  }

  async function subagentsOf(projectPath: string | undefined) {
    return loadSubagentDefinitions({
      userDocuments: await extensions.activeUserSubagentDocuments(projectPath),
      disabledBuiltins: await extensions.disabledBuiltinSubagents(),
    });
  }

  const resolveAgentRuntimeLaunch: ResolveAgentRuntimeLaunch = async (
    sessionId,
    session,
    settings,
    overrides = {},
  ) => {
    const host = backends.host();
    await options.untilPluginsStarted();
    const { effective: commandShell } = await resolveEffectiveCommandShell(host);
    const { provider, thinkingLevel, rows } = await resolveChatModel(session, settings, overrides);

    const projectPath = trimmed(session.projectPath);
    sessionProjects.note(sessionId, projectPath);
    // None of these fails; what cannot be read is left out.
    const [chain, customSystemPrompt, pluginSkills, pluginTools, catalog] = await Promise.all([
      instructions.loadInstructionChain(projectPath),
      instructions.loadCustomSystemPrompt(projectPath),
      listSkills(projectPath),
      toolsOf(projectPath),
      subagentsOf(projectPath),
    ]);
    const projectTexts = projectPath
      ? await readProjectTexts(host, projectPath, chain)
      : { projectInstructions: chain };
    const { diagnostics, ...subagentModels } = await resolveSubagentModels({
      host,
      rows,
      definitions: catalog.definitions,
      effectiveModel,
    });
    const problems = [...catalog.diagnostics, ...diagnostics];
    if (problems.length > 0) {
      const message = 'subagent definitions have problems';
      logger.app('session', 'warn', message, { sessionId, data: problems });
    }

    return {
      providerId: provider.id,
      modelId: provider.modelId,
      projectPath,
      sidecarParams: {
        sessionId,
        mode: normalizeMode(overrides.mode ?? session.mode ?? settings.defaultMode),
        ...(overrides.turnId && { turnId: overrides.turnId }),
        thinkingLevel,
        infiniteProviderRetry: settings.infiniteProviderRetry === true,
        commandShell,
        scratchDir: scratchFolder(dataDir, sessionId),
        attachmentsDir: join(dataDir, 'attachments'),
        projectPath,
        customSystemPrompt,
        ...projectTexts,
        provider,
        desktopTools: [...options.desktopTools],
        pluginTools,
        pluginSkills: inShort(pluginSkills),
        trustedExtensions: contributions
          .list('agentExtensions')
          .filter(({ pluginId }) => pluginActiveInProject(pluginId, projectPath))
          .map(({ id, pluginId, entry, pluginName: label, root }) => ({
            id,
            pluginId,
            entry,
            label,
            source: 'plugin',
            root,
          })),
        subagents: catalog.definitions,
        ...subagentModels,
      },
    };
  };

  return {
    ...extensions,
    resolveEffectiveCommandShell: async () => resolveEffectiveCommandShell(backends.host()),
    resolveChatModel,
    listSkills,
    resolveAgentRuntimeLaunch,
  };
}
