/**
 * The form in which the page compares the paths of projects and uses them as keys. Nothing for a
 * blank one.
 */
export function normalizeWorkspacePath(path: string | null | undefined): string | undefined {
  const text = path?.trim();
  if (!text) return undefined;
  const slashed = text.replaceAll('\\', '/').replace(/^\/\/\?\/(?=[a-z]:\/)/i, '');
  return slashed.replace(/(?<!^[a-z]:)\/+$/i, '') || '/';
}
