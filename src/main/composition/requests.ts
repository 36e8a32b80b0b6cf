/*
 * Hands the shared registrar to each area of the main process, along with the parts and platform
 * services that the area works with. The parts are built beforehand, and areas cooperate by
 * getting the same objects, such as the coordination of turns or the check of the account. The
 * remote host calls this before it starts its back ends, so registering can't count on a running
 * one. A closing check throws when a request is left without an answer, so every registration has
 * to come before it.
 */
import { dirname } from 'node:path';
import { registerAccountIpc, registerReportingIpc } from '#main/account';
import { registerAgentIpc } from '#main/agent';
import { registerBrowserIpc } from '#main/browser';
import { registerDiagnosticsIpc } from '#main/diagnostics';
import { registerAgentImportIpc } from '#main/imports';
import { registerMarketIpc } from '#main/markets';
import { registerMcpIpc } from '#main/mcp';
import { registerNotificationIpc } from '#main/notifications';
import { registerPhoneIpc } from '#main/phone';
import {
  registerAgentExtensionIpc,
  registerExtensionImportIpc,
  registerPluginIpc,
  registerPluginUiIpc,
} from '#main/plugins';
import { createOneShot, createOneShotRequests, registerOneShotIpc } from '#main/prompts';
import { registerProviderIpc } from '#main/providers';
import { registerRemoteHostIpc } from '#main/remote';
import { registerScheduledIpc } from '#main/scheduled';
import { registerSessionIpc } from '#main/sessions';
import {
  followArrivals,
  registerConfigSyncIpc,
  registerInstructionIpc,
  registerSettingsIpc,
} from '#main/settings';
import { registerAppIpc } from '#main/shell';
import { registerSkillsIpc } from '#main/skills';
import { createSpeechService, registerSpeechIpc } from '#main/speech';
import { registerUpdateIpc } from '#main/updates';
import { registerVoiceIpc } from '#main/voice';
import { registerWorkspaceIpc } from '#main/workspace';
import type { Foundation } from './foundation.ts';
import type { Parts } from './parts.ts';

/** The folder to work in from the start: in a development build, the application itself. */
function seedWorkspacePath({ env, isDevelopmentBuild, files }: Foundation): string | undefined {
  const { WEXA_DESKTOP_SEED_WORKSPACE, WEXA_DESKTOP_WORKSPACE } = env;
  // Stays undefined outside a development build, so without either variable there is no folder to
  // seed.
  const sources = isDevelopmentBuild ? dirname(files.resourcesPath) : undefined;
  // `??` passes over an unset variable, but not over one set to an empty text. With only
  // WEXA_DESKTOP_WORKSPACE set to /work, the result is /work, in a development build too.
  return WEXA_DESKTOP_SEED_WORKSPACE ?? WEXA_DESKTOP_WORKSPACE ?? sources;
}

