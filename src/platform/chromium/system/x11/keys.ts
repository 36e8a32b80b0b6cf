/** X11's numbers for keys that have no letter or sign of their own. */
const NAMED: Record<string, number> = {
  Backspace: 0xff08,
  Tab: 0xff09,
  Enter: 0xff0d,
  Home: 0xff50,
  ArrowLeft: 0xff51,
  ArrowUp: 0xff52,
  ArrowRight: 0xff53,
  ArrowDown: 0xff54,
  PageUp: 0xff55,
  PageDown: 0xff56,
  End: 0xff57,
  Insert: 0xff63,
  Delete: 0xffff,
};

/** Signs count with the code of their character, as letters and digits do. */
const SIGNS: Record<string, string> = {
  Space: ' ',
  Comma: ',',
  Period: '.',
  Minus: '-',
  Slash: '/',
  Backslash: '\\',
  Semicolon: ';',
  Quote: "'",
  BracketLeft: '[',
  BracketRight: ']',
  Backquote: '`',
};

const FIRST_FUNCTION_KEY = 0xffbe;

/** The symbols that the key may carry by itself; none for a key that no shortcut can use. */
export function symbolsOf(code: string): number[] {
  // Keyboards have a key for "=", for "+", or for both signs.
  if (code === 'Equal') return ['=', '+'].map((sign) => sign.charCodeAt(0));
  const [, letter, digit, functionKey] = /^(?:Key([A-Z])|Digit(\d)|F(\d+))$/.exec(code) ?? [];
  if (functionKey) return [FIRST_FUNCTION_KEY + Number(functionKey) - 1];
  const symbol = (letter?.toLowerCase() ?? digit ?? SIGNS[code])?.charCodeAt(0) ?? NAMED[code];
  return symbol === undefined ? [] : [symbol];
}
