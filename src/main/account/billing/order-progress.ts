import { type AccountSubscription, isOpenOrder } from '#shared/account';
import type { AccountBillingOptions, BillingSummary, CheckoutOrder } from '../contract.ts';
import { AccountError, accountReason } from '../error.ts';
import { hasActiveSubscription, isPaid } from './answers.ts';
import { createOrderKeys } from './order-key.ts';

export interface OrderProgressOptions extends AccountBillingOptions {
  summary(): Promise<BillingSummary>;
  /** All subscriptions that the user has and had, with times by the service's clock. */
  history(): Promise<AccountSubscription[]>;
}

/** Brings an order from its payment to the key that the agent works with, as far as it gets. */
export function createOrderProgress(options: OrderProgressOptions) {
  const { http, ledger, summary, history } = options;
  const keys = createOrderKeys(options);

  /** Fails while anything that was paid for is not in force yet. */
  async function setUp(order: CheckoutOrder, epoch: number): Promise<number> {
    const { user, groups } = await summary();
    http.assertEpoch(epoch);
    const { expectedGroup: group, userId } = order;
    // The user's own group may be that of another plan, bought since.
    if (user.id !== userId || !groups.includes(group)) {
      throw new AccountError(
        'non_default_group_required',
        'Payment is confirmed but the expected non-default group is not active yet',
      );
    }
    const subscriptions = await http.ask(epoch, '/api/subscription/self');
    if (!hasActiveSubscription(subscriptions, order, http.now())) {
      throw new AccountError(
        'subscription_pending',
        'Payment is confirmed; waiting for the subscription to activate',
      );
    }
    return keys.provision(order, epoch);
  }

  /** Whether what was paid for has begun and ended before this computer could set it up. */
  async function isOver(order: CheckoutOrder): Promise<boolean> {
    // Of an order that an older version has placed, nobody knows what came of it.
    const { planId, lastSubscriptionId = Number.POSITIVE_INFINITY } = order;
    const bought = (await history()).filter(
      (one) => one.planId === planId && one.id > lastSubscriptionId,
    );
    const hasEnded = ({ status, expiresAt = Number.POSITIVE_INFINITY }: AccountSubscription) =>
      ['expired', 'cancelled'].includes(status) || expiresAt <= http.now();
    return bought.length > 0 && bought.every(hasEnded);
  }

  return async function goOn(order: CheckoutOrder): Promise<void> {
    const { epoch } = http;
    if (order.state === 'configured') {
      // The next look finds what is left: a key too many stands in nobody's way.
      await keys.removeSpare(order).catch(() => http.assertEpoch(epoch));
      return;
    }
    if (!isOpenOrder(order) || !order.tradeNo) return;
    let paid = order;
    if (order.state === 'pending') {
      const query = `keyword=${encodeURIComponent(order.tradeNo)}&p=1&page_size=100`;
      const payments = await http.ask(epoch, `/api/user/topup/self?${query}`);
      if (!isPaid(payments, order.tradeNo, order.userId)) return;
      paid = { ...order, state: 'paid' };
      ledger.write(paid);
    }
    const present = () => ledger.list(order.userId).find(({ id }) => id === order.id) ?? paid;
    try {
      const tokenId = await setUp(paid, epoch);
      const group = order.expectedGroup;
      ledger.write({ ...present(), tokenId, group, state: 'configured', error: undefined });
    } catch (error) {
      http.assertEpoch(epoch);
      const hasEnded = await isOver(paid).catch(() => false);
      http.assertEpoch(epoch);
      if (hasEnded) {
        // Nothing is left to set up, and nothing in the way of buying again.
        ledger.forget(paid);
        return;
      }
      const reason = accountReason(error, 'API key setup failed');
      ledger.write({ ...present(), state: 'provision_error', error: reason });
    }
  };
}
