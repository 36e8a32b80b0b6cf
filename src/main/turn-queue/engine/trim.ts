/** Keeps a map at its size: the oldest entries that are over go first. */
export function trimLog<Value>(
  entries: Map<string, Value>,
  size: number,
  isOver: (value: Value) => boolean,
): void {
  for (const [key, value] of entries) {
    if (entries.size <= size) return;
    if (isOver(value)) entries.delete(key);
  }
}
