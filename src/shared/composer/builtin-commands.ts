import type { TextKey } from '#shared/texts';

export interface BuiltinCommand {
  /** Calls it up behind a slash. */
  word: string;
  titleKey: TextKey;
  /** Other words that a search finds it by. */
  keywords: readonly string[];
  /**
   * True when the text behind the word goes to the agent, once the command has been carried out.
   */
  takesPrompt?: true;
}

/**
 * Every command that the application brings, by its id. The search, the menu behind a slash and what
 * is typed there follow from it; `src/renderer/commands/builtin-commands.ts` carries them out.
 */
const COMMANDS = {
  'builtin.session.new': {
    word: 'new',
    titleKey: 'nav.newTask',
    keywords: ['new', 'chat', 'task'],
  },
  'builtin.agent.compact': {
    word: 'compact',
    titleKey: 'search.compactContext',
    keywords: ['compact', 'context', 'tokens'],
  },
  'builtin.mode.agent': {
    word: 'agent-mode',
    titleKey: 'search.agentMode',
    keywords: ['mode', 'agent'],
    takesPrompt: true,
  },
  'builtin.mode.plan': {
    word: 'plan-mode',
    titleKey: 'search.planMode',
    keywords: ['mode', 'plan', 'planning'],
    takesPrompt: true,
  },
  'builtin.mode.goal': {
    word: 'goal-mode',
    titleKey: 'search.goalMode',
    keywords: ['mode', 'goal', 'objective', 'autonomous'],
    takesPrompt: true,
  },
} as const satisfies Record<string, BuiltinCommand>;

export type BuiltinCommandId = keyof typeof COMMANDS;

export const BUILTIN_COMMANDS: Readonly<Record<BuiltinCommandId, BuiltinCommand>> = COMMANDS;
export const BUILTIN_COMMAND_IDS = Object.keys(COMMANDS) as BuiltinCommandId[];

export function isBuiltinCommandId(commandId: string): commandId is BuiltinCommandId {
  return Object.hasOwn(COMMANDS, commandId);
}
