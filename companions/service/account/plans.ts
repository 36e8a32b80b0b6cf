/*
 * Holds the plans and groups, creates subscriptions and works out which of them are in force.
 * Nothing runs on a timer: `subscriptionsOf` expires and refills a user's subscriptions when they
 * are read, and the group functions go through it. These changes, like the push in
 * `newSubscription`, touch only the state in memory and leave saving to the caller.
 */
import { nowInSeconds } from './envelope.ts';
import type { State, Store, Subscription, User } from './store.ts';

export const QUOTA_PER_DOLLAR = 500_000;
export const YUAN_PER_DOLLAR = 7.2;
/**
 * A month is always 30 days, so a yearly plan lasts 360.
 */
const MONTH = 30 * 24 * 60 * 60;

/**
 * For 29 yuan: 29 / 7.2 is about 4.03 dollars, which gives 2,013,889 units.
 */
const inQuota = (yuan: number): number => Math.round((yuan / YUAN_PER_DOLLAR) * QUOTA_PER_DOLLAR);

export const PLANS = [
  {
    id: 1,
    title: 'Dinghy',
    subtitle: 'For evenings and weekends',
    price_amount: 29,
    currency: 'CNY',
    duration_unit: 'month',
    duration_value: 1,
    upgrade_group: 'light',
    enabled: true,
  },
  {
    id: 2,
    title: 'Cutter',
    subtitle: 'For daily work',
    price_amount: 88,
    currency: 'CNY',
    duration_unit: 'month',
    duration_value: 1,
    upgrade_group: 'studio',
    enabled: true,
  },
  {
    id: 3,
    title: 'Schooner',
    subtitle: 'For a year at sea',
    price_amount: 880,
    currency: 'CNY',
    duration_unit: 'year',
    duration_value: 1,
    upgrade_group: 'studio',
    enabled: true,
  },
];

/**
 * `groupsOf` picks from these names, so the `upgrade_group` of a plan must be among them to open
 * anything.
 */
const GROUPS: Record<string, { desc: string; ratio: number | string }> = {
  auto: { desc: 'Tries several groups in turn', ratio: 'auto' },
  default: { desc: 'All models at their list price', ratio: 1 },
  light: { desc: 'Small models at a reduced price', ratio: 0.8 },
  studio: { desc: 'All models at a reduced price', ratio: 0.6 },
};

/** Begins now, and has its quota refilled every month. */
export function newSubscription(
  store: Store,
  user: User,
  plan: (typeof PLANS)[number],
  start: number = nowInSeconds(),
): Subscription {
  // The price is spread over the months because the quota is refilled monthly: 880 yuan for a year
  // is 880 / 12 = 73.33 a month, or 5,092,593 units.
  const months = plan.duration_value * (plan.duration_unit === 'year' ? 12 : 1);
  const subscription: Subscription = {
    id: store.nextId(),
    user_id: user.id,
    plan_id: plan.id,
    status: 'active',
    upgrade_group: plan.upgrade_group,
    start_time: start,
    end_time: start + months * MONTH,
    next_reset_time: start + MONTH,
    amount_total: inQuota(plan.price_amount / months),
    amount_used: 0,
  };
  store.state.subscriptions.push(subscription);
  return subscription;
}

/** The user's subscriptions as they stand now, the newest first. */
export function subscriptionsOf(state: State, user: User): Subscription[] {
  const now = nowInSeconds();
  const own = state.subscriptions.filter((one) => one.user_id === user.id);
  for (const one of own) {
    // Expiry is settled first, so that the loop below does not refill a subscription that has
    // ended.
    if (one.status === 'active' && one.end_time <= now) one.status = 'expired';
    // Several months may have passed since the last read. A yearly plan first read on day 65 moves
    // its reset from day 30 to 60 and then to 90.
    while (one.status === 'active' && one.next_reset_time <= now) {
      one.next_reset_time += MONTH;
      one.amount_used = 0;
    }
  }
  // `filter` has made a new array, so reversing it leaves the stored order alone. Newest first
  // holds because subscriptions are appended; the elements are still the stored objects.
  return own.reverse();
}

export const activeSubscriptionsOf = (state: State, user: User): Subscription[] =>
  subscriptionsOf(state, user).filter(({ status }) => status === 'active');

/** The group of the newest subscription. */
export const groupOf = (state: State, user: User): string =>
  activeSubscriptionsOf(state, user)[0]?.upgrade_group ?? 'default';

/** The groups that the user's keys may use. */
export function groupsOf(state: State, user: User): typeof GROUPS {
  const own = new Set(activeSubscriptionsOf(state, user).map((one) => one.upgrade_group));
  const isOpen = (name: string) => name === 'auto' || name === 'default' || own.has(name);
  return Object.fromEntries(Object.entries(GROUPS).filter(([name]) => isOpen(name)));
}
