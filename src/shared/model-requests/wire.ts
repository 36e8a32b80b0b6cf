import type { SessionThinkingLevel, TokenUsage } from '#shared/chat';
import type { LaunchProvider } from '#shared/sidecar';
import type { ModelFailure } from './failure.ts';

/** How hard the model shall think, in the words of the wire; nothing leaves it to the model. */
export function reasoningEffort(
  level: SessionThinkingLevel,
  { supportsReasoning }: Pick<LaunchProvider, 'supportsReasoning'>,
): string | undefined {
  if (!supportsReasoning || level === 'omit') return undefined;
  // The wire knows "none" for a model that can do without thinking.
  return level === 'off' ? 'none' : level;
}

/** The token counts of a reply, as endpoints report them. */
interface WireUsage {
  prompt_tokens: number;
  completion_tokens: number;
  prompt_tokens_details?: { cached_tokens?: number } | null;
  completion_tokens_details?: { reasoning_tokens?: number } | null;
}

/** The counts as the rest of the product adds them up: no token stands in two of them. */
export function usageOf(usage: WireUsage | null | undefined): TokenUsage | undefined {
  if (!usage) return undefined;
  const cached = usage.prompt_tokens_details?.cached_tokens ?? 0;
  const reasoning = usage.completion_tokens_details?.reasoning_tokens ?? 0;
  return {
    inputTokens: Math.max(0, usage.prompt_tokens - cached),
    outputTokens: Math.max(0, usage.completion_tokens - reasoning),
    totalTokens: usage.prompt_tokens + usage.completion_tokens,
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
