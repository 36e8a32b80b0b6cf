import { mkdir, realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';

/**
 * The session's own folder for files, made if need be, by its canonical path. Nothing when `given`,
 * host-core's word for it, or a link on the way leads anywhere else.
 */
export async function openScratch(
  dataDir: string,
  sessionId: string,
  given: unknown = join(dataDir, 'scratch', sessionId),
): Promise<string | undefined> {
  const scratch = resolve(dataDir, 'scratch');
  const folder = resolve(scratch, sessionId);
  // Ids of imported sessions come from other programs.
  if (dirname(folder) !== scratch || basename(folder) !== sessionId) return undefined;
  if (typeof given !== 'string' || resolve(given) !== folder) return undefined;
  let path = await realpath(dataDir);
  for (const name of ['scratch', sessionId]) {
    path = join(path, name);
    await mkdir(path, { recursive: true, mode: 0o700 });
    if ((await realpath(path)) !== path) return undefined;
  }
  return path;
}
