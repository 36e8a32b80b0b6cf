import { assertChatAccount } from '#main/account';
import { registerAgentIpc } from '#main/agent';
import { type IpcRegistrar, notAvailableYet } from '#main/core';
import { registerDiagnosticsIpc } from '#main/diagnostics';
import { registerNotificationIpc } from '#main/notifications';
import { createOneShot, createOneShotRequests, registerOneShotIpc } from '#main/prompts';
import { registerProviderIpc } from '#main/providers';
import { registerScheduledIpc } from '#main/scheduled';
import { registerSessionIpc } from '#main/sessions';
import { registerConfigSyncIpc, registerInstructionIpc, registerSettingsIpc } from '#main/settings';
import { registerAppIpc } from '#main/shell';
import { resolveSessionMessageInput } from '#main/turn-queue';
import { registerUpdateIpc } from '#main/updates';
import { createComposer, registerWorkspaceIpc } from '#main/workspace';
import type { RequestKey } from '#shared/ipc';
import type { Foundation } from './foundation.ts';
import type { Parts } from './parts.ts';

/** What to call the areas that are still to be built, by the beginning of their requests' names. */
const LATER: [RegExp, string][] = [
  [/^(?:phone)/, 'The phone link'],
  [/^(?:speech|voice)/, 'Voice'],
  [/^(?:account|platform|reporting)/, 'The account'],
  [/^(?:remoteHost)/, 'Working on remote hosts'],
  [/^(?:mcp)/, 'MCP servers'],
  [/^(?:skill|subagent)/, 'Managing skills and subagents'],
  [/^(?:plugin|market|extensions|commandPalette)/, 'Plugins'],
  [/^(?:browser|fs|composer|clipboard|pulls|workspace|stats|project)/, 'Files and projects'],
];

/** Answers, for the requests that no area took, that their area is still to come. */
function registerLaterRequests(registrar: IpcRegistrar, missing: RequestKey[]): void {
  for (const key of missing) {
    const area = LATER.find(([name]) => name.test(key))?.[1] ?? key;
    registrar.handle(key, () => {
      throw notAvailableYet(area);
    });
  }
}

/** Has every area register the requests that it answers. */
export function registerRequests({ shell, dataDir, logger }: Foundation, parts: Parts): void {
  const { registrar, getHost, state, events, sendToRenderer, invokeInternal } = parts;
  const { turns, launch, lifecycle, updater, network, plugins, userMcp, workspace } = parts;
  /** What nearly every area answers with. */
  const basics = { registrar, getHost, state, logger, events, sendToRenderer };

  lifecycle.registerIpc(registrar);
  registerAppIpc({
    ...basics,
    application: shell.application,
    togglePluginLauncher: lifecycle.togglePluginLauncher,
  });
  registerUpdateIpc({ registrar, updater });
  registerDiagnosticsIpc({
    ...basics,
    system: shell.system,
    dataDir,
    safeOpenExternal: parts.safeOpenExternal,
  });
  registerInstructionIpc({
    registrar,
    getHost,
    globalInstructionPath: parts.instructions.globalInstructionPath,
  });
  registerNotificationIpc({ ...basics, notifications: shell.notifications });
  registerSettingsIpc({
    ...network,
    registrar,
    getHost,
    lifecycle,
    setUpdatePreference: (preference) => updater.setPreference(preference),
    reconfigureSidecar: turns.reconfigureSidecar,
    resolveEffectiveCommandShell: launch.resolveEffectiveCommandShell,
  });
  registerConfigSyncIpc(basics);
  registerScheduledIpc({
    registrar,
    getHost,
    invokeInternal,
    scheduledRuns: turns.coordination.scheduledRuns,
    isQuitting: () => state.quitting,
  });

  const { providers, modelsDevCatalog, vendorOAuth, agentExtensions } = parts;
  registerSessionIpc({
    ...basics,
    ...turns,
    getSidecar: () => parts.children.sidecar,
    providers,
    plugins,
    sessionProjects: parts.sessionProjects,
    system: shell.system,
    dataDir,
  });
  const composer = createComposer({ logger });
  registerWorkspaceIpc({
    ...basics,
    ...workspace,
    dialogs: shell.dialogs,
    system: shell.system,
    composer,
  });
  registerProviderIpc({ ...basics, providers, modelsDevCatalog, vendorOAuth });
  registerOneShotIpc({
    ...basics,
    assertChatAccount,
    resolveChatModel: launch.resolveChatModel,
    oneShotRequests: createOneShotRequests(createOneShot()),
  });
  registerAgentIpc({
    ...basics,
    ...turns,
    ...turns.backends,
    dataDir,
    assertChatAccount,
    agentExtensions,
    resolveAgentRuntimeLaunch: launch.resolveAgentRuntimeLaunch,
    resolveSessionMessageInput,
    cancelSessionTools(sessionId, reason) {
      plugins.cancelSessionTools(sessionId, reason);
      userMcp.cancelSessionCalls(sessionId);
    },
    bindReportingTurn() {},
    optionalWorkspaceRoot: async () => workspace.getCurrentWorkspacePath(),
    ...composer,
  });

  registerLaterRequests(registrar, parts.missing());
}
