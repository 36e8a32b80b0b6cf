/*
 * Checks that odd or huge results still become text of bounded size.
 */
import { expect, it } from 'vitest';
import { readContributedResult } from './contributed-result.ts';

// The input has 401,999 characters; indented, each zero would get 2,000 blanks before it.
it('writes down the deepest result in about the room that it came in', () => {
  const zeros = Array(200_000).fill(0).join();
  const structuredContent = JSON.parse('['.repeat(1000) + zeros + ']'.repeat(1000));
  const { content } = readContributedResult({ content: [], structuredContent });
  expect(content.length).toBeLessThan(500_000);
  expect(readContributedResult({ tide: 'ebb' }).content).toBe('{\n  "tide": "ebb"\n}');
});

// String() would throw on the object, whose toString is no function.
it('takes plain values for texts, and no lists', () => {
  const content = [7, [['a']], { toString: 1 }].flatMap((value) => [
    { type: 'text', text: value },
    { type: 'resource_link', uri: value },
  ]);
  // The other four parts give empty texts, so trim removes their joining line breaks.
  expect(readContributedResult({ content }).content.trim()).toBe('7\n7');
});
