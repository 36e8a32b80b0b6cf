import type { PaymentWindow } from './contract.ts';
import { AccountError } from './error.ts';

/** Still to be built: until then, orders cannot be paid here. */
export const restingPaymentWindow: PaymentWindow = {
  async open() {
    throw new AccountError('checkout_unavailable', 'account.paymentPageUnavailable');
  },
  close() {},
};
