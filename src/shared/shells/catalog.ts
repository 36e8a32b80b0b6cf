/*
 * Guards that check an untyped catalogue member by member before it is used as a typed one.
 */
import { record } from '#shared/values';
import {
  type CommandShellCatalog,
  type CommandShellOption,
  commandShellDialect,
  isCommandShellId,
} from './shells.ts';

function isCommandShellOption(value: unknown): value is CommandShellOption {
  const option = record(value);
  // The id is checked before the dialect, since the dialect is looked up by it: "git-bash" passes
  // only with "posix".
  return (
    option !== undefined &&
    isCommandShellId(option.id) &&
    option.dialect === commandShellDialect(option.id) &&
    typeof option.label === 'string' &&
    option.label.trim() !== '' &&
    typeof option.available === 'boolean' &&
    typeof option.isDefault === 'boolean'
  );
}

/** Whether host-core answered a catalogue that a command can be run by. */
export function isCommandShellCatalog(value: unknown): value is CommandShellCatalog {
  const catalog = record(value);
  // Null stands for no shell, but the member must be there. An empty list of choices passes.
  return (
    catalog !== undefined &&
    (catalog.configuredId === null || isCommandShellId(catalog.configuredId)) &&
    (catalog.effective === null || isCommandShellOption(catalog.effective)) &&
    typeof catalog.fallback === 'boolean' &&
    Array.isArray(catalog.choices) &&
    catalog.choices.every(isCommandShellOption)
  );
}
