import { CodedError } from '#shared/errors';

/** The error for a plugin that asks for something that it can't have. */
export const apiError = (code: string, message: string) => new CodedError(code, message);

export const invalid = (message: string) => apiError('INVALID_ARGUMENT', message);
export const denied = (message: string) => apiError('PERMISSION_DENIED', message);
export const notFound = (message: string) => apiError('NOT_FOUND', message);

/** No system knows longer paths. */
export const LONGEST_PATH = 4096;

export function pathOf(value: unknown): string {
  const path = textOf(value, 'path');
  if (path.length <= LONGEST_PATH) return path;
  throw invalid('path is too long');
}

/** An argument that has to be text. */
export function textOf(value: unknown, name: string): string {
  if (typeof value === 'string') return value;
  throw invalid(`${name} must be a string`);
}
