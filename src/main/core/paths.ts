/**
 * Windows writes long paths with a prefix that other programs do not understand. Takes it off a
 * path on a drive; network paths need theirs.
 */
export function stripWinLongPrefix(path: string, platform: string = process.platform): string {
  return platform === 'win32' && /^(?:\\\\\?\\|\/\/\?\/).:[\\/]/.test(path) ? path.slice(4) : path;
}
