import { join } from 'node:path';
import {
  createSessionLaunchRuntime,
  createSidecarEquipment,
  previewWithoutBrowser,
} from '#main/agent';
import type { ChildrenState } from '#main/children';
import {
  createMainEvents,
  createMainProcessState,
  createRegistrar,
  createSendToRenderer,
  tellPage,
} from '#main/core';
import { createUserMcpRuntime } from '#main/mcp';
import { createNetwork } from '#main/network';
import { createAgentExtensions, createPluginServices } from '#main/plugins';
import { createInstructions } from '#main/prompts';
import { createProviderCatalogRuntime, createVendorOAuth, ModelsDevCatalog } from '#main/providers';
import { createRemoteHosts } from '#main/remote';
import { createScheduledRunner } from '#main/scheduled';
import { listReadyPluginModels } from '#main/sessions';
import { createApplicationLifecycle, createSafeOpenExternal } from '#main/shell';
import { createBuiltinSkills } from '#main/skills';
import { AppUpdaterController } from '#main/updates';
import { createVoiceService } from '#main/voice';
import { captureOf } from './automation.ts';
import { createCurrentWorkspace } from './current-workspace.ts';
import type { Foundation } from './foundation.ts';
import { composeTurns } from './turns.ts';

/**
 * Builds everything that lives as long as the process, once, in the order in which one thing needs
 * another. Each gets what it uses and no more. Children and windows come and go later, so they are
 * asked for at the moment of use.
 */
export function buildParts(foundation: Foundation) {
  const { shell, env, dataDir, logger, files, isDevelopmentBuild } = foundation;

  // What changes while the application runs, and how the rest hears of it.
  const state = createMainProcessState(shell.theme.isDark);
  const children: ChildrenState = { host: null, sidecar: null };
  const getHost = () => children.host;
  const events = createMainEvents();
  const sendToRenderer = createSendToRenderer(state);
  tellPage(events, sendToRenderer);
  const safeOpenExternal = createSafeOpenExternal(shell.system, logger);
  const updater = new AppUpdaterController({
    logger,
    sendToRenderer,
    getHost,
    isPackaged: !isDevelopmentBuild,
    getLocale: () => state.updaterLocale,
    safeOpenExternal,
    env,
  });
  const network = createNetwork({ sendToRenderer, env, sessions: shell.sessions });

  // Areas that bring their own tools and pages.
  const { plugins, surfaces } = createPluginServices();
  const agentExtensions = createAgentExtensions();
  const userMcp = createUserMcpRuntime();
  const remoteHosts = createRemoteHosts();
  const voice = createVoiceService();
  const workspace = createCurrentWorkspace({ getHost, plugins, surfaces });
  const builtinSkills = createBuiltinSkills();
  /** Session to the project that its turns work in. */
  const sessionProjects = new Map<string, string>();

  const lifecycle = createApplicationLifecycle({
    shell,
    state,
    dataDir,
    isDevelopmentBuild,
    renderer: files.renderer,
    logger,
    getHost,
    getRunningSessionIds: () => turns.coordination.activeTurns.keys(),
    onPageReady: () => void turns.tellNewPage(),
    events,
    sendToRenderer,
    safeOpenExternal,
    refreshReleaseNotes: () => updater.refreshReleaseNotes(),
    plugins,
    broadcastPluginPanelEvent: surfaces.broadcast,
    browserHost: { setWindow() {}, disposeGuest() {} },
    pluginViews: { setWindow() {} },
    capture: captureOf(env, { dataDir, state, quit: () => shell.application.quit() }),
    env,
  });

  // What a turn needs: a model, a key, instructions, tools.
  const modelsDevCatalog = new ModelsDevCatalog({
    catalogPath: join(files.resourcesPath, 'models', 'catalog.json'),
    fetchPublic: network.fetchPublic,
  });
  const vendorOAuth = createVendorOAuth();
  const providers = createProviderCatalogRuntime(getHost, modelsDevCatalog);
  const instructions = createInstructions();
  const launch = createSessionLaunchRuntime({
    ...workspace,
    getHost,
    logger,
    dataDir,
    modelsDevCatalog,
    providers,
    instructions,
    userMcp,
    plugins,
    builtinSkills,
    sessionProjects,
  });

  const { registrar, invokeInternal, missing } = createRegistrar({
    requests: shell.requests,
    getMainWindow: () => state.mainWindow,
    getLauncherWindow: () => state.pluginLauncherWindow,
    getRouter: () => remoteHosts.router,
  });

  const turns = composeTurns({
    ...workspace,
    ...launch,
    ...network,
    state,
    children,
    dataDir,
    folders: files,
    logger,
    events,
    sendToRenderer,
    invokeInternal,
    sessionProjects,
    plugins,
    surfaces,
    userMcp,
    togglePluginLauncher: lifecycle.togglePluginLauncher,
    onHandshake: lifecycle.tellHostLauncherBinding,
    listReadyPluginModels,
    equipSidecar: createSidecarEquipment({
      ...workspace,
      ...network,
      getHost,
      getAgentHostBridge: () => turns.backends.getAgentHostBridge(),
      logger,
      dataDir,
      events,
      sendToRenderer,
      instructions,
      providers,
      vendorOAuth,
      extensions: launch,
      builtinSkills,
      agentExtensions,
      plugins,
      sessionProjects,
      previewWorkspaceFile: previewWithoutBrowser,
    }),
  });
  const scheduledRunner = createScheduledRunner({ getHost, invokeInternal, logger });

  return {
    state,
    children,
    getHost,
    events,
    sendToRenderer,
    safeOpenExternal,
    updater,
    network,
    plugins,
    surfaces,
    agentExtensions,
    userMcp,
    remoteHosts,
    voice,
    workspace,
    sessionProjects,
    lifecycle,
    modelsDevCatalog,
    vendorOAuth,
    providers,
    instructions,
    launch,
    registrar,
    invokeInternal,
    missing,
    turns,
    scheduledRunner,
  };
}

export type Parts = ReturnType<typeof buildParts>;
