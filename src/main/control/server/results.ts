import { messageOf, stableCode } from '#shared/errors';
import { listOf, record } from '#shared/values';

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

/**
 * A chat with as many of its newest messages as there is room for: they are what somebody waits for who
 * follows a turn. Nothing when the last one is too long by itself, or it is no chat.
 */
function withNewest(value: unknown, length: number): object | undefined {
  const session = record(record(value)?.session);
  const messages = listOf(session?.messages);
  let excess = length - MAX_RESULT_CHARS;
  const start = messages.findIndex((message) => {
    if (excess <= 0) return true;
    excess -= JSON.stringify(message).length;
    return false;
  });
  if (!session || start < 0) return undefined;
  const messageStart = Number(session.messageStart) + start;
  const page = { messages: messages.slice(start), messageStart, hasMoreBefore: true };
  return { ...record(value), session: { ...session, ...page } };
}

/** A result with its JSON. One that is too long gives its beginning, and a chat its end. */
function boundMcpResult(given: unknown): [value: unknown, json: string] {
  const [value, json] = withJson(given);
  if (json.length <= MAX_RESULT_CHARS) return [value, json];
  const page = withNewest(value, json.length);
  if (page) return withJson(page);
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
