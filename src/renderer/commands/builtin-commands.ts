import { api, translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import type { SessionMode } from '#shared/chat';
import {
  type BuiltinCommandId,
  isBuiltinCommandId,
  trustedExtensionCommandName,
} from '#shared/composer';

/** Changes the mode of the session on screen; without one, that of every task begun from now on. */
const changeMode = (mode: SessionMode) => async () => {
  const { sessions, activeSessionId, draftConfiguration, settings, ...actions } =
    useAppStore.getState();
  const session = sessions.find(({ id }) => id === activeSessionId);
  if (session) {
    const { providerId, modelId, thinkingLevel } = session;
    await actions.configureActiveSession({ mode, providerId, modelId, thinkingLevel });
    return;
  }
  // What was chosen for the next task alone counts before the settings.
  if (draftConfiguration) await actions.configureActiveSession({ ...draftConfiguration, mode });
  if (settings) await actions.saveSettings({ defaultMode: mode });
};

const ACTIONS: Record<BuiltinCommandId, () => Promise<unknown>> = {
  'builtin.session.new': () => useAppStore.getState().newSession(),
  'builtin.agent.compact': () => useAppStore.getState().compactContext(),
  'builtin.mode.agent': changeMode('agent'),
  'builtin.mode.plan': changeMode('plan'),
  'builtin.mode.goal': changeMode('goal'),
};

/** Runs a command of an agent extension in the session that is on screen. */
export async function runActiveExtensionCommand(name: string, args: string): Promise<void> {
  const { activeSessionId: sessionId } = useAppStore.getState();
  if (!sessionId) throw new Error(translator.t('plugins.agentExtension.commandNeedsSession'));
  await api.runExtensionCommand({ sessionId, name, args });
}

/** Carries out a command that the search or a slash has named, by its id. Fails as what it does. */
export async function runBuiltinCommand(commandId: string): Promise<void> {
  const extensionCommand = trustedExtensionCommandName(commandId);
  if (isBuiltinCommandId(commandId)) await ACTIONS[commandId]();
  else if (extensionCommand) await runActiveExtensionCommand(extensionCommand, '');
  else await api.executeCommand(commandId);
}
