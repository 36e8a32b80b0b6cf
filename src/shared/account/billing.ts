/** A subscription that can be bought. */
export interface AccountPlan {
  id: number;
  title: string;
  subtitle: string;
  /** In whole units of `currency`. */
  price: number;
  currency: string;
  /** "year", "month", "day", "hour" or "custom", as the service says it. */
  durationUnit: string;
  durationValue: number;
  /** The group that a subscriber belongs to. */
  group: string;
}

export type SubscriptionStatus = 'active' | 'expired' | 'cancelled' | 'unknown';

/** A subscription that the user has or had. Times are in seconds, amounts in units of quota. */
export interface AccountSubscription {
  id: number;
  planId: number;
  status: SubscriptionStatus;
  group: string;
  startsAt?: number;
  expiresAt?: number;
  nextResetAt?: number;
  /** 0 has no limit. */
  amountTotal?: number;
  amountUsed?: number;
}

/** A clock that is so many seconds behind the service's is no reason to ask for money again. */
const START_LEEWAY = 300;

/** Whether a subscription has begun. Times are in seconds. */
export const hasBegun = ({ startsAt = 0 }: { startsAt?: number }, now: number) =>
  startsAt <= now + START_LEEWAY;

export interface PaymentMethod {
  type: string;
  name: string;
}

/**
 * How far an order has come. "unknown": the service may or may not have it. "provision_error": paid,
 * but its subscription or its key is not in order yet. "configured": the agent works with its key.
 */
export type PaymentState =
  'unknown' | 'failed' | 'pending' | 'paid' | 'provision_error' | 'configured';

interface Order {
  state: string;
}

/** Something may be paid for already that is not in force yet. Nothing is sold beside it. */
export const isUnsettledOrder = ({ state }: Order) =>
  ['unknown', 'paid', 'provision_error'].includes(state);

/** Whether an order may still go on by itself, and so is worth looking after. */
export const isOpenOrder = ({ state }: Order) =>
  ['pending', 'paid', 'provision_error'].includes(state);

/** Everybody is in these groups, so they tell nothing of what somebody has bought. */
export const isCommonGroup = (group: string) => ['default', 'auto'].includes(group.toLowerCase());

/** A plan without a group of its own could not be given a key. */
export const isPurchasable = ({ group }: Pick<AccountPlan, 'group'>) =>
  group !== '' && !isCommonGroup(group);

/** An order, as far as the page may know it. */
export interface AccountPayment {
  id: string;
  planId: number;
  method: string;
  state: PaymentState;
  /** The group of the key that was made for it. */
  group?: string;
  /** Why it does not go on. */
  error?: string;
  /** The service's own number of the order. */
  orderNumber?: string;
}

export interface AccountCheckoutInput {
  planId: number;
  /** The type of a payment method. */
  method: string;
  /** The pending order that the user has seen and that this one takes the place of. */
  replaceOrderId?: string;
}
