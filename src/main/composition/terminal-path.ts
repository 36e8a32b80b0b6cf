import type { Backends } from '#main/core';
import { probedLoginPath, userLookupPath } from '#main/mcp';

/**
 * An application that was started from the desktop lacks the PATH of the user's terminals, and on
 * macOS that is where everything lies that the user has installed: npm, say, and gh. Takes it over for
 * all programs that are started from now on.
 */
export async function takeTerminalPath(
  env: NodeJS.ProcessEnv,
  backends: Backends,
  booted: Promise<void>,
): Promise<void> {
  if (env.TERM) return;
  const login = await probedLoginPath();
  if (!login) return;
  const path = userLookupPath(env.PATH ?? '', login);
  env.PATH = path;
  // Host-core has been started before, with the old one.
  await booted;
  await backends
    .getHost()
    ?.call('tools.setPath', { path })
    // One that has gone comes back with the new one.
    .catch(() => {});
}
