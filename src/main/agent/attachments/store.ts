import { createHash, randomUUID } from 'node:crypto';
import { createReadStream, existsSync } from 'node:fs';
import { copyFile, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { scratchFolder } from '#node/files';
import { onceReleased } from '#shared/files';
import { type ResolvedPromptPath, type SessionPlaces, STORE } from './places.ts';

/** With the hash behind it, a name of any script then fits into what file systems allow. */
const MAX_NAME_LENGTH = 80;

/**
 * Makes a file that nobody ever sees half written. One that is there has the same content, so it
 * is left alone, also when somebody else makes it at the same time.
 */
async function createOnce(path: string, write: (path: string) => Promise<void>): Promise<void> {
  if (existsSync(path)) return;
  await mkdir(dirname(path), { recursive: true });
  const unfinished = join(dirname(path), `${randomUUID()}.part`);
  try {
    await write(unfinished);
    await onceReleased(() => rename(unfinished, path));
  } catch (error) {
    await rm(unfinished, { force: true });
    if (!existsSync(path)) throw error;
  }
}

/** Keeps a content under its hash, and answers its reference: "attachments/<sha256>". */
export async function ensureAttachmentBlob(
  { dataDir }: SessionPlaces,
  bytes: Uint8Array,
): Promise<string> {
  const ref = `${STORE}/${createHash('sha256').update(bytes).digest('hex')}`;
  await createOnce(join(dataDir, ref), (path) => writeFile(path, bytes));
  return ref;
}

/** The same for a file that is too large to be read at once. */
export async function ensureAttachmentBlobFromFile(
  { dataDir }: SessionPlaces,
  file: string,
): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(file), hash);
  const ref = `${STORE}/${hash.digest('hex')}`;
  await createOnce(join(dataDir, ref), (path) => copyFile(file, path));
  return ref;
}

/**
 * A path under which the agent's tools can open the file. A stored one has neither name nor
 * extension, so the session gets a copy of it that has both.
 */
export async function fallbackPathForStoredAttachment(
  places: SessionPlaces,
  { absolute, root }: ResolvedPromptPath,
  name: string,
): Promise<string> {
  if (root !== 'attachment') return absolute;
  const safeName = name.replace(/[^\p{L}\p{Nd}._-]+/gu, '_').slice(-MAX_NAME_LENGTH);
  const pathHash = createHash('sha256').update(absolute).digest('hex').slice(0, 12);
  const copy = join(
    scratchFolder(places.dataDir, places.sessionId),
    'replayed',
    `${safeName}-${pathHash}`,
  );
  await createOnce(copy, (path) => copyFile(absolute, path));
  return copy;
}
