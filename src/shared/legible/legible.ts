/** More blank lines or blanks than this in a row could move what follows out of sight. */
const MAX_BLANK_LINES = 3;
const MAX_BLANKS = 100;

/**
 * Characters that are not seen themselves, and those that change the order of others. Joiners and
 * the like are a part of many scripts and pictures, but mean nothing behind plain letters.
 */
const HIDDEN =
  /(?![\t\n])(?!(?<=\P{ASCII})(?:\u200c|\u200d|\ufe0e|\ufe0f))[\p{Cc}\p{Cf}\p{Cs}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}]/gu;

const BLANKS = new RegExp(`[^\\S\\n]{${MAX_BLANKS + 1},}`, 'g');
const BLANK_LINES = new RegExp(`(?<=^|\\n)(?:[^\\S\\n]*\\n){${MAX_BLANK_LINES + 1},}`, 'g');

function escaped(sign: string): string {
  const code = (sign.codePointAt(0) ?? 0).toString(16);
  return code.length > 4 ? `\\u{${code}}` : `\\u${code.padStart(4, '0')}`;
}

/**
 * A text of the agent as it must be shown to somebody who decides by it: nothing in it can hide
 * another part, or put it in another place. What is legible already stays as it is.
 */
export function legible(text: string): string {
  return (
    text
      .replaceAll('\r\n', '\n')
      .replace(HIDDEN, escaped)
      // A braille sign without dots looks empty, yet counts as a sign.
      .replaceAll('\u2800', escaped)
      .replace(BLANK_LINES, (lines) => `[${lines.split('\n').length - 1} empty lines]\n`)
      .replace(BLANKS, (blanks) => ` [${blanks.length} blanks] `)
  );
}

/**
 * The same for a name or a path, which stays on one line. Letters that are written from right to
 * left still turn what stands beside them: put the name into a `<bdi>` of its own.
 */
export const legibleName = (name: string) => legible(name.replace(/[\r\n\t]/g, escaped));
