/**
 * Why a path of a manifest can't lie in the plugin's folder; nothing when it may. Only the text is
 * looked at: whoever opens the file has to follow its links.
 */
export function relativePathError(value: string, field: string): string | undefined {
  if (/^(?:[a-z]:)?[\\/]/i.test(value)) return `${field} must not be an absolute path`;
  return value.split(/[\\/]/).includes('..') ? `${field} must not contain ".."` : undefined;
}
