import {
  BUILTIN_COMMAND_IDS,
  BUILTIN_COMMANDS,
  isBuiltinCommandId,
  trustedExtensionCommandId,
  trustedExtensionCommandName,
} from '#shared/composer';
import { CodedError, messageOf, stableCode } from '#shared/errors';
import type { PaletteCommand } from '#shared/ipc';
import { legibleName } from '#shared/legible';
import { mentions } from '#shared/search';
import { textsIn } from '#shared/translations';
import type { ComposerCommandOptions } from './composer-commands.ts';

const { text } = textsIn('en');

/** Pages show them in the user's language, and carry them out. */
const builtinPaletteItems = BUILTIN_COMMAND_IDS.map((id): PaletteCommand => {
  const { titleKey, keywords } = BUILTIN_COMMANDS[id];
  return {
    id,
    title: text(titleKey),
    category: 'Session',
    keywords: [...keywords],
    source: 'builtin',
  };
});

/** The commands that the search offers: the application's own, and those that plugins add. */
export interface CommandPalette {
  /** Those that hold the words, in a project or in none; all of them for no words. */
  search(query: string, root: string | null): PaletteCommand[];
  /** Runs a command of a plugin. Pages carry out the application's own themselves. */
  execute(commandId: string, root: string | null): Promise<void>;
}

export function createCommandPalette({
  contributions,
  pluginActiveInProject,
  agentExtensions,
}: Pick<
  ComposerCommandOptions,
  'contributions' | 'pluginActiveInProject' | 'agentExtensions'
>): CommandPalette {
  const isActive = (pluginId: string, root: string | null) =>
    pluginActiveInProject(pluginId, root ?? undefined);

  return {
    search(query, root) {
      const commands = [
        ...builtinPaletteItems,
        ...contributions
          .list('commands')
          .filter(({ pluginId }) => isActive(pluginId, root))
          .map(({ id, title, category = '', keywords = [], pluginId }): PaletteCommand => {
            return { id, title, category, keywords, source: 'plugin', pluginId };
          }),
        ...agentExtensions.allCommands().map((command): PaletteCommand => {
          const { name, description, extensionLabel, extensionId } = command;
          return {
            id: trustedExtensionCommandId(name),
            title: `/${name}`,
            category: extensionLabel,
            keywords: description ? [description] : [],
            source: 'extension',
            extensionId,
          };
        }),
      ];
      return commands.filter(({ title, category, keywords }) =>
        mentions([[title, category, ...keywords].join(' ')], query),
      );
    },

    async execute(commandId, root) {
      if (isBuiltinCommandId(commandId)) return;
      if (trustedExtensionCommandName(commandId)) {
        throw new CodedError('INVALID_ARGUMENT', 'extension commands run inside a session');
      }
      const command = contributions.list('commands').find(({ id }) => id === commandId);
      if (!command) throw new CodedError('NOT_FOUND', 'command not found');
      if (!isActive(command.pluginId, root)) {
        throw new CodedError('NOT_FOUND', 'command not available in this project');
      }
      const plugin = contributions
        .list('plugins')
        .find(({ pluginId }) => pluginId === command.pluginId);
      await command.run().catch((error) => {
        // A mistake in a plugin's code says little to who doesn't know whose it is.
        const message = `${legibleName(plugin?.name ?? command.pluginId)}: ${messageOf(error)}`;
        throw new CodedError(stableCode(error), message);
      });
    },
  };
}
