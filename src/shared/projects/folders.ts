import { withoutEnd } from '#shared/values';

/** Trimmed, with "/" between the parts and none at the end, save in "/" and "C:/". */
export function normalizeProjectPath(path: unknown): string {
  if (typeof path !== 'string') return '';
  let plain = path.trim().replaceAll('\\', '/');
  while (plain.length > 1 && plain.endsWith('/') && !plain.endsWith(':/')) {
    plain = plain.slice(0, -1);
  }
  return plain;
}

/** The last part of a path: what a project is called that nobody has named. */
export function projectFolderName(path: unknown): string {
  const plain = normalizeProjectPath(path);
  return plain.split('/').findLast((part) => part !== '') ?? plain;
}

/**
 * The same text for every way of writing one folder, and an empty one for a blank path. Windows
 * ignores letter case and has two separators; elsewhere a backslash may belong to a name. Keys are
 * for comparing and storing: show, open and hand on the path itself.
 */
export function folderKey(path: string | null | undefined, platform: string): string {
  const text = path?.trim() ?? '';
  if (text === '') return '';
  const isOneName = platform !== 'win32' && text.startsWith('/');
  const slashed = isOneName
    ? text
    : text.replaceAll('\\', '/').replace(/^\/\/\?\/(?=[a-z]:\/)/i, '');
  const folder = withoutEnd(slashed, '/').replace(/^[a-z]:$/i, slashed.slice(0, 3)) || '/';
  return platform === 'win32' ? folder.toLowerCase() : folder;
}

/** Whether two paths mean one folder. Two blank ones do, too: both mean "no project". */
export function sameFolder(
  left: string | null | undefined,
  right: string | null | undefined,
  platform: string,
): boolean {
  return folderKey(left, platform) === folderKey(right, platform);
}

/**
 * The exception to `folderKey`: letter case never counts in activation scopes and where a project
 * is chosen for something, so that a choice means the same on every system.
 */
export const scopeFolderKey = (path: unknown): string => normalizeProjectPath(path).toLowerCase();
