/*
 * Checks which messages feed the figures of the context meter. Each case builds a short
 * transcript, hands it to `contextUsageSummary` and compares the result: figures of the last
 * measured reply and its turn, or nothing at all.
 */
import { describe, expect, it } from 'vitest';
import type { TranscriptMessage } from '#shared/chat';
import { contextUsageSummary } from './context-summary.ts';

/** Messages in their order, a second apart, named by their first member. */
const transcript = (...rows: [id: string, fields: Partial<TranscriptMessage>][]) =>
  rows.map(
    ([id, fields], second): TranscriptMessage => ({
      id,
      role: fields.toolName ? 'tool' : 'assistant',
      content: '',
      createdAt: new Date(second * 1000).toISOString(),
      status: 'complete',
      ...(fields.toolName && { toolCallId: id }),
      ...fields,
    }),
  );

const user = { role: 'user', content: 'Do it.' } as const;
const usage = (inputTokens: number, outputTokens: number) => ({
  inputTokens,
  outputTokens,
  totalTokens: inputTokens + outputTokens,
});

describe('the summary of a context', () => {
  const providers = [] as never[];

  // `s` belongs to tool `r` and is left out, so the turn comes to 100 + 200 in and 10 + 20 out.
  // `c` has no usage, yet its 3 tokens join the output: 10 + 20 + 3 = 33, which makes the sum an
  // estimate.
  it('adds up the last turn and names the window of its model', () => {
    const messages = transcript(
      ['u', user],
      ['old', { content: 'Old.', usage: usage(1, 1) }],
      ['v', user],
      ['r', { toolName: 'Read' }],
      ['a', { content: 'One.', usage: usage(100, 10), responseDurationMs: 500 }],
      ['s', { content: 'Inner.', usage: usage(9, 9), parentToolCallId: 'r' }],
      ['b', { content: 'Two.', usage: usage(200, 20), providerId: 'p', modelId: 'M' }],
      ['c', { content: 'Cut short.', responseOutputTokens: 3 }],
    );
    // With no provider rows, all lists are searched; the reply's `M` must find `m` despite its
    // case.
    const models = { p: [{ modelId: 'm', contextWindow: 1000 }] };
    expect(contextUsageSummary(messages, models, providers)).toMatchObject({
      usage: usage(200, 20),
      turnUsage: usage(300, 30),
      contextWindow: 1000,
      tools: [{ id: 'r' }],
      responseDurationMs: 500,
      responseOutputTokens: 33,
      responseOutputEstimated: true,
    });
  });

  // No message has usage, so the index found is -1 and the result is undefined, not a row of
  // zeros.
  it('waits for the first reply that tells its usage', () => {
    const messages = transcript(['u', user], ['a', { content: 'One.' }]);
    expect(contextUsageSummary(messages, {}, providers)).toBeUndefined();
  });
});
