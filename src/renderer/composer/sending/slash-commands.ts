import { api, translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import type { SessionMode } from '#shared/chat';
import { type ComposerCommand, trustedExtensionCommandName } from '#shared/composer';
import { composerCommands } from '../completion/suggestions.ts';

/** A draft that begins with a slash: the word behind it, and what follows. */
export interface ParsedSlashCommand {
  name: string;
  body: string;
}

export function parseSlashCommand(text: string): ParsedSlashCommand | undefined {
  const [, name, body = ''] = /^\/(\S+)([\s\S]*)$/.exec(text) ?? [];
  return name ? { name, body: body.trim() } : undefined;
}

/** What the list of commands knows of a name. */
export type CommandResolution =
  | { status: 'resolved'; command: ComposerCommand }
  | { status: 'unknown' }
  | { status: 'unavailable'; error: unknown };

export async function resolveComposerCommand(name: string): Promise<CommandResolution> {
  try {
    const { commands } = await composerCommands(useAppStore.getState().workspace?.path);
    const command = commands.find((one) => one.name === name);
    return command ? { status: 'resolved', command } : { status: 'unknown' };
  } catch (error) {
    return { status: 'unavailable', error };
  }
}

export type SlashAction =
  /** The text goes to the agent as it is. The main process fills templates in. */
  | { action: 'prompt' }
  | { action: 'blocked'; error: unknown }
  | { action: 'dispatch'; command: ComposerCommand & { id: string }; body: string };

export function slashCommandAction(
  parsed: ParsedSlashCommand | undefined,
  resolution: CommandResolution | undefined,
): SlashAction {
  if (!parsed || !resolution || resolution.status === 'unknown') return { action: 'prompt' };
  if (resolution.status === 'unavailable') return { action: 'blocked', error: resolution.error };
  const { command } = resolution;
  const { id, kind } = command;
  return id && kind !== 'template'
    ? { action: 'dispatch', command: { ...command, id }, body: parsed.body }
    : { action: 'prompt' };
}

const MODE_COMMANDS: Record<string, SessionMode> = {
  'builtin.mode.agent': 'agent',
  'builtin.mode.plan': 'plan',
  'builtin.mode.goal': 'goal',
};

/** Whether a command changes the mode, after which its prompt goes to the agent. */
export function isModeCommand(commandId: string): boolean {
  return Object.hasOwn(MODE_COMMANDS, commandId);
}

/** Of the session on screen; without one, of every task that is begun from now on. */
async function changeMode(mode: SessionMode): Promise<void> {
  const { sessions, activeSessionId, ...actions } = useAppStore.getState();
  const session = sessions.find(({ id }) => id === activeSessionId);
  if (session) {
    const { providerId, modelId, thinkingLevel } = session;
    await actions.configureActiveSession({ mode, providerId, modelId, thinkingLevel });
  } else if (actions.settings) await actions.saveSettings({ defaultMode: mode });
}

/** Runs a command of an agent extension in the session that is on screen. */
export async function runActiveExtensionCommand(name: string, args: string): Promise<void> {
  const { activeSessionId: sessionId } = useAppStore.getState();
  if (!sessionId) throw new Error(translator.t('plugins.agentExtension.commandNeedsSession'));
  await api.runExtensionCommand({ sessionId, name, args });
}

/** Carries a command out, by its id. Fails as what it does. */
export async function runBuiltinCommand(commandId: string): Promise<void> {
  const { newSession, compactContext } = useAppStore.getState();
  const mode = MODE_COMMANDS[commandId];
  const extensionCommand = trustedExtensionCommandName(commandId);
  if (mode) await changeMode(mode);
  else if (commandId === 'builtin.session.new') await newSession();
  else if (commandId === 'builtin.agent.compact') await compactContext();
  else if (extensionCommand) await runActiveExtensionCommand(extensionCommand, '');
  else await api.executeCommand(commandId);
}
