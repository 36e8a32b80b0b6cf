import { CodedError } from '#shared/errors';
import type { PaletteCommand } from '#shared/ipc';

/** What the page carries out itself. */
const BUILTIN_COMMANDS: PaletteCommand[] = [
  { id: 'builtin.session.new', title: 'New task', keywords: ['new', 'chat', 'task'] },
  {
    id: 'builtin.agent.compact',
    title: 'Compact conversation context',
    keywords: ['compact', 'context', 'tokens'],
  },
  { id: 'builtin.mode.agent', title: 'Switch to Agent mode', keywords: ['mode', 'agent'] },
  {
    id: 'builtin.mode.plan',
    title: 'Switch to Plan mode',
    keywords: ['mode', 'plan', 'planning'],
  },
  {
    id: 'builtin.mode.goal',
    title: 'Switch to Goal mode',
    keywords: ['mode', 'goal', 'objective', 'autonomous'],
  },
].map((command) => ({ ...command, category: 'Session', source: 'builtin' }));

/** The commands that hold the words; all of them for none. */
export function searchCommands(query: string): { commands: PaletteCommand[] } {
  const wanted = String(query ?? '').toLowerCase();
  const textOf = ({ title, category, keywords }: PaletteCommand) =>
    [title, category, ...keywords].join(' ').toLowerCase();
  return { commands: BUILTIN_COMMANDS.filter((command) => textOf(command).includes(wanted)) };
}

export function executeCommand(commandId: string): { ok: boolean; commandId: string } {
  if (!BUILTIN_COMMANDS.some(({ id }) => id === commandId)) {
    throw new CodedError('NOT_FOUND', 'command not found');
  }
  return { ok: true, commandId };
}
