import { APP_NAME, APP_VERSION } from '#shared/app';
import type { SessionThinkingLevel, TokenUsage } from '#shared/chat';
import type { LaunchProvider } from '#shared/sidecar';
import { record } from '#shared/values';
import type { ModelFailure } from './failure.ts';

/** How the client of an endpoint is set up, whichever process sends the request. */
export function clientOptions({
  apiKey,
  baseUrl,
  headers,
}: Pick<LaunchProvider, 'apiKey' | 'baseUrl' | 'headers'>) {
  return {
    apiKey: apiKey || 'none',
    baseURL: baseUrl,
    organization: null,
    project: null,
    defaultHeaders: { 'User-Agent': `${APP_NAME}/${APP_VERSION}`, ...headers },
    maxRetries: 0,
    logLevel: 'off',
    // The conversation and the key are for this address and no other. With "error" in place of
    // "manual", Node.js before 24 can no longer stop an answer that it has read for a while.
    fetchOptions: { redirect: 'manual' },
  } as const;
}

/** How hard the model shall think, in the words of the wire; nothing leaves it to the model. */
function reasoningEffort(
  level: SessionThinkingLevel,
  { supportsReasoning }: Pick<LaunchProvider, 'supportsReasoning'>,
) {
  // The client's types have not heard of the highest level yet.
  type Known = Exclude<SessionThinkingLevel, 'ultra' | 'off' | 'omit'>;
  if (!supportsReasoning || level === 'omit') return undefined;
  // The wire knows "none" for a model that can do without thinking.
  return level === 'off' ? 'none' : (level as Known);
}

/** What a request says of its model, and of how that shall answer. */
export function modelMembers(
  provider: Pick<LaunchProvider, 'modelId' | 'supportsReasoning'>,
  thinkingLevel: SessionThinkingLevel,
  maxTokens: number | undefined,
) {
  const effort = reasoningEffort(thinkingLevel, provider);
  return {
    model: provider.modelId,
    ...(maxTokens ? { max_tokens: maxTokens } : {}),
    ...(effort ? { reasoning_effort: effort } : {}),
  };
}

/** No reply costs more than this; a larger count is no count. */
const MAX_TOKENS = 1_000_000_000;

function tokenCount(value: unknown): number | undefined {
  const isCount = typeof value === 'number' && value >= 0 && value <= MAX_TOKENS;
  return isCount ? Math.round(value) : undefined;
}

/**
 * The token counts of a reply as the rest of the product adds them up: no token stands in two of
 * them. Endpoints report what they like, and nothing is known without the size of the request.
 */
export function usageOf(reported: unknown): TokenUsage | undefined {
  const usage = record(reported);
  const request = tokenCount(usage?.prompt_tokens);
  if (!request) return undefined;
  const reply = tokenCount(usage?.completion_tokens) ?? 0;
  const cached = tokenCount(record(usage?.prompt_tokens_details)?.cached_tokens);
  const reasoning = tokenCount(record(usage?.completion_tokens_details)?.reasoning_tokens);
  return {
    inputTokens: Math.max(0, request - (cached ?? 0)),
    outputTokens: Math.max(0, reply - (reasoning ?? 0)),
    totalTokens: request + reply,
    ...(cached ? { cacheReadTokens: cached } : {}),
    ...(reasoning ? { reasoningTokens: reasoning } : {}),
  };
}

/** Members of a request that some models refuse, and that it can do without. */
const OPTIONAL_MEMBERS = ['max_tokens', 'reasoning_effort', 'stream_options'] as const;

/** Learns what each model refuses, so that it is asked in its own way from then on. */
export class RefusedMembers {
  readonly #refused = new Map<string, Set<string>>();

  /** Takes out of the request what its model has refused before. */
  leaveOut(request: object, provider: Pick<LaunchProvider, 'baseUrl' | 'modelId'>): void {
    for (const member of this.#refused.get(keyOf(provider)) ?? []) {
      delete request[member as keyof typeof request];
    }
  }

  /** True when the failure is about such a member, and the same request can succeed without it. */
  learn(
    { message, data: { providerStatus } }: ModelFailure,
    provider: Pick<LaunchProvider, 'baseUrl' | 'modelId'>,
  ): boolean {
    if (providerStatus !== 400 && providerStatus !== 422) return false;
    const key = keyOf(provider);
    const known = this.#refused.get(key) ?? new Set();
    const member = OPTIONAL_MEMBERS.find((name) => !known.has(name) && message.includes(name));
    if (!member) return false;
    this.#refused.set(key, known.add(member));
    return true;
  }
}

const keyOf = ({ baseUrl, modelId }: Pick<LaunchProvider, 'baseUrl' | 'modelId'>) =>
  `${baseUrl} ${modelId}`;
