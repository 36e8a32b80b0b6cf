/** A file of a draft. Its token, when it has one, stands for it in the text. */
export interface FileToken {
  path: string;
  token?: string;
}

/**
 * How a draft mentions a path. A folder stays open at its end, so that the picker goes on inside
 * it.
 */
export function formatFileInsert(path: string, kind: 'file' | 'dir' = 'file'): string {
  const quote = /\s/.test(path) ? '"' : '';
  return kind === 'dir' ? `@${quote}${path}/` : `@${quote}${path}${quote} `;
}

export function isAbsolutePath(path: string): boolean {
  return /^(?:\/|[a-z]:[\\/]|\\\\)/i.test(path);
}

/** The mark before the name of a file that was copied into the folder of its session. */
const COPY_MARK = /^pasted-[\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12}-(?=.)/;

/** The last part of a name or, without one, of the path. */
export function fileReferenceName(path: string, name?: string): string {
  const full = name?.trim() || path;
  return full.split(/[\\/]/).findLast(Boolean)?.replace(COPY_MARK, '') ?? full;
}

/**
 * A mention with a path, as `formatFileInsert` writes it; names of packages look much the same. Paths
 * have a greatest length here, so that a long line without blanks takes no more than a moment.
 */
const PATH_MENTION =
  /(?<!\w)@(?:"([^"\n]+)"|((?:\w:)?[\\/]\S+|[^\s\\/]{1,255}[\\/]\S{0,4000}\.\w+))/g;

/** The text with something else in the places of its mentions. */
export function replaceMentions(
  text: string,
  replacement: (path: string, mention: string) => string,
): string {
  return text.replace(PATH_MENTION, (mention, quoted?: string, plain?: string) =>
    replacement(quoted ?? plain ?? '', mention),
  );
}

/** A prompt's words, with the names of its files instead of their paths. */
export const withFileNames = (text: string): string =>
  replaceMentions(text, (path) => fileReferenceName(path));

const tokensOf = (references: readonly FileToken[]) =>
  references
    .map(({ token }) => token?.trim() ?? '')
    .filter(Boolean)
    .sort((left, right) => right.length - left.length);

/** The text cut at its tokens: plain text and token in turn, plain text first and last. */
function splitAtTokens(text: string, references: readonly FileToken[]): string[] {
  const tokens = tokensOf(references).map((token) => token.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'));
  return tokens.length > 0 ? text.split(new RegExp(`(${tokens.join('|')})`)) : [text];
}

const isPlain = (_: string, index: number) => index % 2 === 0;

export function stripFileTokens(text: string, references: readonly FileToken[]): string {
  return splitAtTokens(text, references).filter(isPlain).join('');
}

/** A mention right after one of them would be read as the end of a word or path. */
const JOINS_MENTION = /[\p{L}\p{Nd}_@+.\-/\\~]$/u;

/** The text with a mention in the place of every token, parted by blanks from the words around it. */
export function expandFileTokens(text: string, references: readonly FileToken[]): string {
  let expanded = text;
  for (const { path, token } of references) {
    const chip = token?.trim();
    if (!chip) continue;
    const mention = formatFileInsert(path).trimEnd();
    expanded = expanded.replaceAll(chip, (_, start: number, whole: string) => {
      const before = JOINS_MENTION.test(whole.slice(0, start)) ? ' ' : '';
      const after = /\S/.test(whole.charAt(start + chip.length)) ? ' ' : '';
      return before + mention + after;
    });
  }
  return expanded.trim();
}

/** The prompt that mentions every file: in the text where it has a token, below it otherwise. */
export function composeFallbackPromptPaths(text: string, references: readonly FileToken[]): string {
  const others = references
    .filter(({ token }) => !token?.trim())
    .map(({ path }) => formatFileInsert(path));
  return [expandFileTokens(text, references), others.join('').trim()].filter(Boolean).join('\n');
}

/** Puts a draft's tokens back into a new wording, each about where it stood. */
export function reinsertFileTokens(
  sourceDraft: string,
  editedText: string,
  references: readonly FileToken[],
): string {
  const pieces = splitAtTokens(sourceDraft, references);
  if (pieces.length === 1) return editedText;
  const characters = [...stripFileTokens(editedText, references)];
  const sourceLength = [...pieces.filter(isPlain).join('')].length;

  let result = '';
  let passed = 0;
  let placed = 0;
  for (const [index, piece] of pieces.entries()) {
    if (isPlain(piece, index)) {
      passed += [...piece].length;
      continue;
    }
    const place = sourceLength && Math.round((passed * characters.length) / sourceLength);
    result += characters.slice(placed, place).join('') + piece;
    placed = place;
  }
  return result + characters.slice(placed).join('');
}
