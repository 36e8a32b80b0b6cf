import { BUILTIN_COMMAND_IDS, BUILTIN_COMMANDS, isBuiltinCommandId } from '#shared/composer';
import { CodedError } from '#shared/errors';
import type { PaletteCommand } from '#shared/ipc';
import { textsIn } from '#shared/translations';

const { text } = textsIn('en');

/** Pages show them in the user's language, and carry them out. */
const OWN_COMMANDS = BUILTIN_COMMAND_IDS.map((id): PaletteCommand => {
  const { titleKey, keywords } = BUILTIN_COMMANDS[id];
  return {
    id,
    title: text(titleKey),
    category: 'Session',
    keywords: [...keywords],
    source: 'builtin',
  };
});

/** The commands that hold the words; all of them for none. */
export function searchCommands(query: string): { commands: PaletteCommand[] } {
  const wanted = String(query ?? '').toLowerCase();
  const textOf = ({ title, category, keywords }: PaletteCommand) =>
    [title, category, ...keywords].join(' ').toLowerCase();
  return { commands: OWN_COMMANDS.filter((command) => textOf(command).includes(wanted)) };
}

export function executeCommand(commandId: string): { ok: boolean; commandId: string } {
  if (!isBuiltinCommandId(commandId)) throw new CodedError('NOT_FOUND', 'command not found');
  return { ok: true, commandId };
}
