const MAX_CHARACTERS = 256;

/** An address as a log may keep it: user names, queries and what follows them can hold keys. */
export function loggableUrl(address: unknown): string {
  const text = String(address);
  const url = URL.parse(text);
  const shown = url
    ? `${url.protocol}${url.host && '//'}${url.host}${url.pathname}`
    : text.replace(/[?#].*$/s, '').replace(/\/\/[^/]*@/, '//');
  return shown.slice(0, MAX_CHARACTERS);
}
