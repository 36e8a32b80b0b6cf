/*
 * Checks that usageOf splits reported usage into counts that do not overlap. The first table feeds
 * one format whole, damaged and missing counts; the second states the same usage in the two other
 * formats and expects one result.
 */
import { expect, it } from 'vitest';
import { usageOf } from './usage.ts';

const whole = {
  prompt_tokens: 100,
  completion_tokens: 20,
  prompt_tokens_details: { cached_tokens: 60 },
  completion_tokens_details: { reasoning_tokens: 5 },
};
/**
 * Of 100 prompt tokens 60 were cached, which leaves 40; of 20 completion tokens 5 were reasoning,
 * which leaves 15.
 */
const counts = { inputTokens: 40, outputTokens: 15, totalTokens: 120 };
const plain = { inputTokens: 100, outputTokens: 0, totalTokens: 100 };

it.each([
  [whole, { ...counts, cacheReadTokens: 60, reasoningTokens: 5 }],
  [{ prompt_tokens: 100 }, plain],
  [{ prompt_tokens: 99.6, completion_tokens: -3, prompt_tokens_details: null }, plain],
  [{ prompt_tokens: 100, completion_tokens: '7', completion_tokens_details: 'none' }, plain],
  [{ prompt_tokens: 100, completion_tokens: 1e300 }, plain],
  [{ prompt_tokens: 'many', completion_tokens: 20 }, undefined],
  [{ completion_tokens: 20 }, undefined],
  [{}, undefined],
  [null, undefined],
])('%j are the counts %j', (reported, usage) => {
  expect(usageOf('chat_completions', reported)).toEqual(usage);
});

// The first format counts cached tokens within its 100, so 100 - 60 - 10 leaves 30; the second
// reports 30 beside them.
it.each([
  [
    'responses',
    {
      input_tokens: 100,
      input_tokens_details: { cached_tokens: 60, cache_write_tokens: 10 },
      output_tokens: 20,
      output_tokens_details: { reasoning_tokens: 5 },
    },
  ],
  [
    'anthropic_messages',
    {
      input_tokens: 30,
      cache_read_input_tokens: 60,
      cache_creation_input_tokens: 10,
      output_tokens: 20,
      output_tokens_details: { thinking_tokens: 5 },
    },
  ],
] as const)('counts no token of %s twice', (format, reported) => {
  expect(usageOf(format, reported)).toEqual({
    inputTokens: 30,
    cacheReadTokens: 60,
    cacheWriteTokens: 10,
    outputTokens: 15,
    reasoningTokens: 5,
    totalTokens: 120,
  });
});
