import { isRefusedByProxy, PROXY_REFUSED } from '#shared/network';
import { record, trimmed } from '#shared/values';

/** Finds the cause of a failed request: the client's own error only says that it failed. */
export function reasonOf(error: unknown): string {
  if (isRefusedByProxy(error)) return PROXY_REFUSED;
  const { cause, message, code } = record(error) ?? {};
  return cause ? reasonOf(cause) : (trimmed(message) ?? trimmed(code) ?? String(error));
}
