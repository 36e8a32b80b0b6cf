type NamedKey = {
  /** Its name in accelerators, if that is not its sign or else its own. */
  accelerator?: string;
  /** The caption on the key, if it is neither its sign nor its own name. */
  caption?: string;
} & (
  | { /** The character that it types. */ sign: string; keysym?: undefined }
  | { /** X11's number for a key that types none. */ keysym: number; sign?: undefined }
);

/**
 * The keys that are neither a letter, a digit nor F1 to F12, by the names that bindings and keyboard
 * events have for them.
 */
const NAMED_KEYS: Record<string, NamedKey> = {
  Escape: { keysym: 0xff1b },
  Enter: { keysym: 0xff0d, accelerator: 'Return' },
  Space: { sign: ' ', accelerator: 'Space', caption: 'Space' },
  Tab: { keysym: 0xff09 },
  Backspace: { keysym: 0xff08 },
  Delete: { keysym: 0xffff },
  Insert: { keysym: 0xff63 },
  Home: { keysym: 0xff50 },
  End: { keysym: 0xff57 },
  PageUp: { keysym: 0xff55 },
  PageDown: { keysym: 0xff56 },
  ArrowUp: { keysym: 0xff52, accelerator: 'Up', caption: '↑' },
  ArrowDown: { keysym: 0xff54, accelerator: 'Down', caption: '↓' },
  ArrowLeft: { keysym: 0xff51, accelerator: 'Left', caption: '←' },
  ArrowRight: { keysym: 0xff53, accelerator: 'Right', caption: '→' },
  Comma: { sign: ',' },
  Period: { sign: '.' },
  // Accelerators name it by its shifted sign, and write that out: a "+" stands between their keys.
  Equal: { sign: '=', accelerator: 'Plus' },
  Minus: { sign: '-' },
  Slash: { sign: '/' },
  Backslash: { sign: '\\' },
  Semicolon: { sign: ';' },
  Quote: { sign: "'" },
  BracketLeft: { sign: '[' },
  BracketRight: { sign: ']' },
  Backquote: { sign: '`' },
};

export const namedKey = (name: string): NamedKey | undefined =>
  Object.hasOwn(NAMED_KEYS, name) ? NAMED_KEYS[name] : undefined;

export const acceleratorKey = (name: string): string =>
  namedKey(name)?.accelerator ?? namedKey(name)?.sign ?? name;

export const keyCaption = (name: string): string =>
  namedKey(name)?.caption ?? namedKey(name)?.sign ?? name;

const byAccelerator = new Map(Object.keys(NAMED_KEYS).map((name) => [acceleratorKey(name), name]));

/** The keys that type a sign. "+" shares one with "=". */
export const KEYS_BY_SIGN: ReadonlyMap<string, string> = new Map([
  ['+', 'Equal'],
  ...Object.entries(NAMED_KEYS).flatMap(([name, { sign }]) =>
    sign ? [[sign, name] as const] : [],
  ),
]);

/** The key that an accelerator means; any other name stays as it is. */
export const keyOfAccelerator = (text: string): string => byAccelerator.get(text) ?? text;

/** The key that types a character; any other text stays as it is. */
export const keyOfCharacter = (text: string): string => KEYS_BY_SIGN.get(text) ?? text;
