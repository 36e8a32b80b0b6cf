import { namedKey } from '#shared/keys';

const FIRST_FUNCTION_KEY = 0xffbe;

/** The symbols that the key may carry by itself; none for a key that no shortcut can use. */
export function symbolsOf(code: string): number[] {
  // Keyboards have a key for "=", for "+", or for both signs.
  if (code === 'Equal') return ['=', '+'].map((sign) => sign.charCodeAt(0));
  const [, letter, digit, functionKey] = /^(?:Key([A-Z])|Digit(\d)|F(\d+))$/.exec(code) ?? [];
  if (functionKey) return [FIRST_FUNCTION_KEY + Number(functionKey) - 1];
  // Signs count with the code of their character, as letters and digits do.
  const { sign, keysym } = namedKey(code) ?? {};
  const symbol = (letter?.toLowerCase() ?? digit ?? sign)?.charCodeAt(0) ?? keysym;
  return symbol === undefined ? [] : [symbol];
}
