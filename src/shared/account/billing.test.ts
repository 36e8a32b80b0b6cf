/*
 * Checks that `isPurchasable` refuses an empty group and the common ones in any case.
 */
import { expect, it } from 'vitest';
import { isPurchasable } from './billing.ts';

it('offers no plan for which there could be no key', () => {
  expect(['', 'Default', 'AUTO', 'studio'].map((group) => isPurchasable({ group }))).toEqual([
    false,
    false,
    false,
    true,
  ]);
});
