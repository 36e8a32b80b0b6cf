import { cutText, textOf } from '#shared/values';
import { invalid } from './api-error.ts';

/** No system knows longer paths. */
export const MAX_PATH_LENGTH = 4096;

/** Longest name of anything of a plugin: more than a list can show. */
export const MAX_LABEL_LENGTH = 500;

/**
 * What a plugin calls something, as far as it can be read. A copy: a mere piece of a text would keep all
 * of it in memory.
 */
export const shortText = (value: unknown): string =>
  JSON.parse(JSON.stringify(cutText(textOf(value), MAX_LABEL_LENGTH)));

/** An argument that has to be text. */
export function requireText(value: unknown, name: string): string {
  if (typeof value === 'string') return value;
  throw invalid(`${name} must be a string`);
}

export function requirePath(value: unknown): string {
  const path = requireText(value, 'path');
  if (path.length <= MAX_PATH_LENGTH) return path;
  throw invalid('path is too long');
}
