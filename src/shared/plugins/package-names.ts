import { isDeviceName } from '#shared/files';

/** Windows knows none of these in names; with ":" it writes beside the file's content. */
const FORBIDDEN = /[<>:"|?*\\\p{Cc}]/u;
const MAX_LENGTH = 240;

const isPlainName = (name: string) =>
  !FORBIDDEN.test(name) && !isDeviceName(name) && !/^\.*$/.test(name) && !/[. ]$/.test(name);

/**
 * Judges the names of a package's files, one after the other, and answers what is wrong with each. A
 * name must mean the same file on each system, below the plugin's folder, and no two may meet there:
 * not as capital and small letters, and not as a file and a folder.
 */
export function createPackageNameCheck(): (path: string) => string | undefined {
  const taken = new Map<string, { spelling: string; isFile: boolean }>();
  return (path) => {
    const names = path.split('/');
    if (path.length > MAX_LENGTH || !names.every(isPlainName)) {
      return `a file of this name can't be installed on every system: ${path}`;
    }
    for (const depth of names.keys()) {
      const spelling = names.slice(0, depth + 1).join('/');
      const isFile = depth === names.length - 1;
      const key = spelling.normalize('NFC').toLowerCase();
      const other = taken.get(key);
      if (other && (isFile || other.isFile || other.spelling !== spelling)) {
        return `two files of the package would be one on some systems: ${other.spelling}, ${path}`;
      }
      taken.set(key, { spelling, isFile });
    }
    return undefined;
  };
}
