import { hasBegun, isUnsettledOrder } from './billing.ts';

/** The access that the account's state allows, with times in the unit of `now`. */
export type AccountAccess = 'login' | 'unavailable' | 'subscribed' | 'subscribe';

/** The members of an account snapshot on which its access depends. */
export interface AccountStanding {
  user?: unknown;
  loadError?: unknown;
  subscriptions?: { status: string; startsAt?: number; expiresAt?: number }[];
  payments?: { state: string }[];
  /** The only payment, in older snapshots. */
  payment?: { state: string } | null;
}

export function accountAccess(snapshot: AccountStanding, now: number): AccountAccess {
  const { user, loadError, subscriptions, payment, payments = payment ? [payment] : [] } = snapshot;
  if (!user) return 'login';
  if (loadError || !Array.isArray(subscriptions)) return 'unavailable';
  const isActive = subscriptions.some(
    (one) =>
      one.status === 'active' &&
      hasBegun(one, now) &&
      now < (one.expiresAt ?? Number.POSITIVE_INFINITY),
  );
  if (isActive) return 'subscribed';
  const isUnsettled =
    subscriptions.some(({ status }) => status === 'unknown') || payments.some(isUnsettledOrder);
  return isUnsettled ? 'unavailable' : 'subscribe';
}
