import { record, trimmed } from '#shared/values';

/** What stopped a request: the client's own error only says that it failed. */
export function reasonOf(error: unknown): string {
  const { cause, message, code } = record(error) ?? {};
  return cause ? reasonOf(cause) : (trimmed(message) ?? trimmed(code) ?? String(error));
}
