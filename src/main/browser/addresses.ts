import { isAbsolute } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { realPathWithin, resolveLocalFile } from '#main/workspace';

const SCHEME = /^[a-z][a-z0-9+.-]*:/i;
/** "localhost:3000" would be read as a scheme. */
const HOST_AND_PORT = /^(localhost|[a-z0-9-]+(\.[a-z0-9-]+)+):\d+(?=$|[/?#])/i;

/** Makes a web address of typed text; nothing when it is none. */
export function normalizeUrl(text: string): string | undefined {
  const typed = text.trim();
  if (!typed) return undefined;
  const isWhole = SCHEME.test(typed) && !HOST_AND_PORT.test(typed);
  const url = URL.parse(isWhole ? typed : `http://${typed}`);
  return url && /^https?:$/.test(url.protocol) ? url.href : undefined;
}

export const isFileAddress = (url: string) => /^file:/i.test(url);

/** The address that a page shows, or the reason why it may not. */
export type Target = { address: string } | { refusal: 'LOCAL_FILE_NOT_ALLOWED' | 'INVALID_URL' };

/**
 * A file is only shown when it lies in the folder `root`. Pages lead to folders as well, which are
 * opened again by their address.
 */
export async function targetOf(text: string, root: string | undefined): Promise<Target> {
  const typed = text.trim();
  const file = isFileAddress(typed)
    ? await fileWithin(typed, root)
    : root && (await resolveLocalFile(typed, root));
  if (file) {
    const { search = '', hash = '' } = (isFileAddress(typed) && URL.parse(typed)) || {};
    return { address: pathToFileURL(file).href + search + hash };
  }
  if (isFileAddress(typed) || isAbsolute(typed)) return { refusal: 'LOCAL_FILE_NOT_ALLOWED' };
  const address = normalizeUrl(typed);
  return address ? { address } : { refusal: 'INVALID_URL' };
}

/** The path behind a file's address; null unless it lies in the folder, with all links followed. */
export async function fileWithin(url: string, root: string | undefined): Promise<string | null> {
  if (!root || !isFileAddress(url)) return null;
  try {
    return await realPathWithin(fileURLToPath(url), root);
  } catch {
    return null;
  }
}
