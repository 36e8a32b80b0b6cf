import { record } from '#shared/values';
import { invalidResponse } from '../checks.ts';
import type { AccountReply, CheckoutOrder } from '../contract.ts';
import { AccountError } from '../error.ts';
import { safePaymentNavigation } from '../payment-window/addresses.ts';

/** The service has an interface of its own for some ways of paying. */
export function payPath(method: string): string {
  if (method === 'creem') return 'creem';
  return ['waffo_pancake', 'waffo-pancake'].includes(method) ? 'waffo-pancake' : 'epay';
}

/** An address that may be shown to somebody who pays. Fails for every other. */
export function secureCheckoutURL(value: unknown): string {
  if (typeof value !== 'string') throw invalidResponse('Checkout URL is missing');
  if (!URL.canParse(value)) {
    throw new AccountError('unsafe_checkout', 'Invalid payment destination');
  }
  if (!safePaymentNavigation(value)) {
    throw new AccountError('unsafe_checkout', 'Checkout requires a secure HTTPS destination');
  }
  return new URL(value).href;
}

/** The service's number of an order. What is paid without one could never be found again. */
function numberOf(value: unknown): string {
  if (typeof value === 'string' && value.trim()) return value;
  throw invalidResponse('The order has no number');
}

/** Reads the page on which an order is paid from the answer to it. */
export function paymentPageOf(
  { data, url }: AccountReply,
  method: string,
): Pick<CheckoutOrder, 'url' | 'form' | 'tradeNo'> {
  const fields = record(data) ?? {};
  if (payPath(method) !== 'epay') {
    const address = secureCheckoutURL(fields.pay_link ?? fields.checkout_url);
    return { url: address, form: {}, tradeNo: numberOf(fields.order_id) };
  }
  const form = Object.entries(fields).map(([name, value]) => {
    if (typeof value === 'string' || typeof value === 'number') return [name, String(value)];
    throw invalidResponse('Invalid payment form');
  });
  return {
    url: secureCheckoutURL(url),
    form: Object.fromEntries(form),
    tradeNo: numberOf(fields.out_trade_no),
  };
}
