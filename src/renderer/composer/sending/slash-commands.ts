import { useAppStore } from '#renderer/store';
import type { ComposerCommand } from '#shared/composer';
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

/** The result of looking a command up by its name. */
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
