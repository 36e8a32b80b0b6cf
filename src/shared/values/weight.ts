/** What the parts of a message count. Texts and bytes count their length. */
export const WEIGHTS = { object: 64, place: 8 } as const;

/**
 * One message between two processes may carry this much: 32 MB of text or bytes, or half a million
 * objects. Who reads it would stand still for more.
 */
export const MAX_MESSAGE_WEIGHT = 32 * 1024 * 1024;

/**
 * Whether a value weighs more than a message may. What is held twice counts twice, as it does once
 * somebody writes it down; a circle weighs too much.
 */
export function isTooHeavy(content: unknown): boolean {
  let weight = 0;
  const waiting: unknown[] = [content];
  while (waiting.length > 0 && weight <= MAX_MESSAGE_WEIGHT) {
    const value = waiting.pop();
    weight += WEIGHTS.place;
    if (typeof value === 'string') weight += value.length;
    if (typeof value !== 'object' || value === null) continue;
    weight += WEIGHTS.object;
    if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) weight += value.byteLength;
    else if (value instanceof Map) for (const [key, part] of value) waiting.push(key, part);
    else if (value instanceof Set) for (const part of value) waiting.push(part);
    else if (Array.isArray(value)) {
      // A list of empty places is short on its way, and as long as any other once it is there.
      weight += WEIGHTS.place * value.length;
      if (weight <= MAX_MESSAGE_WEIGHT) for (const part of value) waiting.push(part);
    } else for (const key in value) waiting.push(key, (value as Record<string, unknown>)[key]);
  }
  return weight > MAX_MESSAGE_WEIGHT;
}
