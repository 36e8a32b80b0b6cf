/*
 * Loads the input pictures of one call, within limits for each picture, each item and the whole
 * call. The returned function is called once for each item; all its calls share the cache `known`
 * and the byte count `total`, so a loader must not be reused for another call.
 */
import { realpath } from 'node:fs/promises';
import { readRegularFile } from '#node/files';
import { CodedError, stableCode } from '#shared/errors';
import {
  isMissing,
  type MediaFolders,
  placeOf,
  rootsOf,
  withinMediaRoot,
} from '../media-folders.ts';
import { MAX_IMAGE_BYTES, type Picture, pictureFailure, readPicture } from './picture.ts';

const MAX_CALL_BYTES = 64 * 1024 * 1024;
const MAX_ITEM_BYTES = 32 * 1024 * 1024;

/** Reads the pictures that one call of the agent names, each once. */
export function imageInputLoader(folders: MediaFolders) {
  const known = new Map<string, Promise<Picture>>();
  let total = 0;

  async function load(reference: string): Promise<Picture> {
    const path = await realpath(placeOf(reference, folders)).catch((error) => {
      throw pictureFailure(isMissing(error) ? 'IMAGE_INPUT_NOT_FOUND' : 'IMAGE_INPUT_UNREADABLE');
    });
    // Checked on the real path, so a link inside a root that points outside is refused.
    if (!withinMediaRoot(await rootsOf(folders), path)) {
      const message = 'Image input is outside the session and project roots';
      throw new CodedError('IMAGE_INPUT_OUTSIDE_ROOT', message);
    }
    const { bytes, isWhole } = await readRegularFile(path, MAX_IMAGE_BYTES).catch((error) => {
      const isNoFile = stableCode(error) === 'UNSUPPORTED';
      throw pictureFailure(isNoFile ? 'IMAGE_INPUT_INVALID' : 'IMAGE_INPUT_UNREADABLE');
    });
    if (!isWhole) throw new CodedError('IMAGE_INPUT_INVALID', 'Image input is too large');
    // Counts on reading, so a 2 MB picture named by three items adds 2 MB, not 6. Once the limit
    // is passed, every further load fails too.
    total += bytes.length;
    if (total > MAX_CALL_BYTES) {
      throw new CodedError('IMAGE_INPUT_TOO_LARGE', 'Batch image inputs exceed 64 MB');
    }
    return readPicture(new Uint8Array(bytes));
  }

  return async (references: readonly string[]): Promise<Picture[]> => {
    const pictures = await Promise.all(
      references.map((reference) => {
        // The promise is stored, not the picture, so items that load at the same time share one
        // read. A failed read is kept as well and fails for each item that names it.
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
