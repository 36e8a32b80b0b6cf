import type { JsonRecord } from '#shared/values';

/** A failure whose code is found by plugins as well as by the window. */
export function failure(code: string, message: string): Error {
  return Object.assign(new Error(message), { code, errorCode: code });
}

/** The trimmed text of a member. An absent one is refused only by `requiredText`. */
export function optionalText(data: JsonRecord, key: string): string | undefined {
  return data[key] === undefined ? undefined : requiredText(data, key);
}

export function requiredText(data: JsonRecord, key: string): string {
  const value = data[key];
  const text = typeof value === 'string' ? value.trim() : '';
  if (!text) throw failure('INVALID_ARGUMENT', `${key} must be a nonempty string`);
  return text;
}

export function messageKind(value: unknown): 'task' | 'message' {
  if (value === undefined) return 'message';
  if (value === 'task' || value === 'message') return value;
  throw failure('INVALID_ARGUMENT', 'kind must be task or message');
}

export function optionalFlag(data: JsonRecord, key: string): boolean | undefined {
  const value = data[key];
  if (value === undefined || typeof value === 'boolean') return value;
  throw failure('INVALID_ARGUMENT', `${key} must be a boolean`);
}
