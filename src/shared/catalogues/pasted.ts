/**
 * The definitions of servers in a text that was copied from their instructions. Fails for what is no
 * JSON.
 */
export function parsePastedServers(text: string): unknown {
  // Instructions often show a member alone, for people to put it among others.
  const isMember = text.trimStart().startsWith('"');
  return JSON.parse(isMember ? `{${text.replace(/,\s*$/, '')}}` : text);
}

/**
 * The same text as it is understood. As it was copied, it may hold more than one sees at first, and
 * of two servers with one name only the last counts.
 */
export function tidyPastedServers(text: string): string {
  try {
    return JSON.stringify(parsePastedServers(text), null, 2);
  } catch {
    return text;
  }
}
