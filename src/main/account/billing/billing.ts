/*
 * Sells subscriptions and follows their orders until the paid one has its API key. A checkout
 * drafts an order from fresh server data, writes it to the ledger, asks for payment and stores the
 * payment page. A check then walks through the stored orders and passes them to the order
 * progress, which looks for the payment and sets up the key. Both sides share the ledger and a
 * flag that tells whether a checkout is running. Methods note the session's epoch before they wait
 * and assert it before they write or go on, so that work begun for one sign-in does not run on
 * under another.
 */
import { createHash, randomUUID } from 'node:crypto';
import {
  type AccountCheckoutInput,
  type AccountPayment,
  type AccountSubscription,
  isPurchasable,
  isUnsettledOrder,
} from '#shared/account';
import { record, trimmed } from '#shared/values';
import { invalidInput, invalidResponse } from '../checks.ts';
import type {
  AccountBilling,
  AccountBillingOptions,
  AccountReply,
  BillingSummary,
  CheckoutOrder,
} from '../contract.ts';
import { AccountError, accountReason } from '../error.ts';
import { parseAccountSubscriptions, parsePaymentMethods, parsePlans } from './answers.ts';
import { createOrderProgress } from './order-progress.ts';
import { paymentPageOf, payPath, secureCheckoutURL } from './payment-page.ts';

const notPending = () => new AccountError('checkout_unavailable', 'account.paymentNotPending');

/**
 * Serves both for a replacement that names the wrong order and for an order that stopped being
 * pending during the checkout.
 */
const orderChanged = () =>
  new AccountError(
    'checkout_pending',
    'The pending order changed; review it before creating a new order',
  );

/** Addresses, forms and names of keys stay in this process. */
const publicPayment = (order: CheckoutOrder): AccountPayment => ({
  id: order.id,
  planId: order.planId,
  method: order.method,
  state: order.state,
  group: order.group,
  error: order.error,
  orderNumber: order.tradeNo || undefined,
});

/** A refused order says why; one whose answer never came has nothing to say, and was never seen. */
const wasLost = (order: CheckoutOrder | null) => order?.state === 'failed' && !order.error;

/** Converts the service's times to this computer's clock, which the page compares them with. */
function atLocalTime(subscription: AccountSubscription, difference: number): AccountSubscription {
  // A missing time stays missing; adding to it would give NaN.
  const local = (time?: number) => time && time + difference;
  const { startsAt, expiresAt, nextResetAt } = subscription;
  return {
    ...subscription,
    startsAt: local(startsAt),
    expiresAt: local(expiresAt),
    nextResetAt: local(nextResetAt),
  };
}

/**
 * Anything that is not an object is read as empty and so fails on the plan id. A missing
 * replaceOrderId is fine, an empty one is not.
 */
function readInput(input: AccountCheckoutInput): AccountCheckoutInput {
  const { planId, method, replaceOrderId } = record(input) ?? {};
  const isReplacement = replaceOrderId === undefined || isOrderId(replaceOrderId);
  if (Number.isSafeInteger(planId) && typeof method === 'string' && isReplacement) return input;
  throw invalidInput('Invalid subscription checkout');
}

const isOrderId = (value: unknown) => typeof value === 'string' && value !== '';

/**
 * Every step of an order is in the ledger before the next one is taken, so that an application that
 * dies over it goes on where it was, and neither pays nor makes a key twice.
 */
