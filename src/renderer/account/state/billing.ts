/*
 * Turns account data into what the billing views show: a price text, a status at a given moment,
 * the usage and the reason to buy again. The functions keep no state and take the time from the
 * caller. Expiry is decided in one place, on which both the shown status and the renewal notice
 * build. The notice gives no answer as soon as one fact leaves room for doubt.
 */
import {
  type AccountPayment,
  type AccountPlan,
  type AccountSnapshot,
  type AccountSubscription,
  hasBegun,
  isOpenOrder,
  isUnsettledOrder,
} from '#shared/account';

/** All times are in seconds. */

/** The payment types that charge in the plan's own currency. */
const FOREIGN_METHODS = ['creem', 'waffo_pancake', 'waffo-pancake'];

export function formatPlanPrice(
  { price, currency: own }: Pick<AccountPlan, 'price' | 'currency'>,
  method: string,
  language: string,
): string {
  const currency = FOREIGN_METHODS.includes(method) ? own : 'CNY';
  // Only a code of three capitals goes to the currency formatter, which throws a RangeError on a
  // malformed one such as "credits". Other units are written behind the number: 12 becomes "12.00
  // credits".
  return /^[A-Z]{3}$/.test(currency)
    ? price.toLocaleString(language, { style: 'currency', currency })
    : `${price.toFixed(2)} ${currency}`;
}

export const isPurchaseLocked = ({ payments }: Pick<AccountSnapshot, 'payments'>) =>
  payments.some(isUnsettledOrder);

/** Which orders have come to a key: another value means that there is a new one. */
export const configuredOrders = ({ payments }: { payments: AccountPayment[] }) =>
  payments
    .filter(({ state }) => state === 'configured')
    .map(({ id }) => id)
    .join(':');

export function isSubscriptionExpired(
  {
    status,
    expiresAt = Number.POSITIVE_INFINITY,
  }: Pick<AccountSubscription, 'status' | 'expiresAt'>,
  now: number,
): boolean {
  // Time only turns an active subscription into an expired one. A cancelled one stays cancelled
  // after its end, and without expiresAt an active one never ends.
  return status === 'expired' || (status === 'active' && expiresAt <= now);
}

export type ShownSubscriptionStatus = AccountSubscription['status'] | 'scheduled';

export function shownStatus(
  subscription: AccountSubscription,
  now: number,
): ShownSubscriptionStatus {
  if (isSubscriptionExpired(subscription, now)) return 'expired';
  const { status } = subscription;
  return status === 'active' && !hasBegun(subscription, now) ? 'scheduled' : status;
}

export interface SubscriptionUsage {
  /** 0 has no limit; then nothing is left over, and there is no share. */
  total: number;
  used: number;
  remaining: number | null;
  percent: number | null;
}

export function subscriptionUsage({
  amountTotal: total,
  amountUsed: used,
}: Pick<AccountSubscription, 'amountTotal' | 'amountUsed'>): SubscriptionUsage | undefined {
  if (total === undefined || used === undefined) return undefined;
  // Must come before the division: a total of 0 means no limit, not an empty allowance.
  if (total === 0) return { total, used, remaining: null, percent: null };
  // Usage can exceed the total: 12 of 10 would be 120 percent and is held at 100, with 0
  // remaining.
  const percent = Math.min(100, Math.max(0, (used / total) * 100));
  return { total, used, remaining: Math.max(0, total - used), percent };
}

export interface RenewalNoticeInfo {
  reason: 'expired' | 'exhausted';
  /** When waiting helps as well as buying. */
  nextResetAt?: number;
}

/** Whether the user has to buy again to go on. Nothing while that is not certain. */
export function renewalNoticeFor(
  snapshot: AccountSnapshot,
  now: number,
): RenewalNoticeInfo | undefined {
  const { user, loadError, payments, subscriptions = [] } = snapshot;
  if (!user || loadError || subscriptions.length === 0) return undefined;
  if (payments.some(isOpenOrder) || isPurchaseLocked(snapshot)) return undefined;
  const isToCome = (subscription: AccountSubscription) =>
    ['unknown', 'scheduled'].includes(shownStatus(subscription, now));
  // A subscription that has yet to begin, or whose status is unknown, may still spare the user
  // from buying.
  if (subscriptions.some(isToCome)) return undefined;

  const isExpired = (subscription: AccountSubscription) => isSubscriptionExpired(subscription, now);
  const live = subscriptions.filter((one) => one.status === 'active' && !isExpired(one));
  // With nothing live, a single cancelled subscription among expired ones is enough to withhold
  // the notice.
  if (live.length === 0) return subscriptions.every(isExpired) ? { reason: 'expired' } : undefined;

  // Without a known end, a limit above 0 and a known usage, a subscription does not count as used
  // up. A reset time that has passed means the numbers are out of date, so that does not count
  // either.
  const isUsedUp = ({ expiresAt, nextResetAt, amountTotal, amountUsed }: AccountSubscription) =>
    expiresAt !== undefined &&
    Boolean(amountTotal) &&
    amountUsed !== undefined &&
    amountUsed >= (amountTotal ?? 0) &&
    (nextResetAt ?? Number.POSITIVE_INFINITY) > now;
  if (!live.every(isUsedUp)) return undefined;
  // A reset at or after the subscription's own end brings nothing. The default of 0 only satisfies
  // the types, as isUsedUp has required an end.
  const resets = live.flatMap(({ nextResetAt, expiresAt = 0 }) =>
    nextResetAt !== undefined && nextResetAt < expiresAt ? [nextResetAt] : [],
  );
  // Math.min of nothing would be Infinity, so the field is left out when no reset helps.
  return { reason: 'exhausted', ...(resets.length > 0 && { nextResetAt: Math.min(...resets) }) };
}
