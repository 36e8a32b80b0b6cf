/*
 * Serves the HTML pages on which an order is looked up by its ticket, shown, and paid or refused.
 * The form from `showOrder` posts to the decision route, which hands a paid order to `payOrder`
 * and redirects to a closing page. Orders for which `isSlow` holds wait before their page and
 * again before the payment, and that second wait outlasts the response.
 */
import type { ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { type Route, ServiceError } from '../http.ts';
import { isSlow, payOrder, planOf } from './orders.ts';
import type { Store, SubscriptionOrder } from './store.ts';

const STYLE = `
  body { font: 15px/1.5 system-ui, sans-serif; max-width: 26rem; margin: 12vh auto; padding: 0 1rem }
  h1 { font-size: 1.3rem }
  p { margin: .5rem 0 1.5rem }
  button { font: inherit; padding: .5rem 1.2rem; margin-right: .5rem }`;

export interface PaymentPagesOptions {
  store: Store;
  /** How long the slow ways of paying take to show their page, and again to confirm. */
  slowSeconds: number;
}

/**
 * The pages on which orders are paid, in the place of a payment provider. The address of an order
 * is enough to pay it. Paid or not, the buyer is sent back to the service's own site.
 */
export function paymentPages({ store, slowSeconds }: PaymentPagesOptions): Route[] {
  function orderOf({ ticket }: Record<string, string>): SubscriptionOrder {
    const order = store.state.orders.find((one) => one.ticket === ticket);
    if (order) return order;
    throw new ServiceError(404, 'There is no such order.');
  }

  async function showOrder(order: SubscriptionOrder, response: ServerResponse) {
    if (isSlow(order)) await wait(slowSeconds * 1000);
    const plan = planOf(order);
    const what = `${plan?.title} for ${plan?.price_amount} ${plan?.currency}`;
    // The status is read after the wait, so an order that was paid meanwhile gets the page without
    // buttons.
    if (order.status === 'success') {
      sendPage(response, 'This order is paid', `${what}. There is nothing left to pay.`);
      return;
    }
    const back = `/api/payment/${order.ticket}`;
    sendPage(
      response,
      'Pay your order',
      `${what}, order ${order.tradeNo}.`,
      `<form method="post" action="${back}/pay"><button id="pay">Pay</button>
      <button id="refuse" formaction="${back}/refuse">Refuse</button></form>`,
    );
  }

  const show = (method: Route['method']): Route => ({
    method,
    path: /^\/api\/payment\/(?<ticket>\w+)$/,
    // `orderOf` runs before `showOrder`, so an unknown ticket is refused without the slow wait.
    handle: ({ params, response }) => showOrder(orderOf(params), response),
  });

  return [
    show('GET'),
    show('POST'),
    {
      method: 'POST',
      path: /^\/api\/payment\/(?<ticket>\w+)\/(?<decision>pay|refuse)$/,
      async handle({ params, response }) {
        const order = orderOf(params);
        if (params.decision === 'pay') {
          // With `slowSeconds` at 3, a slow order is paid 3000 ms after the click, while the
          // redirect below goes out at once. Any other order is paid before the redirect.
          const paid = wait(isSlow(order) ? slowSeconds * 1000 : 0).then(() =>
            payOrder(store, order),
          );
          // A failure of a quick payment rejects the handler. Nobody awaits a slow one, so it
          // needs its own `catch`: Node ends the process on an unhandled rejection by default.
          if (!isSlow(order)) await paid;
          else paid.catch(console.error);
        }
        // Status 303 makes the browser fetch the closing page with GET, so reloading that page
        // does not post the decision again.
        response.writeHead(303, { location: `/orders/${params.decision}` }).end();
      },
    },
    {
      method: 'GET',
      path: /^\/orders\/(?<decision>pay|refuse)$/,
      handle: ({ params, response }) =>
        sendPage(
          response,
          params.decision === 'pay' ? 'Thank you' : 'Nothing was paid',
          'Go back to the application. It knows by itself what has become of the order.',
        ),
    },
  ];
}

/** All texts are the service's own. */
function sendPage(response: ServerResponse, title: string, text: string, actions = ''): void {
  // The policy blocks scripts and outside resources. It has to allow inline styles for the
  // `<style>` element and forms to the same origin for the two buttons.
  response
    .writeHead(200, {
      'content-type': 'text/html; charset=utf-8',
      'content-security-policy':
        "default-src 'none'; style-src 'unsafe-inline'; form-action 'self'; frame-ancestors 'none'",
      'cache-control': 'no-store',
    })
    .end(`<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${title}</title>
<style>${STYLE}</style>
<h1>${title}</h1>
<p>${text}</p>
${actions}
</html>
`);
}