/** Has every area register the requests that it answers. */
export function registerIpcHandlers(foundation: Foundation, parts: Parts): void {
  const { shell, dataDir, logger } = foundation;
  const { registrar, backends, state, events, sendToRenderer, safeOpenExternal } = parts;
  const { desktopShell, updater, network, workspace, composer, launch, turns } = parts;
  const { contributions, remoteHosts, agentExtensions, installed } = parts;
  const { currentWorkspacePath } = workspace;
  // One `coordination` serves sessions, agent requests and scheduled runs below, and the remote
  // host gives the same object to its server. A second one would split what they know of each
  // other's turns.
  const { coordination, persistenceOutbox, chat } = turns;
  // Taken off its object, so an implementation can't rely on `this`. One-shot requests, agent
  // requests and scheduled runs share this check; in the remote host it throws REMOTE_KEY_MISSING
  // until a key is found, and then remembers that.
  const { assertChatAccount } = parts.account;
  const { system } = shell;

  desktopShell.registerIpc(registrar);
  registerAppIpc({
    registrar,
    backends,
    application: shell.application,
    state,
    togglePluginLauncher: desktopShell.togglePluginLauncher,
    renewStore: turns.runtime.renewStore,
    retryStart: turns.runtime.retryStart,
  });
  registerUpdateIpc({ registrar, updater });
  registerDiagnosticsIpc({ registrar, backends, state, system, dataDir, safeOpenExternal });
  registerNotificationIpc({
    registrar,
    backends,
    state,
    notifications: shell.notifications,
    events,
    sendToRenderer,
    showPage: desktopShell.showPage,
  });
  registerSettingsIpc({
    registrar,
    backends,
    followSettings: parts.followSettings,
    testNetworkProxy: network.testNetworkProxy,
    proxyPassword: network.password,
    resolveEffectiveCommandShell: launch.resolveEffectiveCommandShell,
  });
  registerConfigSyncIpc({ registrar, backends, sendToRenderer });
  // Gets no registrar, unlike the other calls here. It shares `followSettings` with the settings
  // requests above, so both go through one function.
  followArrivals({
    backends,
    events,
    logger,
    sendToRenderer,
    followSettings: parts.followSettings,
    settlePlugin: installed.settle,
    // The arrow looks the method up at the time of the call and keeps `launch` as its `this`; it
    // also drops whatever arguments the caller passes.
    refreshUserMcp: () => launch.refreshUserMcp(),
  });
  registerInstructionIpc({
    registrar,
    backends,
    globalInstructionPath: parts.instructions.globalInstructionPath,
  });

  registerAccountIpc({ registrar, account: parts.account, logger });
  registerReportingIpc(registrar, parts.reporting);
  registerVoiceIpc({ registrar, voice: parts.voiceService });
  registerPhoneIpc({ registrar, phone: parts.phone });
  // The speech service is made here rather than among the parts, so nothing else in this function
  // can reach it.
  registerSpeechIpc(registrar, createSpeechService({ dataDir, backends, contributions, logger }));
  registerSessionIpc({
    registrar,
    backends,
    events,
    coordination,
    providers: parts.providers,
    sessionProjects: parts.sessionProjects,
    persistenceOutbox,
    system,
    dataDir,
    logger,
    tellRunningTurn: turns.pageCatchUp.tellRunningTurn,
  });
  // `ends` is the list that the shutdown handlers run, so an end added through it becomes part of
  // quitting. The seed folder is worked out once, now: a later change of the environment has no
  // effect on it.
  registerWorkspaceIpc({
    registrar,
    backends,
    logger,
    state,
    dialogs: shell.dialogs,
    schemes: shell.schemes,
    system,
    dataDir,
    composer,
    palette: parts.palette,
    network,
    sendToRenderer,
    ends: parts.ends,
    clipboardHistory: parts.pluginDesktop.clipboardHistory,
    seedWorkspacePath: seedWorkspacePath(foundation),
    groups: workspace.groups,
    currentWorkspacePath,
    setCurrentWorkspacePath: workspace.setCurrentWorkspacePath,
  });
  registerProviderIpc({
    registrar,
    backends,
    logger,
    providers: parts.providers,
    modelsDevCatalog: parts.modelsDevCatalog,
    vendorOAuth: parts.vendorOAuth,
  });
  // The one-shot requests are made once per registration, so all calls through this registrar
  // share them.
  registerOneShotIpc({
    registrar,
    backends,
    logger,
    assertChatAccount,
    resolveChatModel: launch.resolveChatModel,
    oneShotRequests: createOneShotRequests(createOneShot()),
  });
  // The remote host passes this same `agentHost` to its server, so paired desktops and the
  // requests registered here meet at one agent host.
  const { queue, agentHost } = turns.agentHostBridge;
  registerAgentIpc({
    registrar,
    backends,
    state,
    chat,
    queue,
    agentHost,
    assertChatAccount,
    arrivingPrompts: coordination.arrivingPrompts,
  });
  // Scheduled runs prompt through the same `chat` that the agent requests get. Its `prompt` is
  // passed without the object, so it has to work without `this`.
  registerScheduledIpc({
    registrar,
    backends,
    scheduledRunsBySession: coordination.scheduledRunsBySession,
    assertChatAccount,
    prompt: chat.prompt,
    // A function, because `state.quitting` turns true only when the shutdown begins; a plain value
    // would stay as it was at registration.
    isQuitting: () => state.quitting,
  });

  registerPluginIpc({
    registrar,
    backends,
    logger,
    events,
    state,
    dialogs: shell.dialogs,
    schemes: shell.schemes,
    plugins: parts.plugins,
    installed,
    agentExtensions,
    contributions,
    settings: parts.pluginDesktop.settings,
    themes: parts.pluginDesktop.themes,
    assets: parts.pluginDesktop.assets,
  });
  registerSkillsIpc({
    registrar,
    backends,
    events,
    state,
    dialogs: shell.dialogs,
    system,
    extensions: launch,
    currentWorkspacePath,
  });
  registerMcpIpc({
    registrar,
    backends,
    events,
    userMcp: parts.userMcp,
    mcpOAuth: parts.mcpOAuth,
    refreshUserMcp: () => launch.refreshUserMcp(),
    currentWorkspacePath,
  });
  registerAgentImportIpc({
    registrar,
    backends,
    events,
    logger,
    refreshUserMcp: () => launch.refreshUserMcp(),
  });
  registerBrowserIpc({
    registrar,
    contributions,
    browserHost: parts.browserHost,
    safeOpenExternal,
  });
  // The place of the spread matters: what follows it, from `browserTabs` on, wins over an entry of
  // the same name in `parts.surfaces`, while `registrar`, `windows` and `plugins` before it would
  // lose to one.
  registerPluginUiIpc({
    registrar,
    windows: shell.windows,
    plugins: parts.plugins,
    ...parts.surfaces,
    browserTabs: parts.browserHost,
    // Fixes the reason to 'restart', so the plugin's pages choose only which plugin is settled.
    startAgain: (pluginId) => parts.installed.settle('restart', pluginId),
    state,
    pluginActiveInProject: workspace.pluginActiveInProject,
    currentWorkspacePath,
  });
  registerAgentExtensionIpc({ registrar, backends, agentExtensions });
  registerExtensionImportIpc({
    registrar,
    backends,
    state,
    dialogs: shell.dialogs,
    installed,
    dataDir,
    network,
  });
  registerRemoteHostIpc({ registrar, remoteHosts });
  registerMarketIpc({ registrar, network, logger });

  // Has to stay last, since a request registered after it would be reported as forgotten. With `a`
  // and `b` left over, the message reads "nobody answers a, b". In the remote host this ends the
  // start with exit code 1.
  const forgotten = parts.missingRequests();
  if (forgotten.length > 0) throw new Error(`nobody answers ${forgotten.join(', ')}`);
}
