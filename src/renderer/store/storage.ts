/**
 * The page's own storage. A browser may refuse it at any time: what is kept there is a convenience,
 * so reading then finds nothing and writing does nothing.
 */
function storage(): Storage | undefined {
  try {
    return globalThis.localStorage;
  } catch {
    return undefined;
  }
}

/** The stored value as JSON tells it; nothing when there is none that can be read. */
export function readStored(key: string): unknown {
  try {
    const text = storage()?.getItem(key);
    return text ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}

/** Without a value, the key is removed. */
export function writeStored(key: string, value: unknown): void {
  try {
    if (value === undefined) storage()?.removeItem(key);
    else storage()?.setItem(key, JSON.stringify(value));
  } catch {
    // Full, or refused.
  }
}
