/*
 * Checks how a stored compaction becomes the mark that a transcript shows, and how two token
 * usages are added up.
 */
import { expect, it } from 'vitest';
import { addUsage, compactionMarkFromRecord } from './index.ts';

// Ten characters of summary count as 3 tokens. A generation of 3.7 is cut to 3, and 0.5 is raised
// to 1.
it.each([
  [{ id: 'c' }, { generation: 1, summaryTokens: 0, summarized: true }],
  [{ id: 'c', summary: '0123456789' }, { summaryTokens: 3 }],
  [{ id: 'c', details: { generation: 3.7 } }, { generation: 3 }],
  [{ id: 'c', details: { generation: 0.5 } }, { generation: 1 }],
  [{ id: 'c', details: { strategy: 'fresh_window' as const } }, { summarized: false }],
  [{ id: 'c', details: { fallback: 'retained_tail' as const } }, { fallback: 'retained_tail' }],
])('the compaction %j is shown as %j', (record, mark) => {
  expect(compactionMarkFromRecord(record)).toMatchObject(mark);
});

it('adds usages and keeps unknown counts unknown', () => {
  const first = { inputTokens: 10, outputTokens: 5, totalTokens: 15 };
  const second = { inputTokens: 1, outputTokens: 1, totalTokens: 2, cacheReadTokens: 3 };
  expect(addUsage(first, second)).toEqual({
    inputTokens: 11,
    outputTokens: 6,
    totalTokens: 17,
    cacheReadTokens: 3,
  });
  // With one side missing, the other comes back as the same object, not as a copy.
  expect(addUsage(undefined, second)).toBe(second);
  // Some endpoints leave counts out.
  const odd = { totalTokens: -1, outputTokens: '7' } as unknown as typeof first;
  // The missing, negative and textual counts add nothing, so the total stays 15 + 0 = 15.
  expect(addUsage(first, odd)).toEqual(first);
});
