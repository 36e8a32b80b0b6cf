/*
 * Sells plans: a request to pay finds or makes a pending order and answers with the address of its
 * payment page. The three ways of paying share `orderFor` and `pageOf` and differ in the shape of
 * their answers. No route here marks an order as paid; that is left to `payOrder`, which makes the
 * subscription and is exported together with `planOf` and `isSlow`. Orders stay in the store after
 * payment and make up the user's history.
 */
import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Route } from '../http.ts';
import { accountRoute, nowInSeconds, Refusal } from './envelope.ts';
import { newSubscription, PLANS } from './plans.ts';
import type { Store, SubscriptionOrder, User } from './store.ts';

/** `slow`: the payment page takes its time, and so does the money. */
const PAYMENT_METHODS = [
  { type: 'alipay', name: 'Alipay' },
  { type: 'wxpay', name: 'WeChat Pay' },
  { type: 'creem', name: 'Credit card' },
  { type: 'waffo_pancake', name: 'PayPal' },
  { type: 'bank', name: 'Slow bank', slow: true },
];

/**
 * Gives `undefined` when the plan of an old order is no longer in `PLANS`, so callers have to
 * allow for that.
 */
export const planOf = (order: SubscriptionOrder) => PLANS.find(({ id }) => id === order.planId);

/**
 * Looks the method of the order up in the table: `bank` gives true, `alipay` false, and so does a
 * method that is not listed.
 */
export const isSlow = ({ method }: SubscriptionOrder): boolean =>
  PAYMENT_METHODS.some(({ type, slow }) => type === method && slow);

/** The only way to a subscription. An order that is paid already stays as it is. */
export async function payOrder(store: Store, order: SubscriptionOrder): Promise<void> {
  const user = store.state.users.find(({ id }) => id === order.userId);
  const plan = planOf(order);
  // An order whose user or plan no longer exists is also left alone. It stays pending, and the
  // caller is not told.
  if (order.status === 'success' || !user || !plan) return;
  // Set before the first `await`. A second call that comes in while the store is being saved finds
  // `success` and returns, so one order does not yield two subscriptions.
  order.status = 'success';
  newSubscription(store, user, plan);
  await store.save();
}

export interface OrderRoutesOptions {
  store: Store;
  userOf(request: IncomingMessage): User;
}

export function orderRoutes({ store, userOf }: OrderRoutesOptions): Route[] {
  // Taken once for all routes. This works because orders are only pushed here; if the array were
  // replaced, as deleting does with keys, these routes would go on with the old one.
  const { orders } = store.state;

  /** Finds or makes an order: the same one until it is paid. */
  async function orderFor(
    user: User,
    planId: unknown,
    method: unknown,
  ): Promise<SubscriptionOrder> {
    // Both values come straight from the body, so they are checked against the tables before an
    // order is made.
    const plan = PLANS.find(({ id }) => id === planId);
    if (!plan || !PAYMENT_METHODS.some(({ type }) => type === method)) {
      throw new Refusal(400, 'This plan cannot be bought in this way.', 'BAD_REQUEST');
    }
    // Asking twice for the same plan and method gives the same order, with the same trade number
    // and page. Another method opens an order of its own. Nothing is awaited between this search
    // and the `push`, so two requests at once cannot both miss the open order.
    const open = orders.find(
      (order) =>
        order.userId === user.id &&
        order.planId === plan.id &&
        order.method === method &&
        order.status === 'pending',
    );
    if (open) return open;
    // `tradeNo` takes the first 14 digits of the ISO time, which run from year to second, and
    // appends an id from the store, so two orders within one second still differ. `ticket` is 16
    // random bytes as 32 hex digits; it alone leads to the payment page, and the list of orders
    // does not show it.
    const order: SubscriptionOrder = {
      tradeNo: `${new Date().toISOString().replace(/\D/g, '').slice(0, 14)}${store.nextId()}`,
      ticket: randomBytes(16).toString('hex'),
      userId: user.id,
      planId: plan.id,
      method: String(method),
      status: 'pending',
      createdAt: nowInSeconds(),
    };
    orders.push(order);
    await store.save();
    return order;
  }

  /** At the address by which the caller knows the service. */
  const pageOf = (order: SubscriptionOrder, { headers }: IncomingMessage) =>
    `http://${headers.host}/api/payment/${order.ticket}`;

  return [
    accountRoute('GET', /^\/api\/user\/topup\/info$/, ({ request }) => {
      // Called only so that a request for which `userOf` throws gets no answer; the ways of paying
      // are the same for each user.
      userOf(request);
      return {
        data: {
          pay_methods: PAYMENT_METHODS.map(({ type, name }) => ({ type, name })),
          enable_online_topup: true,
          enable_creem_topup: true,
          enable_waffo_pancake_topup: true,
        },
      };
    }),

    accountRoute('GET', /^\/api\/user\/topup\/self$/, ({ request, url }) => {
      const user = userOf(request);
      const keyword = url.searchParams.get('keyword') ?? '';
      // `filter` and `map` make new arrays, so `reverse` puts the newest first without touching
      // the stored order. An empty keyword is part of any trade number and keeps all of the user's
      // orders.
      const items = orders
        .filter((order) => order.userId === user.id && order.tradeNo.includes(keyword))
        .map((order) => ({
          trade_no: order.tradeNo,
          user_id: order.userId,
          status: order.status,
          payment_method: order.method,
          money: planOf(order)?.price_amount,
          create_time: order.createdAt,
        }))
        .reverse();
      // There is a single page: of 130 matches the newest 100 are sent, while `total` says 130.
      return { data: { page: 1, page_size: 100, total: items.length, items: items.slice(0, 100) } };
    }),

    // This way of paying posts a form to the payment page; the others visit it.
    accountRoute('POST', /^\/api\/subscription\/epay\/pay$/, async ({ request, body }) => {
      // `orderFor` has saved the order before the address goes out, so the page can find it by its
      // ticket. Here the address stands beside `data`; the two routes below put it inside, each
      // under a name of its own.
      const order = await orderFor(userOf(request), body.plan_id, body.payment_method);
      return {
        url: pageOf(order, request),
        data: {
          out_trade_no: order.tradeNo,
          type: order.method,
          name: planOf(order)?.title,
          money: planOf(order)?.price_amount,
        },
      };
    }),
    accountRoute('POST', /^\/api\/subscription\/creem\/pay$/, async ({ request, body }) => {
      const order = await orderFor(userOf(request), body.plan_id, body.payment_method);
      return { data: { checkout_url: pageOf(order, request), order_id: order.tradeNo } };
    }),
    accountRoute('POST', /^\/api\/subscription\/waffo-pancake\/pay$/, async ({ request, body }) => {
      const order = await orderFor(userOf(request), body.plan_id, body.payment_method);
      return { data: { pay_link: pageOf(order, request), order_id: order.tradeNo } };
    }),
  ];
}
