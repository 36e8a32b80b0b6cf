import { isShallow } from './levels.ts';

export { cutLevels, isShallow } from './levels.ts';

export type Json = null | boolean | number | string | Json[] | { [key: string]: Json };

export type JsonRecord = Record<string, unknown>;

/** The value itself when it is an object that is neither null nor a list. */
export function record(value: unknown): JsonRecord | undefined {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
    ? (value as JsonRecord)
    : undefined;
}

/** The value itself when it is a list; an empty one otherwise. */
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** The objects in a list; none when the value is no list. */
export function recordsOf(value: unknown): JsonRecord[] {
  return listOf(value)
    .map(record)
    .filter((entry) => entry !== undefined);
}

/** The text itself; another one for anything that is no text. */
export const textOf = (value: unknown, otherwise = ''): string =>
  typeof value === 'string' ? value : otherwise;

/** The text itself; nothing for anything that is no text. */
export const optionalText = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : undefined;

/** The text itself; nothing for an empty one and for anything that is no text. */
export const filledText = (value: unknown): string | undefined => optionalText(value) || undefined;

/**
 * A text, number or the like as `String` writes it, and a list of them; another text for anything else.
 * Strangers put a thousand lists into each other, and `String` copies all that is in them once for each.
 */
export function stringOf(value: unknown, otherwise = ''): string {
  if (Array.isArray(value)) {
    return value.map((member) => (Array.isArray(member) ? '' : stringOf(member))).join();
  }
  return typeof value === 'object' || value === undefined ? otherwise : String(value);
}

/** The trimmed text, or nothing for a blank one and for anything that is no text. */
export function trimmed(value: unknown): string | undefined {
  return typeof value === 'string' ? value.trim() || undefined : undefined;
}

/** Indentation can make the text of a deeper value a thousand times as long. */
const MAX_INDENTED_LEVELS = 20;

/** A value as JSON, with a line for each of its members. */
export const readableJson = (value: unknown): string =>
  JSON.stringify(value, null, isShallow(value, MAX_INDENTED_LEVELS) ? 2 : 0) ?? '';

/** Text as it is, anything else as readable JSON. */
export function valueAsText(value: unknown): string {
  if (typeof value === 'string') return value;
  try {
    return readableJson(value);
  } catch {
    return stringOf(value);
  }
}

/**
 * As much of the text's start or end as fits into the limit (in units of `length`). It never ends in
 * half a character: model services refuse a request with half an emoji in it.
 */
export function cutText(text: string, limit: number, keep: 'start' | 'end' = 'start'): string {
  if (text.length <= limit) return text;
  const at = keep === 'start' ? Math.max(0, limit) : text.length - Math.max(0, limit);
  // Only a character that takes two units is above U+FFFF when it is read from its first one.
  const parts = at > 0 && (text.codePointAt(at - 1) ?? 0) > 0xffff;
  return keep === 'start' ? text.slice(0, parts ? at - 1 : at) : text.slice(parts ? at + 1 : at);
}

const HTML_ESCAPES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/** The text as it stands in HTML, also within an attribute. */
export const escapeHtml = (text: string): string =>
  text.replace(/[&<>"']/g, (sign) => HTML_ESCAPES[sign] ?? sign);

/** A text without the mark that some programs on Windows put at the beginning of a file. */
export const withoutMark = (text: string): string => text.replace(/^\uFEFF/, '');

/**
 * A text without a row of certain characters at its end. An expression such as `/\/+$/` takes minutes
 * where a long row of them stands before something else.
 */
export function withoutEnd(text: string, characters: string): string {
  let end = text.length;
  while (end > 0 && characters.includes(text.charAt(end - 1))) end -= 1;
  return text.slice(0, end);
}

/** The size that each of several may have, so that together they take no more than `room`. */
export function fairPart(sizes: readonly number[], room: number): number {
  let left = room;
  for (const [index, size] of sizes.toSorted((one, other) => one - other).entries()) {
    const part = Math.floor(left / (sizes.length - index));
    if (size > part) return part;
    left -= size;
  }
  return room;
}
