// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused.
const CONTROL_CHARS = /[\u0000-\u001f\u007f]/;

/**
 * The address in its one spelling when it may be handed to the system's browser or mail program,
 * nothing otherwise. Spellings that a parser would have to mend are refused: the system might mend
 * them in another way.
 */
export function parseAllowedExternalUrl(value: unknown): string | undefined {
  const typed = typeof value === 'string' ? value.trim() : '';
  if (CONTROL_CHARS.test(typed) || !URL.canParse(typed)) return undefined;
  const { protocol, hostname, pathname, href } = new URL(typed);
  const isWeb = protocol === 'http:' || protocol === 'https:';
  if (isWeb && hostname && /^https?:\/\//i.test(typed)) return href;
  return protocol === 'mailto:' && pathname ? href : undefined;
}

/** The same for a page of the web only. */
export function isAllowedHttpUrl(value: unknown): boolean {
  return parseAllowedExternalUrl(value)?.startsWith('http') === true;
}
