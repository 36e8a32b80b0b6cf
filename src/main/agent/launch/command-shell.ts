/*
 * Asks the host for the command shells and lets a launch go on only with one that can be used. A
 * malformed answer and a missing shell fail with different codes.
 */
import { CodedError } from '#shared/errors';
import type { HostClient } from '#shared/host';
import {
  type CommandShellCatalog,
  type CommandShellOption,
  isCommandShellCatalog,
} from '#shared/shells';

/** The shells of this machine, with the one that the agent's commands run in. */
export async function resolveEffectiveCommandShell(
  host: HostClient,
): Promise<CommandShellCatalog & { effective: CommandShellOption }> {
  const catalog: unknown = await host.call('commandShells.list');
  if (!isCommandShellCatalog(catalog)) {
    const message = 'Host returned an invalid command shell catalog';
    throw new CodedError('COMMAND_SHELL_INVALID', message);
  }
  const { effective } = catalog;
  // A shell that is configured but not available is refused too. Naming `effective` again narrows
  // its type, so callers need no null check.
  if (effective?.available) return { ...catalog, effective };
  const message = 'No available command shell is configured for this session';
  throw new CodedError('SHELL_NOT_FOUND', message);
}
