/*
 * Pins down what the billing helpers answer for prices, shown status, usage and the notice to buy
 * again. The helpers get the time as an argument, so the cases run on small fixed numbers instead
 * of a clock. Most notice cases start from a subscription that would bring up a notice by itself
 * and add one fact that makes the answer uncertain.
 */
import { expect, it } from 'vitest';
import type { AccountSnapshot, AccountSubscription } from '#shared/account';
import { formatPlanPrice, renewalNoticeFor, shownStatus, subscriptionUsage } from './billing.ts';

const NOW = 100;
const base: AccountSubscription = { id: 1, planId: 1, status: 'active', group: 'g' };
/**
 * Used beyond its total, 12 of 10, and still running at 100 because it ends at 200. Without
 * nextResetAt no refill is in sight.
 */
const usedUp = { ...base, expiresAt: 200, amountTotal: 10, amountUsed: 12 };
/**
 * The status still says active: an end equal to now already counts as over.
 */
const expired = { ...base, expiresAt: NOW };

/**
 * A snapshot without a user never gets a notice, so one is filled in here.
 */
const snapshotWith = (more: Partial<AccountSnapshot>) =>
  ({ user: { id: 1 }, payments: [], ...more }) as AccountSnapshot;

it.each<[string, Partial<AccountSnapshot>, unknown]>([
  ['nothing was ever bought', { subscriptions: [] }, undefined],
  ['all has expired', { subscriptions: [expired, { ...base, status: 'expired' }] }, 'expired'],
  ['one was cancelled', { subscriptions: [expired, { ...base, status: 'cancelled' }] }, undefined],
  ['one is to come', { subscriptions: [expired, { ...base, startsAt: 999 }] }, undefined],
  [
    'an order is open',
    { subscriptions: [expired], payments: [{ state: 'unknown' }] as never },
    undefined,
  ],
  ['the service did not answer', { subscriptions: [expired], loadError: 'x' }, undefined],
  ['all is used up', { subscriptions: [usedUp] }, 'exhausted'],
  ['one has some left', { subscriptions: [usedUp, { ...usedUp, amountUsed: 9 }] }, undefined],
  ['one has no limit', { subscriptions: [{ ...usedUp, amountTotal: 0 }] }, undefined],
  ['it has been filled up since', { subscriptions: [{ ...usedUp, nextResetAt: 99 }] }, undefined],
])('asks to buy again only where that is certain: %s', (_, snapshot, reason) => {
  expect(renewalNoticeFor(snapshotWith(snapshot), NOW)?.reason).toBe(reason);
});

it('names the first time from which on waiting helps, unless the subscription ends before', () => {
  const resets = (...times: number[]) => ({
    subscriptions: times.map((nextResetAt) => ({ ...usedUp, nextResetAt })),
  });
  const resetOf = (...times: number[]) =>
    renewalNoticeFor(snapshotWith(resets(...times)), NOW)?.nextResetAt;
  // 220 lies behind the end at 200 and is dropped; 150 is the earlier of the other two.
  expect(resetOf(180, 150, 220)).toBe(150);
  expect(resetOf(220)).toBeUndefined();
});

it('shows a subscription as it is at the moment', () => {
  const at = (now: number) => shownStatus({ ...base, startsAt: 1000, expiresAt: 2000 }, now);
  // The start belongs to the running time, the end does not: 1000 is active, 2000 is expired.
  expect([at(600), at(1000), at(2000)]).toEqual(['scheduled', 'active', 'expired']);
});

it.each([
  [{ amountTotal: 10 }, undefined],
  [
    { amountTotal: 0, amountUsed: 4 },
    { total: 0, used: 4, remaining: null, percent: null },
  ],
  [
    { amountTotal: 10, amountUsed: 12 },
    { total: 10, used: 12, remaining: 0, percent: 100 },
  ],
])('tells what is left of %j', (subscription, usage) => {
  expect(subscriptionUsage(subscription)).toEqual(usage);
});

it('names the price in what the payment method charges', () => {
  const plan = { price: 12, currency: 'USD' };
  // The plan's own USD is ignored here, since this method is charged in CNY.
  expect(formatPlanPrice(plan, 'alipay', 'en')).toBe('CN¥12.00');
  expect(formatPlanPrice(plan, 'creem', 'en')).toBe('$12.00');
  expect(formatPlanPrice({ ...plan, currency: 'credits' }, 'creem', 'en')).toBe('12.00 credits');
});
