/** Something that a sheet makes the browser fetch. */
export interface CssReference {
  /** The address's place in the sheet, with its quotes and its `url()`. */
  start: number;
  end: number;
  /** The address, without quotes and escapes. */
  target: string;
  /** A text alone, as `image-set()` takes it. */
  isBare: boolean;
}

export interface CssScan {
  /** All but comments and texts, as the browser reads it: without escapes. */
  code: string;
  references: CssReference[];
  /** Set where a `url()` breaks off. Nothing behind it was read. */
  isMalformed: boolean;
}

/** A hexadecimal escape takes the blank behind it along, also where that is a line break. */
const ESCAPE = String.raw`\\(?:[\da-f]{1,6}(?:\r\n|[ \t\r\n])?|[^\r\n\da-f])`;
const textIn = (quote: string) =>
  String.raw`${quote}(?:${ESCAPE}|\\(?:\r\n|[\r\n])|[^${quote}\\\r\n])*${quote}?`;

const BLANK = /[ \t\r\n]*/y;
const COMMENT = /\/\*.*?(?:\*\/|$)/sy;
const TEXT = new RegExp(`${textIn('"')}|${textIn("'")}`, 'iy');
/** With "#" or "@" it is a colour or a rule, and no function, whatever follows. */
const NAME = new RegExp(`[#@]?(?:${ESCAPE}|[-\\w\\u0080-\\uffff])+`, 'iy');
const BARE_URL = new RegExp(`(?:${ESCAPE}|[^"'()\\\\\\0- \\x7f])*`, 'iy');

export function decodeCssEscapes(css: string): string {
  return css.replace(new RegExp(ESCAPE, 'gi'), (written) => {
    const digits = /^\\([\da-f]+)/i.exec(written)?.[1];
    if (digits === undefined) return written.slice(1);
    const code = Number.parseInt(digits, 16);
    const isCharacter = code > 0 && code <= 0x10ffff && (code < 0xd800 || code > 0xdfff);
    return String.fromCodePoint(isCharacter ? code : 0xfffd);
  });
}

const decodeText = (text: string) =>
  decodeCssEscapes(text.slice(1, -1).replace(/(\\[^\r\n])|\\(?:\r\n|[\r\n])/g, '$1'));

/** In these, a text is an address. */
const FETCHES = /(?:^|[^\0-\x7f])(?:(?:-webkit-)?image-set|image|src)$/;
/**
 * Functions that may stand inside `image-set()` and the like. Any other, such as `var()`, could
 * bring an address from elsewhere.
 */
const HARMLESS = /^(?:type|calc|rgba?|hsla?|(?:repeating-)?(?:linear|radial|conic)-gradient|)$/;

/**
 * Reads a sheet as browsers do, so that nothing is taken for a text or a comment that they would act
 * on: a text ends at the line's end, and a name may be written with escapes.
 */
export function scanCss(source: string): CssScan {
  // These are what browsers replace first. The length stays, and so do all places.
  const css = source.replaceAll('\f', '\n').replaceAll('\0', '\ufffd');
  const references: CssReference[] = [];
  /** The open brackets, by the name of their function. */
  const open: string[] = [];
  let fetching: number | undefined;
  let code = '';
  let at = 0;

  const take = (pattern: RegExp): string => {
    pattern.lastIndex = at;
    const found = pattern.exec(css)?.[0] ?? '';
    at += found.length;
    return found;
  };

  /** Reads on behind "url(". */
  function takeUrl(start: number): boolean {
    take(BLANK);
    const text = take(TEXT);
    const isClosed = text === '' || /^(["']).*\1$/s.test(text.replace(/\\./gs, ''));
    const target = text === '' ? decodeCssEscapes(take(BARE_URL)) : decodeText(text);
    take(BLANK);
    // A quote or a bracket in an address has to be written in percent.
    if (!isClosed || css.charAt(at) !== ')' || /["')]/.test(target)) return false;
    at++;
    references.push({ start, end: at, target, isBare: false });
    code += `${target})`;
    return true;
  }

  while (at < css.length) {
    const start = at;
    if (take(COMMENT)) {
      code += ' ';
      continue;
    }
    const text = take(TEXT);
    if (text) {
      code += ' ';
      if (fetching !== undefined && open.at(-1) !== 'type') {
        references.push({ start, end: at, target: decodeText(text), isBare: true });
      }
      continue;
    }
    const name = decodeCssEscapes(take(NAME)).toLowerCase();
    const next = css.charAt(at);
    code += name;
    if (name && next !== '(') continue;
    at++;
    code += next;
    if (/(?:^|[^\0-\x7f])url$/.test(name)) {
      // Browsers differ on which foreign characters belong to a name.
      if (name !== 'url' || !takeUrl(start)) return { code, references, isMalformed: true };
    } else if (next === '(') {
      if (fetching !== undefined && !HARMLESS.test(name) && !FETCHES.test(name)) {
        references.push({ start, end: at, target: `${name}()`, isBare: true });
      }
      if (FETCHES.test(name)) fetching ??= open.length;
      open.push(name);
    } else if (next === ')') {
      open.pop();
      if (fetching !== undefined && open.length <= fetching) fetching = undefined;
    }
  }
  return { code, references, isMalformed: false };
}
