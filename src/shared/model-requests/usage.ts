import type { TokenUsage } from '#shared/chat';
import { record } from '#shared/values';
import type { RequestFormat } from './question.ts';

/** No reply costs more than this; a larger count is no count. */
const MAX_TOKENS = 1_000_000_000;

function tokenCount(value: unknown): number {
  const isCount = typeof value === 'number' && value >= 0 && value <= MAX_TOKENS;
  return isCount ? Math.round(value) : 0;
}

/** The counts of a request and its reply, each with what it holds of the counts behind it. */
interface Counts {
  request: number;
  cacheRead: number;
  cacheWrite: number;
  reply: number;
  reasoning: number;
}

const READERS: Record<RequestFormat, (reported: unknown) => Counts> = {
  chat_completions(reported) {
    const usage = record(reported);
    return {
      request: tokenCount(usage?.prompt_tokens),
      cacheRead: tokenCount(record(usage?.prompt_tokens_details)?.cached_tokens),
      cacheWrite: 0,
      reply: tokenCount(usage?.completion_tokens),
      reasoning: tokenCount(record(usage?.completion_tokens_details)?.reasoning_tokens),
    };
  },
  responses(reported) {
    const usage = record(reported);
    const request = record(usage?.input_tokens_details);
    return {
      request: tokenCount(usage?.input_tokens),
      cacheRead: tokenCount(request?.cached_tokens),
      cacheWrite: tokenCount(request?.cache_write_tokens),
      reply: tokenCount(usage?.output_tokens),
      reasoning: tokenCount(record(usage?.output_tokens_details)?.reasoning_tokens),
    };
  },
  anthropic_messages(reported) {
    const usage = record(reported);
    const cacheRead = tokenCount(usage?.cache_read_input_tokens);
    const cacheWrite = tokenCount(usage?.cache_creation_input_tokens);
    return {
      request: tokenCount(usage?.input_tokens) + cacheRead + cacheWrite,
      cacheRead,
      cacheWrite,
      reply: tokenCount(usage?.output_tokens),
      reasoning: tokenCount(record(usage?.output_tokens_details)?.thinking_tokens),
    };
  },
};

/**
 * The token counts of a reply as the rest of the product adds them up: no token stands in two of
 * them. Endpoints report what they like, and nothing is known without the size of the request.
 */
export function usageOf(format: RequestFormat, reported: unknown): TokenUsage | undefined {
  const { request, cacheRead, cacheWrite, reply, reasoning } = READERS[format](reported);
  if (!request) return undefined;
  return {
    inputTokens: Math.max(0, request - cacheRead - cacheWrite),
    outputTokens: Math.max(0, reply - reasoning),
    totalTokens: request + reply,
    ...(cacheRead ? { cacheReadTokens: cacheRead } : {}),
    ...(cacheWrite ? { cacheWriteTokens: cacheWrite } : {}),
    ...(reasoning ? { reasoningTokens: reasoning } : {}),
  };
}
