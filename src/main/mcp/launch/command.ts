import { isAbsolute, normalize, resolve, sep } from 'node:path';
import { CodedError } from '#shared/errors';

/**
 * The programs that a server may start: "confined" for those in its plugin's folder, "trusted" for
 * any, as for servers of the user. Both may name one that the system knows.
 */
export type CommandPolicy = 'confined' | 'trusted';

const refused = (message: string, command: string) =>
  new CodedError('INVALID_ARGUMENT', `${message}: ${command}`);

/** The program to start: a bare name, or an absolute path. Fails for one that may not run. */
export function resolveMcpCommand(
  folder: string,
  command: string,
  policy: CommandPolicy = 'confined',
): string {
  if (!/[\\/]/.test(command)) return command;
  if (policy === 'trusted') {
    if (command.split(/[\\/]/).includes('..')) {
      throw refused('mcp command must not contain ".."', command);
    }
    if (!isAbsolute(command)) {
      throw refused('mcp command must be a name or an absolute path', command);
    }
    return command;
  }
  const root = normalize(resolve(folder));
  const path = resolve(root, command);
  const inside = root.endsWith(sep) ? root : root + sep;
  if (path === root || !path.startsWith(inside)) {
    throw refused('mcp command escapes the plugin directory', command);
  }
  return path;
}