export function createAccountBilling(options: AccountBillingOptions): AccountBilling {
  const { http, ledger } = options;
  // True while a checkout is under way. It keeps out a second one and tells a check that an
  // unknown order may still be waiting for its answer.
  let isOrdering = false;
  // The running check with the epoch it belongs to, so that a caller after a new sign-in does not
  // get the old one's result.
  let checking: { epoch: number; result: Promise<AccountPayment | null> } | undefined;

  // Nobody signed in means no orders. The ledger has to list the newest first, since newest takes
  // the first entry.
  const orders = () => (http.identity === null ? [] : ledger.list(http.identity));
  const newest = () => orders()[0] ?? null;

  async function summary(): Promise<BillingSummary> {
    const { epoch } = http;
    const [profile, plans, groups, settings] = await Promise.all(
      [
        '/api/user/self',
        '/api/subscription/plans',
        '/api/user/self/groups',
        '/api/user/topup/info',
      ].map((path) => http.ask(epoch, path)),
    );
    // Must come before currentUser is read, or the summary would show the user as of an earlier
    // answer.
    http.updateUser(profile, epoch);
    const user = http.currentUser;
    const names = record(groups);
    if (!user || !names) throw invalidResponse('Billing configuration is unavailable');
    return {
      user,
      plans: parsePlans(plans),
      groups: Object.keys(names),
      paymentMethods: parsePaymentMethods(settings),
    };
  }

  /** All subscriptions that the user has and had, with times by the service's clock. */
  async function history(): Promise<AccountSubscription[]> {
    const { epoch, identity } = http;
    if (identity === null) {
      throw new AccountError('auth_required', 'Sign in to view subscriptions');
    }
    return parseAccountSubscriptions(await http.ask(epoch, '/api/subscription/self'), identity);
  }

  const goOn = createOrderProgress({ ...options, summary, history });

  async function checkOrder(order: CheckoutOrder): Promise<void> {
    // During a checkout an unknown order goes to goOn, which leaves it alone because it has no
    // trade number yet.
    if (order.state !== 'unknown' || isOrdering) return goOn(order);
    // Its payment page was never shown to anybody, so there is nothing that it could have cost.
    ledger.write({ ...order, state: 'failed', error: undefined });
  }

  async function checkOnce(): Promise<AccountPayment | null> {
    const { epoch } = http;
    for (const order of orders()) {
      await checkOrder(order);
      // Stops between two orders if the sign-in has changed, before the next one is touched.
      http.assertEpoch(epoch);
    }
    // Read again after the loop, because the orders may have been changed or forgotten in it.
    const order = newest();
    return order && publicPayment(order);
  }

  function check(): Promise<AccountPayment | null> {
    if (checking?.epoch === http.epoch) return checking.result;
    const result = checkOnce().finally(() => {
      // After a new sign-in a later check may have taken this place, and the end of the older one
      // must not clear it.
      if (checking?.result === result) checking = undefined;
    });
    checking = { epoch: http.epoch, result };
    return result;
  }

  /** The order as it is before the service hears of it. */
  async function draft({ planId, method }: AccountCheckoutInput): Promise<CheckoutOrder> {
    // The history is needed for the highest subscription id before the purchase: later, only a
    // higher id can be what this order bought. Without earlier ones it is 0.
    const [{ user, plans, paymentMethods }, earlier] = await Promise.all([summary(), history()]);
    const plan = plans.find(({ id }) => id === planId);
    if (!plan || !paymentMethods.some(({ type }) => type === method)) {
      throw invalidInput('Choose a current server plan and payment method');
    }
    if (!isPurchasable(plan)) {
      throw new AccountError(
        'non_default_group_required',
        'Choose a subscription with an explicit non-default group',
      );
    }
    // An order that got lost on its way is begun again in its place.
    const last = newest();
    const id = last && wasLost(last) ? last.id : randomUUID();
    // The same id gives the same key name, so an order begun again keeps the name by which its key
    // is found.
    const digest = createHash('sha256').update(id).digest('hex');
    return {
      id,
      userId: user.id,
      planId,
      method,
      expectedGroup: plan.group,
      tradeNo: '',
      url: '',
      form: {},
      tokenName: `Tessary-${digest.slice(0, 20)}`,
      creationAttempted: false,
      lastSubscriptionId: Math.max(0, ...earlier.map(({ id }) => id)),
      state: 'unknown',
    };
  }

  async function placeOrder(input: AccountCheckoutInput): Promise<CheckoutOrder> {
    const { epoch } = http;
    const { replaceOrderId } = input;
    const last = newest();
    // Only the newest order can be replaced, and only while it is pending.
    const isAsSeen = last?.id === replaceOrderId && last?.state === 'pending';
    if (replaceOrderId !== undefined && !isAsSeen) throw orderChanged();
    const unpaid = () => orders().filter(({ state }) => state === 'pending').length;
    const before = unpaid();
    // A pending order may have been paid since the last look, so ask before selling another.
    if (before > 0) {
      await check();
      http.assertEpoch(epoch);
    }
    if (orders().some(isUnsettledOrder)) {
      throw new AccountError(
        'checkout_pending',
        'Resolve unconfirmed orders or paid key setup before creating another order',
      );
    }
    // Stop if the order was paid meanwhile: another one would cost once more.
    if (unpaid() < before) throw orderChanged();
    // Nothing is stored up to here, so a failure in the draft leaves the ledger as it was.
    const order = await draft(input);
    http.assertEpoch(epoch);
    ledger.write(order);

    let reply: AccountReply;
    try {
      const path = `/api/subscription/${payPath(order.method)}/pay`;
      const body = { plan_id: order.planId, payment_method: order.method };
      reply = await http.authenticated(path, 'POST', body);
    } catch (error) {
      const isRefused = error instanceof AccountError && error.rejected;
      const reason = accountReason(error, 'Checkout creation failed');
      // Only a clear refusal makes the order failed. After a lost answer the service may have it,
      // so it stays unknown and blocks new orders until a check.
      ledger.write({ ...order, state: isRefused ? 'failed' : 'unknown', error: reason });
      throw error;
    }
    http.assertEpoch(epoch);
    // If the page cannot be read, this throws before the write and the order stays unknown, as
    // first stored. The page's number, address and form replace the empty ones of the draft.
    const pending: CheckoutOrder = {
      ...order,
      ...paymentPageOf(reply, order.method),
      state: 'pending',
    };
    ledger.write(pending);
    return pending;
  }

  return {
    summary,

    async subscriptions() {
      const found = await history();
      // Seconds to add to a service time. With a service 40 days ahead this is -3456000.
      const difference = Math.round(Date.now() / 1000 - http.now());
      return found.map((subscription) => atLocalTime(subscription, difference));
    },

    payments: () => orders().map(publicPayment),

    async checkout(input) {
      const checked = readInput(input);
      if (isOrdering) {
        throw new AccountError('checkout_busy', 'Checkout is already being created');
      }
      // Nothing is awaited between the test and this line, so two calls cannot both get past it.
      isOrdering = true;
      try {
        return await placeOrder(checked);
      } finally {
        // Also after a failure, or no further checkout would be possible.
        isOrdering = false;
      }
    },

    async reopen(orderId) {
      if (orderId !== undefined && !isOrderId(orderId)) {
        throw invalidInput('Invalid order identity');
      }
      const { epoch } = http;
      const find = () => {
        // Without an id this is the newest order of any state; an older pending one is not
        // searched for.
        const order = orders().find(({ id }) => orderId === undefined || id === orderId);
        if (order?.state === 'pending' && trimmed(order.tradeNo)) return order;
        throw notPending();
      };
      const order = find();
      // Called only for its error: a stored address that does not pass must not be opened.
      secureCheckoutURL(order.url);
      await summary();
      http.assertEpoch(epoch);
      // The order may have been paid in the meantime. Then the second find fails, and the buyer is
      // not sent to pay again.
      await checkOrder(order);
      http.assertEpoch(epoch);
      return find();
    },

    check,
  };
}
