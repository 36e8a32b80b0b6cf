/*
 * Equips sidecars with the desktop's side of their conversation. The outer function takes the
 * services once and returns a function to be run on each new sidecar. That one sets the resolvers
 * for instructions, vendor sign-in and subagent models, then the bridge for extensions, and last
 * the local tools. The resolvers and tools are built anew each time, while the services behind
 * them are shared by all sidecars.
 */
import {
  type AgentHostBridge,
  createFolderInstructions,
  createSubagentModelResolver,
  type UserExtensions,
} from '#main/agent';
import { type BrowserHost, createBrowserPreviewTool } from '#main/browser';
import type { HostProxy, LocalToolHandler } from '#main/children';
import type { Contributions } from '#main/contributions';
import type { Backends, MainEvents, SendToRenderer, SessionProjects } from '#main/core';
import type { Logger } from '#main/log';
import { createImageGenerationTool, createPlatformMediaTool } from '#main/media';
import type { Network } from '#main/network';
import {
  type AgentExtensionBridge,
  type PluginDevServices,
  type PluginDevTool,
  registerPluginDevTools,
} from '#main/plugins';
import type { Instructions } from '#main/prompts';
import type { ProviderCatalogRuntime, VendorOAuth } from '#main/providers';
import { type BuiltinSkills, createSkillTool } from '#main/skills';
import { type DesktopTool, factsOf, toolNames } from '#shared/tools';
import { createExtensionBridge } from './extension-bridge.ts';

/** The desktop's own tools. */
export const DESKTOP_TOOLS = toolNames.filter((name) => factsOf(name).runsIn === 'desktop');

export interface SidecarEquipmentOptions {
  backends: Backends;
  /**
   * Asked for at each use of the queue and not when a sidecar is equipped, so the bridge may come
   * into being later than this function.
   */
  getAgentHostBridge(): Pick<AgentHostBridge, 'queue'>;
  logger: Pick<Logger, 'app'>;
  dataDir: string;
  network: Pick<Network, 'withHttpProxy'>;
  /** The program that orders films. */
  mediaScript: string;
  events: Pick<MainEvents, 'models'>;
  sendToRenderer: SendToRenderer;
  instructions: Pick<Instructions, 'loadInstructionChain'>;
  providers: Pick<ProviderCatalogRuntime, 'listRuntimeProviders' | 'effectiveModel'>;
  vendorOAuth: Pick<VendorOAuth, 'resolveAuth'>;
  extensions: Pick<UserExtensions, 'loadUserSkillBody' | 'activeUserSkills'>;
  builtinSkills: BuiltinSkills;
  agentExtensions: AgentExtensionBridge;
  /** Runs a plugin that the agent has written. */
  loadNewPlugin(path: string): Promise<void>;
  contributions: Pick<Contributions, 'find' | 'list'>;
  sessionProjects: Pick<SessionProjects, 'of'>;
  pluginActiveInProject(pluginId: string, projectPath?: string): boolean;
  browserHost: Pick<BrowserHost, 'previewWorkspaceFile'>;
}

/**
 * Answers what a new sidecar will ask of the desktop, and gives it the tools that the areas bring for
 * the agent.
 */
export function createSidecarEquipment(options: SidecarEquipmentOptions) {
  const { backends, logger, dataDir } = options;

  const pluginDevelopment: PluginDevServices = {
    // A session without a project gives null here, since plugin development expects that and not
    // undefined.
    resolveWorkspace: async (sessionId) => (await options.sessionProjects.of(sessionId)) ?? null,
    loadPlugin: options.loadNewPlugin,
  };

  return function equipSidecar(sidecar: HostProxy): void {
    sidecar.setProjectInstructionResolver(createFolderInstructions(options));
    sidecar.setTrustedExtensionBridge(createExtensionBridge(options));
    sidecar.setVendorAuthResolver(({ providerId }) => options.vendorOAuth.resolveAuth(providerId));
    sidecar.setSubagentModelResolver(createSubagentModelResolver(options));

    // The type demands a handler for each desktop tool other than those for plugin development. A
    // new name in the shared list therefore fails to compile until it is given one here.
    const tools: Record<Exclude<DesktopTool, PluginDevTool>, LocalToolHandler> = {
      PlatformMedia: createPlatformMediaTool({
        dataDir,
        backends,
        script: options.mediaScript,
        network: options.network,
      }),
      GenerateImages: createImageGenerationTool({
        dataDir,
        backends,
        // Takes the two ids out of the record, so they stand as fields of the log entry and the
        // rest goes under `data`. An outcome of "failed" is logged as an error, any other as info.
        onDiagnostic({ sessionId, requestId, ...data }) {
          const level = data.outcome === 'failed' ? 'error' : 'info';
          const fields = { sessionId, requestId, event: 'image.generation.diagnostic', data };
          logger.app('tool', level, 'image generation diagnostic', fields);
        },
      }),
      BrowserPreview: createBrowserPreviewTool(options),
      Skill: createSkillTool(options),
    };
    for (const [name, handler] of Object.entries(tools)) sidecar.setLocalTool(name, handler);
    // Brings the tools that the type of `tools` leaves out; they share one set of services, made
    // once for all sidecars.
    registerPluginDevTools(sidecar, pluginDevelopment);
  };
}
