import { record } from '#shared/values';

/** Why something failed, as the page learns it. */
export interface AppError {
  code: string;
  message: string;
  /** True when the same request may succeed later. */
  retriable?: boolean;
  /** Further facts, attached where the failure was raised. */
  details?: unknown;
}

/**
 * A failure with a stable code. Callers compare `errorCode`, never the message; `data` travels
 * with the error to whoever shows it, and its `retriable: true` says that the same request may
 * succeed later.
 */
export class CodedError extends Error {
  /** The number of a JSON-RPC error, on errors that came from or go to a child process. */
  code?: number;
  readonly errorCode: string | undefined;
  readonly data?: unknown;

  constructor(errorCode: string | undefined, message: string, data?: unknown) {
    super(message);
    this.name = 'CodedError';
    this.errorCode = errorCode;
    this.data = data;
  }
}

/** The code of an error or of a JSON-RPC error object: the one inside `data` wins. */
export function stableCode(error: unknown): string | undefined {
  const fields = record(error);
  const inner = record(fields?.data)?.errorCode;
  if (typeof inner === 'string') return inner;
  return typeof fields?.errorCode === 'string' ? fields.errorCode : undefined;
}

/** The message of a failure, in the words of the code that raised it. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** Whether a machine had no room left to write down what it should. */
export const isStoreFull = (message: string): boolean =>
  /database or disk is full|ENOSPC/.test(message);

/** `messageOf`, short enough for a list or a dialog. */
export function describeError(error: unknown): string {
  return messageOf(error).slice(0, 300);
}

/**
 * `messageOf`, with the file and line below a folder where it went wrong. `folder` ends with a
 * separator.
 */
export function locatedMessage(error: unknown, folder: string): string {
  const message = messageOf(error).replaceAll(folder, '').replace(/\s+/g, ' ');
  const stack = error instanceof Error ? (error.stack ?? '') : '';
  // On Windows, a stack has other slashes than a path.
  const slashed = (text: string) => text.replaceAll('\\', '/');
  const [, afterFolder = ''] = slashed(stack).split(slashed(folder));
  const place = /^[^\n()]+?:\d+/.exec(afterFolder)?.[0];
  return !place || slashed(message).includes(place) ? message : `${message} (${place})`;
}
