// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused.
const CONTROL_CHARS = /[\u0000-\u001f\u007f]/;

/** Some mail programs know more fields, and one of them attaches the user's files. */
const MAIL_FIELDS = /^(to|cc|bcc|subject|body)=/i;

function mailAddress({ pathname, search }: URL): string {
  const fields = search
    .slice(1)
    .split('&')
    .filter((field) => MAIL_FIELDS.test(field));
  return `mailto:${pathname}${fields.length > 0 ? '?' : ''}${fields.join('&')}`;
}

/**
 * The address in its one spelling when it may be handed to the system's browser or mail program,
 * nothing otherwise. Spellings that a parser would have to mend are refused: the system might mend
 * them in another way.
 */
export function parseAllowedExternalUrl(value: unknown): string | undefined {
  const typed = typeof value === 'string' ? value.trim() : '';
  if (CONTROL_CHARS.test(typed) || !URL.canParse(typed)) return undefined;
  const url = new URL(typed);
  const { protocol, hostname, pathname, href } = url;
  const isWeb = protocol === 'http:' || protocol === 'https:';
  if (isWeb && hostname && /^https?:\/\//i.test(typed)) return href;
  return protocol === 'mailto:' && pathname ? mailAddress(url) : undefined;
}

/** Whether the application may open an address as a page of the web. */
export function isAllowedHttpUrl(value: unknown): boolean {
  return parseAllowedExternalUrl(value)?.startsWith('http') === true;
}
