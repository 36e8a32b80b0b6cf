import { invalid } from './api-error.ts';

/** No system knows longer paths. */
export const MAX_PATH_LENGTH = 4096;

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
