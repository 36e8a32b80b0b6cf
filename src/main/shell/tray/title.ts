/** How many columns of a menu a session's title may take. Letters of East Asia take two. */
const TRAY_SESSION_TITLE_COLUMNS = 32;
const EMOJI_VARIATION_SELECTOR = '\u{FE0F}';

/** Joiners, and marks over or under a letter. */
const ZERO_WIDTH_CODE_POINT = /^[\u200B-\u200D\u2060\p{Mn}]$/u;
const WIDE_CODE_POINT =
  /^[\u1100-\u115F\u2329\u232A\u2E80-\u303E\u3041-\u33FF\u3400-\u4DBF\u4E00-\u9FFF\uA000-\uA4CF\uA960-\uA97F\uAC00-\uD7A3\uF900-\uFAFF\uFE10-\uFE19\uFE30-\uFE6F\uFF00-\uFF60\uFFE0-\uFFE6\u{1B000}\u{1B001}\u{1F000}-\u{1FAFF}\u{20000}-\u{3FFFD}\p{Emoji_Presentation}]$/u;
/** Joiners that have lost what they join. */
const DANGLING_TAIL = /[\u200B-\u200D\u2060]+$/u;

/** Control characters would break the line of a menu. Other kinds of white space are in "\s". */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what has to go.
const BREAKS_AND_SPACES = /[\u0000-\u001F\u007F-\u009F\s]+/gu;

function characterColumns(character: string, next: string | undefined): number {
  if (ZERO_WIDTH_CODE_POINT.test(character)) return 0;
  return next === EMOJI_VARIATION_SELECTOR || WIDE_CODE_POINT.test(character) ? 2 : 1;
}

/** A session's title on one short line; `fallback` for a blank one. */
export function traySessionTitle(title: string, fallback: string): string {
  const text = title.replace(BREAKS_AND_SPACES, ' ').trim() || fallback;
  const characters = [...text];
  const columns = characters.map((character, index) =>
    characterColumns(character, characters[index + 1]),
  );
  const width = columns.reduce((total, one) => total + one, 0);
  if (width <= TRAY_SESSION_TITLE_COLUMNS) return text;

  // The last column is for the "…".
  let taken = 0;
  const end = columns.findIndex((one) => {
    taken += one;
    return taken > TRAY_SESSION_TITLE_COLUMNS - 1;
  });
  return `${characters.slice(0, end).join('').replace(DANGLING_TAIL, '').trimEnd()}…`;
}
