import { stringOf, withoutEnd } from '#shared/values';

/** Slashes one way, and nothing in front of the first name: how paths below a root are compared. */
export function normalizeFsPath(value: unknown): string {
  return stringOf(value).replaceAll('\\', '/').replace(/^\.\//, '').replace(/^\/+/, '');
}

/** "**", "*", "*.*" and the like stand for everything below the root. */
export const isWholeTreePattern = (glob: string) => /^[*/.]+$/.test(normalizeFsPath(glob).trim());

/**
 * The places in a path at which a glob can have arrived after one more of its parts, from those
 * where it can be before that part.
 */
function advance(places: readonly boolean[], part: string, path: string): boolean[] {
  const reached: boolean[] = [];
  let hasStarted = false;
  for (let at = 0; at <= path.length; at++) {
    const passed = path.charAt(at - 1);
    const isNext = at > 0 && places[at - 1] === true;
    const stays = places[at] === true;
    hasStarted ||= isNext;
    if (part === '**') reached.push(stays || hasStarted);
    else if (part === '**/') reached.push(stays || (hasStarted && passed === '/'));
    else if (part === '*') reached.push(stays || (reached[at - 1] === true && passed !== '/'));
    else reached.push(isNext && (part === '?' ? passed !== '/' : passed === part));
  }
  return reached;
}

/**
 * Makes a test for paths below a root. "docs/" and "docs/**" mean the folder and all in it, "**" in
 * front of a slash any number of folders, and "*" and "?" stay within a name. The globs are written
 * by plugins, so the time that the worst one takes is its length times that of the path.
 */
export function fsGlobTest(pattern: string, platform: string): (path: string) => boolean {
  const ignoresCase = platform === 'win32' || platform === 'darwin';
  const fold = (value: string) => (ignoresCase ? value.toLowerCase() : value);
  const isWholeTree = isWholeTreePattern(pattern);
  const glob = fold(normalizeFsPath(pattern)).replace(/(?<!\/)\/+$/, '/**');
  const start = glob.replace(/(?<!\/\*\*)(?:\/\*\*)+$/, '');
  const isFolder = start !== glob;
  const parts = start.match(/(?<=^|\/)\*\*\/|\*\*|./gs) ?? [];

  return (value) => {
    const path = fold(withoutEnd(normalizeFsPath(value), '/'));
    if (path.split('/').includes('..')) return false;
    if (isWholeTree) return true;
    const places = parts.reduce((before, part) => advance(before, part, path), [true]);
    return (
      places[path.length] === true ||
      (isFolder && places.some((isHere, at) => isHere && path.charAt(at) === '/'))
    );
  };
}

export function matchFsGlob(path: string, pattern: string, platform: string): boolean {
  return fsGlobTest(pattern, platform)(path);
}

export function isFsPathInScope(path: string, scope: readonly string[], platform: string): boolean {
  return scope.some((glob) => matchFsGlob(path, glob, platform));
}
