import { realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { isWithin, readRegularFile } from '#main/core';
import { CodedError } from '#shared/errors';
import { record } from '#shared/values';
import { MAX_PICTURE_BYTES, type Picture, pictureFailure, readPicture } from './picture.ts';

const MAX_CALL_BYTES = 64 * 1024 * 1024;
const MAX_ITEM_BYTES = 32 * 1024 * 1024;

/** How the agent names a file that the user has added to a prompt. */
const ATTACHMENT = /^attachments[\\/][0-9a-f]{64}$/;

const isMissing = (error: unknown) => ['ENOENT', 'ENOTDIR'].includes(String(record(error)?.code));

/** The folders whose files a session may send to the service. */
export interface MediaFolders {
  dataDir: string;
  scratchPath: string;
  projectPath?: string | undefined;
}

/** The file that a reference of the agent names, before its links are followed. */
export const placeOf = (reference: string, { dataDir, scratchPath, projectPath }: MediaFolders) =>
  resolve(ATTACHMENT.test(reference) ? dataDir : (projectPath ?? scratchPath), reference);

/** The same folders without links on the way. Those that don't exist are left out. */
export async function rootsOf({ dataDir, scratchPath, projectPath }: MediaFolders) {
  const folders = [projectPath, scratchPath, join(dataDir, 'attachments')];
  const found = await Promise.all(
    folders.map((folder) =>
      folder
        ? realpath(folder).catch((error) => {
            if (isMissing(error)) return undefined;
            throw error;
          })
        : undefined,
    ),
  );
  return found.filter((root) => root !== undefined);
}

export const isInside = (roots: readonly string[], path: string) =>
  roots.some((root) => path !== root && isWithin(root, path));

/** Reads the pictures that one call of the agent names, each once. */
export function createInputLoader(folders: MediaFolders) {
  const known = new Map<string, Promise<Picture>>();
  let total = 0;

  async function load(reference: string): Promise<Picture> {
    const path = await realpath(placeOf(reference, folders)).catch((error) => {
      throw pictureFailure(isMissing(error) ? 'IMAGE_INPUT_NOT_FOUND' : 'IMAGE_INPUT_UNREADABLE');
    });
    if (!isInside(await rootsOf(folders), path)) {
      const message = 'Image input is outside the session and project roots';
      throw new CodedError('IMAGE_INPUT_OUTSIDE_ROOT', message);
    }
    const { bytes, isWhole } = await readRegularFile(path, MAX_PICTURE_BYTES).catch(() => {
      throw pictureFailure('IMAGE_INPUT_UNREADABLE');
    });
    if (!isWhole) throw new CodedError('IMAGE_INPUT_INVALID', 'Image input is too large');
    total += bytes.length;
    if (total > MAX_CALL_BYTES) {
      throw new CodedError('IMAGE_INPUT_TOO_LARGE', 'Batch image inputs exceed 64 MB');
    }
    return readPicture(new Uint8Array(bytes));
  }

  return async (references: readonly string[]): Promise<Picture[]> => {
    const pictures = await Promise.all(
      references.map((reference) => {
        const loading = known.get(reference) ?? load(reference);
        known.set(reference, loading);
        return loading;
      }),
    );
    const size = pictures.reduce((sum, { bytes }) => sum + bytes.length, 0);
    if (size <= MAX_ITEM_BYTES) return pictures;
    throw new CodedError('IMAGE_INPUT_TOO_LARGE', 'Image inputs exceed 32 MB');
  };
}
