import { resolveWorkspacePath } from '#renderer/commands';
import { withoutEnd } from '#shared/values';

/** Text with its "%20" and the like resolved; nothing where that can't be done. */
export function decodeAddress(address: string): string | undefined {
  try {
    return decodeURIComponent(address);
  } catch {
    return undefined;
  }
}

const VIDEO = /\.(?:mp4|m4v|mov|webm|ogv)$/i;

export function isVideoReference(address: string): boolean {
  if (!/^https?:/i.test(address)) return VIDEO.test(decodeAddress(address) ?? '');
  return URL.canParse(address) && VIDEO.test(decodeAddress(new URL(address).pathname) ?? '');
}

/** A path of this computer from its root on. Two slashes, of whichever kind, would name another one. */
export function absoluteLocalPath(address: string): string | undefined {
  const path = decodeAddress(address) ?? '';
  return /^(?:[a-z]:[\\/]|\/(?![\\/]))[^\0\r\n]+$/i.test(path) ? path : undefined;
}

function pathOfFileAddress(address: string): string | undefined {
  if (!URL.canParse(address)) return undefined;
  const { host, search, hash, pathname } = new URL(address);
  return host || search || hash
    ? undefined
    : absoluteLocalPath(pathname.replace(/^\/(?=[a-z]:)/i, ''));
}

/** The file of this computer that an address in a text means, if it means one. */
export function localFilePath(
  address: string,
  workspaceRoot?: string,
  baseDir?: string,
): string | undefined {
  if (/^file:/i.test(address)) return pathOfFileAddress(address);
  const absolute = absoluteLocalPath(address);
  if (absolute) return absolute;
  const path = decodeAddress(address);
  const isElsewhere = !path || /^(?:[a-z][\w+.-]*:|[\\/]{2})|[\0\r\n]/i.test(path);
  return isElsewhere ? undefined : resolveWorkspacePath(path, workspaceRoot, baseDir);
}

/** Models put links into links: "[text](([text](https://…)))" leads to the inner address. */
export function unwrapParenthesizedLink(address: string): string {
  return /^\(\[[^\]\n]*\]\((https?:\/\/\S+)\)\)$/i.exec(address)?.[1] ?? address;
}

/** Addresses. Whole ones come first, so that nothing within them counts as one of its own. */
const BARE_ADDRESS =
  /https?:\/\/\S+|(?<![\w@/.:-])(?:www\.(?:[\w-]+\.)*[\w-]+(?:[/?#][^\s<>"'()[\]{}]*)?|(?<!\+)[\w.+-]+@(?:[\w-]+\.)+[a-z]{2,}(?![\w-]))/gi;

/** A text, cut where it names a site as "www.…" or somebody's mail address. */
export function splitBareAddresses(text: string): { text: string; url?: string }[] {
  const parts: { text: string; url?: string }[] = [];
  let done = 0;
  for (const { 0: found, index } of text.matchAll(BARE_ADDRESS)) {
    if (/^https?:/i.test(found)) continue;
    const address = withoutEnd(found, '.,!?;:');
    if (index > done) parts.push({ text: text.slice(done, index) });
    parts.push({
      text: address,
      url: `${address.includes('@') ? 'mailto:' : 'http://'}${address}`,
    });
    done = index + address.length;
  }
  if (done < text.length) parts.push({ text: text.slice(done) });
  return parts;
}
