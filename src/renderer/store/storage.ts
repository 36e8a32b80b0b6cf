/*
 * The page's own storage. A browser may refuse it at any time, and what is kept there is a
 * convenience: reading then finds nothing, and writing does nothing.
 */

export function readStoredText(key: string): string | undefined {
  try {
    return globalThis.localStorage?.getItem(key) || undefined;
  } catch {
    return undefined;
  }
}

/** Stores a text; without one, the key is removed. */
export function writeStoredText(key: string, text: string | undefined): void {
  try {
    if (text === undefined) globalThis.localStorage?.removeItem(key);
    else globalThis.localStorage?.setItem(key, text);
  } catch {
    // Full, or refused.
  }
}

/** The value that is stored as JSON; nothing for what cannot be read. */
export function readStored(key: string): unknown {
  try {
    return JSON.parse(readStoredText(key) ?? '');
  } catch {
    return undefined;
  }
}

export function writeStored(key: string, value: unknown): void {
  writeStoredText(key, value === undefined ? undefined : JSON.stringify(value));
}
