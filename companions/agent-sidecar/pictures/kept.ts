import { randomUUID } from 'node:crypto';
import { mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { onceReleased } from '#shared/files';
import { pictureType } from '#shared/media';
import type { ModelImage } from '#shared/model-requests';
import { MAX_IMAGES, MAX_PICTURE_BYTES } from './limits.ts';

/** A picture of a conversation. */
export interface ConversationImage extends ModelImage {
  /** Set on one that a tool has read: where it is kept, from the folder of all sessions' files on. */
  file?: string;
}

const FOLDER = '.pictures';
const FILE = /^(?!\.+\/)[^/\\\0]+\/\.pictures\/\d+-[\da-f-]{36}$/;

/** A new place for a picture that a tool of the session has read. Later ones sort behind it. */
export const newPictureFile = (sessionId: string) =>
  `${sessionId}/${FOLDER}/${Date.now()}-${randomUUID()}`;

/** The path of a picture that a transcript names. A branch names those of the chat that it comes from. */
export const keptPicturePath = (scratchDir: string, file: unknown): string | undefined =>
  typeof file === 'string' && FILE.test(file) ? join(dirname(scratchDir), file) : undefined;

/**
 * Keeps what tools have read, in the form in which it is sent, so that the agent sees it again after
 * a restart. The session's folder is deleted with it. As many stay as one request can have.
 */
export async function keepPictures(
  scratchDir: string,
  pictures: readonly ConversationImage[],
): Promise<void> {
  const folder = join(scratchDir, FOLDER);
  const write = async ({ file, data }: ConversationImage) => {
    const path = keptPicturePath(scratchDir, file);
    const bytes = Buffer.from(data, 'base64');
    if (!path || !pictureType(bytes) || bytes.length > MAX_PICTURE_BYTES) return;
    await mkdir(folder, { recursive: true });
    await writeFile(`${path}.part`, bytes);
    await onceReleased(() => rename(`${path}.part`, path));
  };
  await Promise.all(pictures.map(write));
  const kept = (await readdir(folder)).toSorted();
  await Promise.all(kept.slice(0, -MAX_IMAGES).map((name) => rm(join(folder, name))));
}
