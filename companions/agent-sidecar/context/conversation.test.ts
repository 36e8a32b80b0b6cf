/*
 * Checks that a reported total replaces the conversation's own estimate only within a factor of
 * four of it.
 */
import { expect, it } from 'vitest';
import { Conversation } from './conversation.ts';

it.each([
  ['takes the count of the service', 1_500, 1_500],
  ['does not believe that nearly nothing was read', 12, 1_058],
  ['does not believe in more than was sent', 900_000, 1_058],
])('%s', (_, totalTokens, expected) => {
  // 4,000 bytes give 1,000 tokens; 8 for the entry and the base of 50 make 1,058.
  const conversation = new Conversation([{ role: 'user', text: 'word'.repeat(1_000) }]);
  conversation.count({ inputTokens: 0, outputTokens: 0, totalTokens }, 50);
  expect(conversation.tokens(50)).toBe(expected);
});
