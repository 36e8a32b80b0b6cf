/** A name in small letters, whatever stood between its words. */
export const slug = (text: string, between = /[^a-z0-9]+/g): string =>
  text
    .trim()
    .toLowerCase()
    .replace(between, '-')
    .replace(/^-+|(?<!-)-+$/g, '');

/** The key of a remote host that was paired at its address. */
export function synthesizeHostKey(url: string, label: string): string {
  const name = URL.parse(url)?.hostname || 'host';
  return [name, slug(label).slice(0, 24)].filter(Boolean).join('-');
}
