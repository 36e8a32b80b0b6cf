// Checks the service's answers about plans, subscriptions and orders.
import type { AccountPlan, AccountSubscription, PaymentMethod } from '#shared/account';
import { type JsonRecord, record, textOf } from '#shared/values';
import { invalidResponse, isCount, isId, isTime } from '../checks.ts';
import type { CheckoutOrder } from '../contract.ts';
import { AccountError } from '../error.ts';

/**
 * A status outside this list doesn't fail the answer but is passed on as "unknown", so one
 * unfamiliar word can't make the whole history unreadable.
 */
const KNOWN_STATUS = ['active', 'expired', 'cancelled'] as const;

/** The plans on sale. */
export function parsePlans(value: unknown): AccountPlan[] {
  if (!Array.isArray(value)) throw invalidResponse('Subscription plans are unavailable');
  return value
    .map((row) => record(record(row)?.plan))
    .filter((plan) => plan?.enabled !== false)
    .map((plan) => {
      // A row without a readable plan gets through the filter, because undefined is not false, and
      // fails the whole list here instead of silently going missing. A plan with enabled set to
      // false is dropped before its fields are checked, and one without that field counts as on
      // sale.
      if (!plan) throw invalidResponse('Invalid subscription plan');
      const { id, title, price_amount: price, currency } = plan;
      if (
        !isId(id) ||
        typeof title !== 'string' ||
        typeof price !== 'number' ||
        !(Number.isFinite(price) && price >= 0) ||
        typeof currency !== 'string'
      ) {
        throw invalidResponse('Invalid subscription price or identity');
      }
      return {
        id,
        title,
        subtitle: textOf(plan.subtitle),
        price,
        currency,
        durationUnit: textOf(plan.duration_unit),
        durationValue: typeof plan.duration_value === 'number' ? plan.duration_value : 0,
        group: textOf(plan.upgrade_group),
      };
    });
}

function timestamp(value: unknown): number | undefined {
  // Zero means "no time" here, just like null or a missing field, so it never turns into a date in
  // 1970.
  if (value === undefined || value === null || value === 0) return undefined;
  if (isTime(value)) return value;
  throw invalidResponse('Invalid subscription timestamp');
}

function quota(value: unknown): number | undefined {
  // Unlike with timestamps, zero is kept: an amount used of 0 is a real figure, while undefined
  // says that the service gave none.
  if (value === undefined || value === null) return undefined;
  if (isCount(value)) return value;
  throw invalidResponse('Invalid subscription usage');
}

/** All subscriptions that the user has and had. */
export function parseAccountSubscriptions(value: unknown, userId: number): AccountSubscription[] {
  const { all_subscriptions: all, subscriptions } = record(value) ?? {};
  // The full history wins whenever the field is present. A null there isn't replaced by the
  // shorter list but fails the check below.
  const rows = all === undefined ? subscriptions : all;
  if (!Array.isArray(rows)) throw invalidResponse('Subscription history is unavailable');
  const seen = new Set<number>();
  return rows.map((row) => {
    const entry = record(record(row)?.subscription);
    if (!entry) throw invalidResponse('Invalid subscription instance');
    const { id, user_id, plan_id: planId, status } = entry;
    // An id that comes twice, or a row of another user, fails the entire answer, so subscriptions
    // of different accounts are never mixed.
    const isOwn = isId(id) && !seen.has(id) && user_id === userId;
    if (!isOwn || !isId(planId) || typeof status !== 'string') {
      throw invalidResponse('Invalid subscription identity');
    }
    seen.add(id);
    const startsAt = timestamp(entry.start_time);
    const expiresAt = timestamp(entry.end_time);
    // Compared only when both ends are known. An end equal to the start is refused too: 100 to 100
    // fails, 100 to 101 passes.
    if (startsAt !== undefined && expiresAt !== undefined && expiresAt <= startsAt) {
      throw invalidResponse('Invalid subscription date range');
    }
    return {
      id,
      planId,
      status: KNOWN_STATUS.find((known) => known === status) ?? 'unknown',
      group: textOf(entry.upgrade_group),
      startsAt,
      expiresAt,
      nextResetAt: timestamp(entry.next_reset_time),
      amountTotal: quota(entry.amount_total),
      amountUsed: quota(entry.amount_used),
    };
  });
}

/** Whether the service has put a subscription of this user to this plan in force. */
export function hasActiveSubscription(
  value: unknown,
  { userId, planId }: Pick<CheckoutOrder, 'userId' | 'planId'>,
  now: number,
): boolean {
  const rows = record(value)?.subscriptions;
  // An answer without a list counts as "not in force" and doesn't throw, unlike in
  // parseAccountSubscriptions. A subscription without a numeric end doesn't count either, and now
  // must be in the same unit as end_time.
  if (!Array.isArray(rows)) return false;
  return rows.some((row) => {
    const entry = record(record(row)?.subscription);
    return (
      entry?.user_id === userId &&
      entry.plan_id === planId &&
      entry.status === 'active' &&
      typeof entry.end_time === 'number' &&
      entry.end_time > now
    );
  });
}

/** Whether the payments of the user hold this order as paid. */
export function isPaid(value: unknown, tradeNo: string, userId: number): boolean {
  const items = record(value)?.items;
  // Throws so that an unreadable ledger isn't taken for an unpaid order. An order that is merely
  // absent from a readable list gives false.
  if (!Array.isArray(items)) throw invalidResponse('Payment ledger is unavailable');
  return items.map(record).some((item) => {
    const isOrder = item?.trade_no === tradeNo && item.user_id === userId;
    return isOrder && item.status === 'success';
  });
}

/** Only ways of paying whose orders can be found again by their number. */
function isOffered(type: string, settings: JsonRecord): boolean {
  if (type === 'stripe') return false;
  if (type === 'creem') return settings.enable_creem_topup === true;
  if (['waffo_pancake', 'waffo-pancake'].includes(type)) {
    return settings.enable_waffo_pancake_topup === true;
  }
  // The general switch covers the remaining types, except those that start with "waffo": plain
  // "waffo" is refused even when enable_online_topup is true.
  return settings.enable_online_topup === true && !type.startsWith('waffo');
}

export function parsePaymentMethods(value: unknown): PaymentMethod[] {
  const settings = record(value);
  if (!settings || !Array.isArray(settings.pay_methods)) {
    throw invalidResponse('Billing configuration is unavailable');
  }
  return settings.pay_methods
    .map((entry) => {
      const { type, name } = record(entry) ?? {};
      // The type must be 1 to 32 letters, digits, underscores or hyphens, while the name may be
      // empty. Checking comes before filtering, so a malformed entry fails the list even if it
      // would not have been offered.
      const isMethod = typeof type === 'string' && /^[\w-]{1,32}$/.test(type);
      if (isMethod && typeof name === 'string') return { type, name };
      throw invalidResponse('Invalid payment method');
    })
    .filter(({ type }) => isOffered(type, settings));
}

/** The keys that a search has found. Fails when it may have left some out. */
export function tokenCatalogue(value: unknown): unknown[] {
  const { items, total } = record(value) ?? {};
  if (!Array.isArray(items) || !isCount(total)) {
    throw invalidResponse('Token catalogue is unavailable');
  }
  // Two items with a total of 3 mean that a key may be missing, so the caller gets an error
  // instead of a wrong "not found". No items with a total of 0 is a complete answer and returns
  // the empty list.
  if (items.length === total) return items;
  throw new AccountError(
    'token_creation_unknown',
    'Token search is incomplete; key absence or uniqueness cannot be confirmed',
  );
}
