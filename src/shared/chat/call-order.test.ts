/*
 * Checks with short row ids that calls are sorted within their reply and agent, while all other
 * rows keep their places.
 */
import { expect, it } from 'vitest';
import { inCallOrder } from './call-order.ts';
import type { TranscriptMessage } from './records.ts';

const row = (id: string, more: Partial<TranscriptMessage> = {}): TranscriptMessage => ({
  id,
  role: 'tool',
  content: '',
  createdAt: '',
  status: 'complete',
  ...more,
});
const says = (id: string, more: object = {}) => row(id, { role: 'assistant', ...more });
const of = (parentToolCallId: string) => ({ parentToolCallId });

it.each([
  [
    'the calls of each reply',
    [says('a'), row('2', { callPlace: 1 }), row('1', { callPlace: 0 }), says('b'), row('3')],
    'a 1 2 b 3',
  ],
  [
    'subagents at work side by side, and their own calls',
    [
      says('a'),
      says('x', of('1')),
      says('y', of('2')),
      row('x2', { callPlace: 4, ...of('1') }),
      row('2', { callPlace: 1 }),
      row('x1', { callPlace: 3, ...of('1') }),
      row('1', { callPlace: 0 }),
    ],
    'a x y x1 1 x2 2',
  ],
  ['older rows as they are', [says('a'), row('2'), row('1')], 'a 2 1'],
])('puts %s in order', (_, rows, expected) => {
  // In the second case the main agent's calls hold places 4 and 6, and those of subagent "1" hold
  // 3 and 5. Each pair is sorted within its own places, which gives "x1 1 x2 2".
  expect(
    inCallOrder(rows)
      .map(({ id }) => id)
      .join(' '),
  ).toBe(expected);
});
