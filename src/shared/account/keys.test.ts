/*
 * Checks the two pure rules for account keys: how long a name may be, and whether a routing names
 * only groups on offer.
 */
import { expect, it } from 'vitest';
import { isKeyName, isOfferedRouting } from './keys.ts';

// 名 takes three bytes in UTF-8, so 16 make 48 of 50 and 17 make 51.
it('takes names by what the service counts: bytes', () => {
  expect(isKeyName(` ${'名'.repeat(16)} `)).toBe(true);
  expect(isKeyName('名'.repeat(17))).toBe(false);
  expect(isKeyName('  ')).toBe(false);
});

it.each([
  ['studio', [], true],
  ['gone', [], false],
  ['auto', ['studio', 'night'], true],
  ['auto', ['studio', 'night', 'light'], false],
  ['auto', ['studio', 'studio'], false],
  ['auto', ['auto'], false],
  ['auto', ['gone'], false],
])('of the routing by %s %j, says whether it is offered', (group, autoGroups, isOffered) => {
  const groups = ['auto', 'studio', 'night', 'light'].map((name) => ({
    name,
    description: '',
    ratio: 1,
  }));
  // With a limit of two, three different groups fail.
  expect(isOfferedRouting({ groups, maxAutoGroups: 2 }, { group, autoGroups })).toBe(isOffered);
});
