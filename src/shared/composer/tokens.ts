/** The command or file path in which the caret stands. */
export interface ComposerToken {
  mode: 'slash' | 'file';
  /** The typed part of the token, up to the caret. */
  query: string;
  /** The span that a choice replaces, in UTF-16 units. */
  tokenStart: number;
  tokenEnd: number;
}

const TOKEN_WHITESPACE = ' \t\n\r';
/** Characters that may stand before the "@" of a mention. */
const TOKEN_DELIMITERS = `${TOKEN_WHITESPACE}"'=`;

/** How far the text runs back from `end` without one of the characters. */
function startOfRun(text: string, end: number, stops: string): number {
  let start = end;
  while (start > 0 && !stops.includes(text.charAt(start - 1))) start -= 1;
  return start;
}

function startsAtTokenBoundary(text: string, index: number): boolean {
  return index <= 0 || TOKEN_DELIMITERS.includes(text.charAt(index - 1));
}

function slashToken(text: string, caret: number): ComposerToken | undefined {
  const start = startOfRun(text, caret, TOKEN_WHITESPACE);
  if (text[start] !== '/' || caret === start) return undefined;
  const length = text.slice(caret).search(/[ \t\n\r]/);
  const wordEnd = length < 0 ? text.length : caret + length;
  // A command at the very start takes the rest of its word as what it is given.
  const tokenEnd = start === 0 ? caret : wordEnd;
  return { mode: 'slash', query: text.slice(start + 1, caret), tokenStart: start, tokenEnd };
}

/** A path with blanks stands behind a quotation mark, which is still open. */
function quotedFileToken(text: string, caret: number): ComposerToken | undefined {
  const start = startOfRun(text, caret, '"\n');
  const tokenStart = start - 2;
  if (text.slice(Math.max(tokenStart, 0), start) !== '@"') return undefined;
  if (!startsAtTokenBoundary(text, tokenStart)) return undefined;
  return { mode: 'file', query: text.slice(start, caret), tokenStart, tokenEnd: caret };
}

function fileToken(text: string, caret: number): ComposerToken | undefined {
  const start = startOfRun(text, caret, TOKEN_DELIMITERS);
  if (caret === start || text[start] !== '@') return undefined;
  return { mode: 'file', query: text.slice(start + 1, caret), tokenStart: start, tokenEnd: caret };
}

export function parseComposerToken(text: string, caret: number): ComposerToken | undefined {
  if (caret < 0 || caret > text.length) return undefined;
  return slashToken(text, caret) ?? quotedFileToken(text, caret) ?? fileToken(text, caret);
}

/** The draft with the chosen text in the token's place, and where the caret then stands. */
export function replaceComposerToken(
  text: string,
  { tokenStart, tokenEnd }: Pick<ComposerToken, 'tokenStart' | 'tokenEnd'>,
  inserted: string,
): { value: string; cursor: number } {
  return {
    value: text.slice(0, tokenStart) + inserted + text.slice(tokenEnd),
    cursor: tokenStart + inserted.length,
  };
}
