/*
 * Turns the references of a request into what the script may be given: data URLs and HTTPS
 * addresses stay references, and local files become private copies in the folder of the call.
 * `prepareMediaReferences` resolves the allowed roots once, then handles the references one after
 * another, because all of them draw on one running total of bytes. The first that fails ends the
 * whole call with an error, and copies made before it stay in the folder.
 */
import { realpath, stat, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { readRegularFile } from '#node/files';
import { CodedError } from '#shared/errors';
import { type MediaFolders, placeOf, rootsOf, withinMediaRoot } from '../media-folders.ts';
import {
  invalid,
  type PlatformMediaRequest,
  REFERENCE_FIELDS,
  type ReferenceField,
} from './request.ts';

const MIB = 1024 * 1024;
/**
 * Bytes for a single reference. They hold for files and, converted to the length of base64, for
 * data URLs.
 */
const LIMITS: Record<ReferenceField, number> = {
  images: 30 * MIB,
  videos: 50 * MIB,
  audios: 15 * MIB,
};
const MAX_TOTAL_BYTES = 180 * MIB;
const MAX_ADDRESS_LENGTH = 8192;
const MAX_EXTENSION_LENGTH = 16;

/** A drive of Windows is no scheme. */
const isAddress = (reference: string) =>
  /^[a-z][a-z0-9+.-]*:/i.test(reference) && !/^[a-z]:[\\/]/i.test(reference);

/**
 * Answers the normalized address, and measures that form, since escaping can make it longer than
 * what was given.
 */
function readAddress(reference: string): string {
  if (!URL.canParse(reference)) throw invalid('Invalid media URL.');
  const { protocol, hostname, username, password, href } = new URL(reference);
  const isPlain = protocol === 'https:' && hostname && !username && !password;
  if (isPlain && href.length <= MAX_ADDRESS_LENGTH) return href;
  throw invalid('Remote references require HTTPS without URL credentials.');
}

export interface ReferenceOptions extends MediaFolders {
  /** Gets copies of the files: these stay as they were when the call was allowed. */
  directory: string;
  /**
   * Looked at before each reference, so a copy that has begun is finished first.
   */
  signal: AbortSignal;
}

/** Copies the pictures that the script sends along. It sees none of the user's own files. */
export async function prepareMediaReferences(
  request: PlatformMediaRequest,
  options: ReferenceOptions,
): Promise<Record<ReferenceField, string[]>> {
  const roots = await rootsOf(options);
  // Shared by `copy` and `prepare`. Addresses add nothing to it.
  let total = 0;

  // Resolves links before comparing with the roots, which are resolved too. Otherwise a link
  // inside the project could name a file outside it.
  async function copy(field: ReferenceField, position: number, reference: string) {
    const place = placeOf(reference, options);
    const path = await realpath(place);
    if (!withinMediaRoot(roots, path)) {
      const message = "Media input must be inside this session's project, scratch or attachments.";
      throw new CodedError('MEDIA_INPUT_OUTSIDE_ROOT', message);
    }
    const found = await stat(path);
    // A file must fit its own limit and what is left of the total. After 160 MiB, a picture of 25
    // MiB is refused: it is under 30 MiB, but only 20 MiB remain.
    if (
      !found.isFile() ||
      !found.size ||
      found.size > Math.min(LIMITS[field], MAX_TOTAL_BYTES - total)
    ) {
      const message = 'Media input is empty, is not a regular file, or exceeds the size limit.';
      throw invalid(message);
    }
    // The file may change between `stat` and the read. A short or partial read is refused, and so
    // is a place that meanwhile resolves to another path.
    const { bytes, isWhole } = await readRegularFile(path, found.size);
    if (!isWhole || bytes.length < found.size || (await realpath(place)) !== path) {
      throw invalid('Media input changed while it was being read.');
    }
    total += found.size;
    // Taken from the reference as given, not from the resolved path. An attachment's name has no
    // extension, so its copy has none either.
    const extension = extname(reference).slice(0, MAX_EXTENSION_LENGTH);
    const target = join(options.directory, `${field}-${position}${extension}`);
    // `wx` fails if the name is taken, so no earlier copy is overwritten.
    await writeFile(target, bytes, { flag: 'wx', mode: 0o600 });
    return target;
  }

  async function prepare(field: ReferenceField, position: number, reference: string) {
    options.signal.throwIfAborted();
    // Must come before `isAddress`, which also matches `data:`; `readAddress` would then refuse it
    // for not being HTTPS.
    if (/^data:/i.test(reference)) {
      // Base64 takes four characters for three bytes, so 30 MiB of picture may take 40 MiB of
      // text. The 256 are room for the part before the data.
      const isTooLarge = Buffer.byteLength(reference) > Math.ceil((LIMITS[field] * 4) / 3) + 256;
      if (isTooLarge) throw invalid('A data URL exceeds its media size limit.');
      total += Math.ceil((reference.length * 3) / 4);
      return reference;
    }
    return isAddress(reference) ? readAddress(reference) : copy(field, position, reference);
  }

  const prepared: Record<ReferenceField, string[]> = { images: [], videos: [], audios: [] };
  for (const field of REFERENCE_FIELDS) {
    for (const [position, reference] of (request[field] ?? []).entries()) {
      // Awaited one by one, so that each file is measured against an up-to-date total and the
      // order is kept.
      prepared[field].push(await prepare(field, position, reference));
    }
  }
  // Needed for data URLs, which are added to the total without being compared with what remains.
  if (total > MAX_TOTAL_BYTES) throw invalid('Media references exceed 180 MiB.');
  return prepared;
}
