/** Pictures and fonts that a theme can bring. */
export const THEME_ASSET_EXTENSIONS = ['png', 'jpg', 'jpeg', 'webp', 'avif', 'svg', 'woff2'];
const THEME_ASSET_EXTENSION_PATTERN = new RegExp(
  `\\.(?:${THEME_ASSET_EXTENSIONS.join('|')})$`,
  'i',
);

/** Whether a normalised reference leads out of the plugin's folder. */
export const isExternalThemeAssetPath = (path: string) => /^(?:[a-z]:)?\//i.test(path);

function pathOf(fileUrl: string): string {
  try {
    const path = decodeURIComponent(fileUrl.replace(/^file:\/\//i, '').replace(/^file:/i, ''));
    return path.replace(/^\/(?=[a-z]:[\\/])/i, '');
  } catch {
    return '';
  }
}

/**
 * A path below the plugin's folder, or an absolute one, also from a "file:" URL; empty for all that
 * can't be an asset, such as another URL or a path with "..".
 */
export function normalizeThemeAssetPath(reference: string): string {
  const trimmed = reference.trim();
  const path = (/^file:/i.test(trimmed) ? pathOf(trimmed) : trimmed)
    .replaceAll('\\', '/')
    .replace(/^\.\//, '');
  const isExternal = isExternalThemeAssetPath(path);
  const segments = path.split('/');
  const isSound =
    (isExternal || (!path.includes(':') && !segments.includes(''))) &&
    !segments.includes('.') &&
    !segments.includes('..') &&
    THEME_ASSET_EXTENSION_PATTERN.test(path);
  return isSound ? path : '';
}

export const isThemeAssetPath = (reference: unknown) =>
  typeof reference === 'string' && normalizeThemeAssetPath(reference) !== '';
