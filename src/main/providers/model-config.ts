import {
  effectiveContextWindow,
  type ModelBinding,
  type ModelConfig,
  positiveTokenCount,
  type ThinkingCapabilities,
} from '#shared/models';

const DEFAULT_REASONING_LEVELS = ['low', 'medium', 'high'] as const;

export function capabilitiesFromModelConfig({
  reasoning,
  thinkingLevels,
}: Pick<ModelConfig, 'reasoning' | 'thinkingLevels'>): ThinkingCapabilities {
  if (!reasoning) return { supportsReasoning: false, supportedThinkingLevels: ['off'] };
  const levels = thinkingLevels?.length ? thinkingLevels : DEFAULT_REASONING_LEVELS;
  return { supportsReasoning: true, supportedThinkingLevels: [...levels] };
}

export function visionFromModelConfig({ input }: Pick<ModelConfig, 'input'>): boolean {
  return input.includes('image');
}

/** The kinds of input with one of them taken in or out; null leaves it as published. */
function withInput(input: string[], kind: string, supported: boolean | null | undefined): string[] {
  if (typeof supported !== 'boolean' || input.includes(kind) === supported) return input;
  return supported ? [...input, kind] : input.filter((other) => other !== kind);
}

/** The limits that count, of what is published and what the user or the service has set. */
function resolveBindingLimits(config: ModelConfig, binding: ModelBinding) {
  const published = (count: number) => (config.generic ? undefined : count);
  const { contextWindow, contextWindowSource, maxTokensSource } = binding;
  const maxTokens = positiveTokenCount(binding.maxTokens);
  return {
    contextWindow:
      effectiveContextWindow(published(config.contextWindow), contextWindow, contextWindowSource) ??
      config.contextWindow,
    // The same rule holds for the length of a reply.
    maxTokens:
      effectiveContextWindow(published(config.maxTokens), maxTokens, maxTokensSource) ??
      config.maxTokens,
    ...(maxTokens && maxTokensSource === 'user' && { maxTokensSource }),
  };
}

/** Merges a model's published facts with the settings of the user or the service. */
export function modelConfigWithBinding(
  config: ModelConfig,
  binding: ModelBinding | undefined,
): ModelConfig {
  if (!binding) return config;
  const { thinkingLevels, supportsImages, supportsDocuments } = binding;
  return {
    ...config,
    ...resolveBindingLimits(config, binding),
    ...(thinkingLevels && {
      thinkingLevels,
      reasoning: thinkingLevels.some((level) => level !== 'off'),
    }),
    input: withInput(withInput(config.input, 'image', supportsImages), 'pdf', supportsDocuments),
  };
}
