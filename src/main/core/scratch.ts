import { mkdir, realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { scratchFolder } from '#node/files';

/**
 * The session's own folder for files, made if need be, by its canonical path. Nothing when `given`,
 * host-core's word for it, or a link on the way leads anywhere else.
 */
export async function openScratch(
  dataDir: string,
  sessionId: string,
  given: unknown = scratchFolder(dataDir, sessionId),
): Promise<string | undefined> {
  const folder = resolve(scratchFolder(dataDir, sessionId));
  if (typeof given !== 'string' || resolve(given) !== folder) return undefined;
  let path = await realpath(dataDir);
  for (const name of ['scratch', sessionId]) {
    path = join(path, name);
    await mkdir(path, { recursive: true, mode: 0o700 });
    if ((await realpath(path)) !== path) return undefined;
  }
  return path;
}
