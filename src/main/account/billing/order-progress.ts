import { isOpenOrder } from '#shared/account';
import type { AccountBillingOptions, BillingSummary, CheckoutOrder } from '../contract.ts';
import { AccountError, accountReason } from '../error.ts';
import { hasActiveSubscription, isPaid } from './answers.ts';
import { createOrderKeys } from './order-key.ts';

export interface OrderProgressOptions extends AccountBillingOptions {
  summary(): Promise<BillingSummary>;
}

/** Brings an order from its payment to the key that the agent works with, as far as it gets. */
export function createOrderProgress(options: OrderProgressOptions) {
  const { http, ledger, summary } = options;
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

  return async function goOn(order: CheckoutOrder): Promise<void> {
    const { epoch } = http;
    if (order.state === 'configured') {
      // The next look finds what is left: a key too many stands in nobody's way.
      await keys.removeSpare(order).catch(() => http.assertEpoch(epoch));
      return;
    }
    if (!isOpenOrder(order) || !order.tradeNo) return;
    const query = `keyword=${encodeURIComponent(order.tradeNo)}&p=1&page_size=100`;
    const payments = await http.ask(epoch, `/api/user/topup/self?${query}`);
    if (!isPaid(payments, order.tradeNo, order.userId)) return;

    // One that is known to be paid keeps saying what it waits for.
    const paid: CheckoutOrder = order.state === 'pending' ? { ...order, state: 'paid' } : order;
    ledger.write(paid);
    const present = () => ledger.list(order.userId).find(({ id }) => id === order.id) ?? paid;
    try {
      const tokenId = await setUp(paid, epoch);
      const group = order.expectedGroup;
      ledger.write({ ...present(), tokenId, group, state: 'configured', error: undefined });
    } catch (error) {
      http.assertEpoch(epoch);
      const reason = accountReason(error, 'API key setup failed');
      ledger.write({ ...present(), state: 'provision_error', error: reason });
    }
  };
}
