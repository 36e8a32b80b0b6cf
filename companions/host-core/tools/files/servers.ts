import { homedir } from 'node:os';
import { shareOf, wayToServer } from '#node/files';
import type { ToolSession } from '../ports.ts';

/**
 * The path on a server to which a path leads, when the session has nothing there yet. Such a server
 * may be anybody's: it must not be asked about anything before the user has allowed the call.
 */
export async function placeOnStrangeServer(
  session: ToolSession,
  path: string,
): Promise<string | undefined> {
  if (process.platform !== 'win32') return undefined;
  const { projectPath, otherRoots = [], scratchPath } = session;
  const own = new Set(
    [projectPath ?? scratchPath, ...otherRoots, scratchPath, homedir()].map((root) =>
      shareOf(root),
    ),
  );
  return wayToServer(path, (place) => {
    const share = shareOf(place);
    return share !== undefined && !own.has(share);
  });
}
