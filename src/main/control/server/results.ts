import { messageOf, stableCode } from '#shared/errors';
import { record } from '#shared/values';

/** Longest result that is passed on whole, in UTF-16 units of its JSON. */
const MAX_RESULT_CHARS = 512 * 1024;

/** A value with its JSON; its text takes its place where it has none. */
function withJson(value: unknown): [value: unknown, json: string] {
  try {
    const json: string | undefined = JSON.stringify(value ?? null);
    if (json !== undefined) return [value, json];
  } catch {
    // JSON can't hold the value, for example because it refers to itself.
  }
  const asText = { value: String(value) };
  return [asText, JSON.stringify(asText)];
}

/** A result with its JSON. One that is too long gives its beginning. */
function boundMcpResult(given: unknown): [value: unknown, json: string] {
  const [value, json] = withJson(given);
  if (json.length <= MAX_RESULT_CHARS) return [value, json];
  const preview = json.slice(0, MAX_RESULT_CHARS);
  return withJson({ truncated: true, reason: 'MCP_RESULT_LIMIT', preview });
}

/** A tool's result for the client. */
export function toolResult(given: unknown, isError = false) {
  const [value, text] = boundMcpResult(given);
  return {
    content: [{ type: 'text', text }],
    // Clients refuse all else here.
    ...(record(value) && { structuredContent: value }),
    ...(isError && { isError }),
  };
}

/** The part of a failure that a client learns. */
export function errorInfo(error: unknown) {
  const fields = record(error);
  const details = record(fields?.data)?.details;
  return {
    code: String(stableCode(error) ?? fields?.code ?? 'INTERNAL'),
    message: messageOf(error) || 'operation failed',
    ...(details !== undefined && { details }),
  };
}
