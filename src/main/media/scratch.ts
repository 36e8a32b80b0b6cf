import { mkdir, realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';

const SESSION_ID = /^[\w-]{1,160}$/;

/**
 * The session's own folder for files, made if need be, by its canonical path. Nothing when `given`,
 * host-core's word for it, or a link on the way leads anywhere else.
 */
export async function openScratch(
  dataDir: string,
  sessionId: string,
  given: unknown,
): Promise<string | undefined> {
  if (!SESSION_ID.test(sessionId) || typeof given !== 'string') return undefined;
  const path = resolve(dataDir, 'scratch', sessionId);
  if (resolve(given) !== path) return undefined;
  await mkdir(path, { recursive: true, mode: 0o700 });
  const [root, canonical] = await Promise.all([realpath(dataDir), realpath(path)]);
  return canonical === join(root, 'scratch', sessionId) ? canonical : undefined;
}
