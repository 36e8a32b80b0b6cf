/*
 * Pins down the arithmetic behind the context meter: token totals, percentages, the usage left
 * after a compaction and the choice of a model's window. The functions are called with plain
 * values, mostly in tables whose rows hold the input and the expected figure.
 */
import { describe, expect, it } from 'vitest';
import type { ProviderRow } from '#shared/models';
import {
  contextUsage,
  percentOfTotal,
  resolveContextWindow,
  usageSince,
  usageTokenTotal,
} from './context-usage.ts';

describe('figures', () => {
  // The figures are worked out while the table is built. 2 of 3 is 66.7 percent, rounded to 67; a
  // total of zero has no share. The single counts win over `totalTokens`, which serves only where
  // they add up to nothing.
  it.each([
    [percentOfTotal(0, 0), undefined],
    [percentOfTotal(1, 2), 67],
    [usageTokenTotal({ totalTokens: 500 }), 500],
    [usageTokenTotal({ inputTokens: 10, outputTokens: 5, cacheReadTokens: 100 }), 115],
  ])('read %s as %s', (figure, expected) => {
    expect(figure).toBe(expected);
  });

  // Without a window the default of 128,000 applies, so 200,000 tokens would give a ratio of 1.56
  // if it were not capped.
  it('fill a context to its brim, and no further', () => {
    expect(contextUsage({ totalTokens: 200_000 })).toMatchObject({
      usedRatio: 1,
      usedPercent: 100,
      remainingPercent: 0,
      remainingTokens: 0,
    });
  });
});

// The reply counted 183,000. A later mark takes off what it freed, leaving 33,000, but never goes
// below its own `contextTokens`: freeing 1,000,000 would end under zero, so 9 stands. An earlier
// mark, or one without figures, leaves the reply's count as it is.
it.each([
  ['later', '2027-01-01T00:00:02Z', { contextTokens: 12_000, freedTokens: 150_000 }, 33_000],
  ['later, with a rough guess', '2027-01-01T00:00:02Z', { contextTokens: 9, freedTokens: 1e6 }, 9],
  ['earlier', '2027-01-01T00:00:00Z', { contextTokens: 12_000, freedTokens: 150_000 }, 183_000],
  ['by an older version', '2027-01-01T00:00:02Z', {}, 183_000],
])('shows a context that was compacted %s', (_, createdAt, figures, tokens) => {
  const reply = { createdAt: '2027-01-01T00:00:01Z', usage: { inputTokens: 183_000 } };
  const mark = { id: 'c', generation: 1, summaryTokens: 1, summarized: true, createdAt };
  expect(usageTokenTotal(usageSince(reply, { ...mark, ...figures }))).toBe(tokens);
});

describe('the window of a model', () => {
  const provider = (models: ProviderRow['models'], contextWindow?: number) =>
    ({ id: 'p', models, contextWindow }) as unknown as ProviderRow;
  // `org/m` and `m` are different ids: a search through both lists for `m` must pass over the 10
  // and end at 20.
  const listed = {
    p: [{ modelId: 'org/m', contextWindow: 10 }],
    q: [{ modelId: 'm', contextWindow: 20 }],
  };
  // Written `M` to show that a setting is found for `m` too. In the last row it is there for
  // another reason: one model set up is enough to rule out the provider's general 40.
  const binding = { id: 'M', contextWindow: 30 };

  it.each([
    [
      'is what the user set',
      'p',
      'm',
      [provider([{ ...binding, contextWindowSource: 'user' }])],
      30,
    ],
    [
      'is what its provider lists, where the setting came from there',
      'q',
      'm',
      [{ ...provider([{ ...binding, contextWindowSource: 'catalog' }]), id: 'q' }],
      20,
    ],
    ['is what any provider lists, where none is named', undefined, 'm', [], 20],
    ['is what any provider lists, where its own is gone', 'gone', 'm', [], 20],
    ['is that of a provider without models of its own', 'p', 'x', [provider([], 40)], 40],
    ['is the usual one where nobody knows', 'p', 'x', [provider([binding], 40)], 128_000],
  ] as const)('%s', (_, providerId, modelId, providers, expected) => {
    expect(resolveContextWindow(providerId, modelId, listed, providers)).toBe(expected);
  });
});
