/*
 * Runs both list functions on five items with one-letter ids, so a string such as 'ec' spreads
 * into the moved ids and a resulting order reads as one word.
 */
import { expect, it } from 'vitest';
import { moveInList, neighbourTarget } from './move-in-list.ts';

const list = [...'abcde'].map((id) => ({ id }));

it.each([
  ['b', 'd', 'after', 'acdbe'],
  ['b', 'd', 'before', 'acbde'],
  ['ec', 'a', 'after', 'acebd'],
  ['ab', 'e', 'after', 'cdeab'],
  ['b', 'c', 'before', undefined],
  ['bc', 'c', 'after', undefined],
  ['bx', 'a', 'before', undefined],
] as const)('moves %s beside %s (%s)', (moved, target, placement, expected) => {
  const next = moveInList(list, [...moved], { target, placement });
  // Without an expected order, `toBe` demands the very same array, not an equal copy.
  if (expected) expect(next.map(({ id }) => id).join('')).toBe(expected);
  else expect(next).toBe(list);
});

it.each([
  ['c', 'up', { target: 'b', placement: 'before' }],
  ['bd', 'down', { target: 'e', placement: 'after' }],
  ['bd', 'up', { target: 'a', placement: 'before' }],
  ['a', 'up', undefined],
  ['x', 'down', undefined],
] as const)('one step of %s %s', (moved, direction, expected) => {
  expect(neighbourTarget(list, [...moved], direction)).toEqual(expected);
});
