/*
 * Runs the account billing from price list to finished API key against a service whose answers are
 * set by route. The shared answers are put back before each test, and a test then overrides just
 * the routes it is about. setUp gives a fresh billing object over an in-memory ledger, so a test
 * can look at the stored orders as well as at the public results. The usual path is checkout,
 * which leaves a pending order, then check, which finds the payment, makes the key and hands it to
 * saveKey. Counts of requests by route show that nothing is ordered or created twice.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { accountAccess } from '#shared/account';
import { createAccountService, profile, refusal, session } from '#test/account-service';
import type { CheckoutOrder } from '../contract.ts';

const service = await createAccountService();
const { AccountHttp } = await import('../session/http.ts');
const { createAccountBilling } = await import('./billing.ts');

const PLANS = 'GET /api/subscription/plans';
const SETTINGS = 'GET /api/user/topup/info';
const SUBSCRIPTIONS = 'GET /api/subscription/self';
const PAY = 'POST /api/subscription/epay/pay';
const PAYMENTS = 'GET /api/user/topup/self';
const SEARCH = 'GET /api/token/search';
const CREATE = 'POST /api/token/';

/**
 * The group studio has to agree in four places for an order to succeed: here, in the user's
 * groups, in the order and on the key that is made.
 */
const plan = {
  id: 2,
  title: 'Cutter',
  price_amount: 88,
  currency: 'CNY',
  upgrade_group: 'studio',
};
/**
 * Times are in seconds. The end lies an hour ahead, so the subscription is in force unless a test
 * changes it.
 */
const subscription = {
  id: 5,
  user_id: 7,
  plan_id: 2,
  status: 'active',
  end_time: Math.floor(Date.now() / 1000) + 3600,
};
/**
 * The address stands beside the data, not in it. The amount is a number here and comes out of
 * checkout as the text '88', since it becomes a form field.
 */
const page = { more: { url: 'https://pay.example/form' }, data: { out_trade_no: 'T1', money: 88 } };
const order = { planId: 2, method: 'alipay' };

/** The keys that the service has. */
let tokens: { id: number; name: string }[] = [];

beforeEach(() => {
  tokens = [];
  service.answer({
    'GET /api/user/self': { data: { ...profile, group: 'studio' } },
    'GET /api/user/self/groups': { data: { default: {}, studio: {} } },
    [PLANS]: { data: [{ plan }, { plan: { enabled: false } }] },
    [SETTINGS]: {
      data: {
        pay_methods: ['alipay', 'stripe', 'creem', 'waffo_pancake', 'waffo_x'].map((type) => ({
          type,
          name: type,
        })),
        enable_online_topup: true,
        enable_creem_topup: true,
      },
    },
    [SUBSCRIPTIONS]: { data: { subscriptions: [{ subscription }] } },
    [PAY]: page,
    [PAYMENTS]: { data: { items: [{ trade_no: 'T1', status: 'success', user_id: 7 }] } },
    // A function, so that a search counts the keys that exist when it arrives and not those at the
    // time of the setting.
    [SEARCH]: () => ({ data: { items: tokens, total: tokens.length } }),
    // The first key gets id 40, the only one whose value can be read by the route below. A second
    // one would get 41 and fail there.
    [CREATE]({ body }) {
      const key = { name: String(body.name), group: 'studio', user_id: 7, status: 1 };
      tokens.push({ id: 40 + tokens.length, ...key });
      return {};
    },
    'POST /api/token/40/key': { data: { key: 'sk-new' } },
  });
});

/**
 * The array passed in is the ledger's own storage, so what a test sees or changes in orders is
 * what billing reads next.
 */
function setUp(stored: CheckoutOrder[] = []) {
  const orders = stored;
  const ledger = {
    // Copies go out, so that billing can change a stored order only through write or forget.
    list: () => structuredClone(orders),
    read: () => structuredClone(orders[0] ?? null),
    // A known id is replaced where it stands and a new one goes to the front, because billing
    // takes the first order for the newest.
    write(next: CheckoutOrder) {
      const index = orders.findIndex(({ id }) => id === next.id);
      if (index < 0) orders.unshift(next);
      else orders[index] = next;
    },
    forget({ id }: CheckoutOrder) {
      orders.splice(
        orders.findIndex((order) => order.id === id),
        1,
      );
    },
    flush: async () => {},
  };
  const http = new AccountHttp({ readAuth: () => session, writeAuth() {}, persistent: true });
  const saveKey = vi.fn(async () => {});
  // No key counts as chosen by the user, so this never holds back the deletion of a spare one.
  const isChosenKey = () => false;
  const billing = createAccountBilling({ http, ledger, saveKey, isChosenKey });
  return { orders, saveKey, http, billing };
}

it('offers the plans on sale, and the ways of paying whose orders can be found again', async () => {
  const { plans, paymentMethods, groups } = await setUp().billing.summary();
  // The second plan is not enabled and is left out without harm to the first.
  expect(plans).toMatchObject([{ id: 2, price: 88, group: 'studio' }]);
  expect(paymentMethods.map(({ type }) => type)).toEqual(['alipay', 'creem']);
  expect(groups).toEqual(['default', 'studio']);
});

it.each([
  [PLANS, [{ plan: { ...plan, currency: undefined } }], 'Invalid subscription price or identity'],
  [PLANS, [{}], 'Invalid subscription plan'],
  [SETTINGS, { pay_methods: [{ type: 'a b', name: '' }] }, 'Invalid payment method'],
])('shows nothing of a price list that is damaged: %s %j', async (what, data, message) => {
  // One bad row fails the whole summary; it is not just dropped from the list.
  service.answer({ [what]: { data } });
  await expect(setUp().billing.summary()).rejects.toMatchObject({ message });
});

it.each([
  [{ status: 'paused' }, { status: 'unknown' }],
  [
    { start_time: 0, amount_used: 3 },
    { startsAt: undefined, amountUsed: 3 },
  ],
  [{ user_id: 8 }, 'Invalid subscription identity'],
  [{ start_time: 10, end_time: 10 }, 'Invalid subscription date range'],
  [{ start_time: 1.5 }, 'Invalid subscription timestamp'],
  [{ amount_total: -1 }, 'Invalid subscription usage'],
])('reads a subscription with %j', async (more, expected) => {
  // The end at 20 seconds is long past, which does no harm to reading. It only has to come after
  // the start: a start of 10 with an end of 10 is refused.
  const rows = [{ subscription: { ...subscription, end_time: 20, ...more } }];
  service.answer({ [SUBSCRIPTIONS]: { data: { all_subscriptions: rows } } });
  const found = setUp().billing.subscriptions();
  // A text in the table is the message of a failure, an object is what the row must be read as.
  if (typeof expected === 'string') await expect(found).rejects.toThrow(expected);
  else expect(await found).toMatchObject([expected]);
});

it('stores an order before the service hears of it, and makes one key once it is paid', async () => {
  const { billing, orders, saveKey } = setUp();
  service.answer({
    [PAY]() {
      // This runs while the request is being answered, so the order must have been written before
      // it was sent.
      expect(orders).toMatchObject([{ state: 'unknown' }]);
      return page;
    },
  });
  expect(await billing.checkout(order)).toMatchObject({
    state: 'pending',
    tradeNo: 'T1',
    url: 'https://pay.example/form',
    form: { out_trade_no: 'T1', money: '88' },
  });
  // Both calls get the same running promise. Two separate runs could each find no key and ask for
  // one.
  await Promise.all([billing.check(), billing.check()]);
  expect(billing.payments()).toMatchObject([{ state: 'configured', group: 'studio' }]);
  // The payment address and the key's name are in the stored order but must not be in what
  // payments gives out.
  expect(JSON.stringify(billing.payments())).not.toMatch(/pay\.example|Tessary-/);
  expect(saveKey).toHaveBeenCalledExactlyOnceWith('sk-new', { userId: 7, tokenId: 40 });
  // For a configured order this only looks for spare keys, so the number of creations stays at
  // one.
  await billing.check();
  expect(service.count(CREATE)).toBe(1);
  await expect(billing.reopen()).rejects.toThrow('account.paymentNotPending');
});

it('sets a plan up though another one was bought since', async () => {
  const { billing } = setUp();
  // The user's current group is fleet, but studio is still among the groups they may use, and that
  // is what setup asks for.
  service.answer({ 'GET /api/user/self': { data: { ...profile, group: 'fleet' } } });
  await billing.checkout(order);
  expect(await billing.check()).toMatchObject({ state: 'configured', group: 'studio' });
});

it.each([
  ['creem', { checkout_url: 'https://pay.example/a', order_id: 'T2' }, 'https://pay.example/a'],
  ['creem', { pay_link: 'http://pay.example/a' }, 'requires a secure HTTPS destination'],
  ['creem', { pay_link: 'https://me:pw@pay.example' }, 'requires a secure HTTPS destination'],
  ['creem', { pay_link: `${service.origin}/api/pay`, order_id: 'T2' }, `${service.origin}/api/pay`],
  ['creem', { pay_link: 'https://pay.example/a' }, 'The order has no number'],
  ['alipay', { money: 88 }, 'The order has no number'],
  ['alipay', { deep: {} }, 'Invalid payment form'],
])('sends the buyer by %s to %j only where that is safe', async (method, data, expected) => {
  // The replaced data keeps the valid address of the page, so the alipay rows fail on the order
  // number or the form and not on the address.
  service.answer({ [PAY]: { ...page, data }, 'POST /api/subscription/creem/pay': { data } });
  const { billing } = setUp();
  const ordered = billing.checkout({ planId: 2, method });
  // An expected value that parses as an address means success; otherwise it is part of the error
  // message.
  if (URL.canParse(expected)) expect((await ordered).url).toBe(expected);
  else {
    await expect(ordered).rejects.toThrow(expected);
    // The answer came but could not be used. The service may hold the order, so it stays unknown
    // and is not marked as failed.
    expect(billing.payments()).toMatchObject([{ state: 'unknown' }]);
  }
});

it('lets an order whose answer got lost be begun again in its place', async () => {
  const { billing, orders } = setUp();
  // A redirect is not a refusal, so nobody can tell whether the order was taken.
  service.answer({ [PAY]: { status: 302 } });
  await expect(billing.checkout(order)).rejects.toMatchObject({ code: 'network_error' });
  // The unknown order blocks a second one before any request goes out, hence the single payment
  // request counted next.
  await expect(billing.checkout(order)).rejects.toMatchObject({ code: 'checkout_pending' });
  expect(service.count(PAY)).toBe(1);
  // With no checkout running, the check turns the unknown order into a failed one without an
  // error, which the next checkout recognizes as lost.
  await billing.check();
  service.answer({ [PAY]: page });
  await billing.checkout(order);
  // Exactly one order remains, because the new one took over the id of the lost one and so
  // replaced it in the ledger.
  expect(orders).toMatchObject([{ state: 'pending' }]);
});

it('keeps a refused order beside the next one', async () => {
  const { billing } = setUp();
  service.answer({ [PAY]: refusal(400, 'SOLD_OUT', 'Sold out') });
  await expect(billing.checkout(order)).rejects.toMatchObject({ code: 'SOLD_OUT' });
  service.answer({ [PAY]: page });
  await billing.checkout(order);
  // A failed order with a reason keeps its id, so the next one gets its own and goes in front.
  expect(billing.payments()).toMatchObject([
    { state: 'pending' },
    { state: 'failed', error: 'Sold out' },
  ]);
});

// Plan 3 is not on sale and stripe is not offered. With an empty ledger no id can be the pending
// order to replace, and an empty id is refused before the ledger is looked at.
it.each([
  [{ planId: 3, method: 'alipay' }, 'invalid_input'],
  [{ planId: 2, method: 'stripe' }, 'invalid_input'],
  [{ ...order, replaceOrderId: 'another' }, 'checkout_pending'],
  [{ ...order, replaceOrderId: '' }, 'invalid_input'],
])('places no order for %j', async (input, code) => {
  const { billing, orders } = setUp();
  await expect(billing.checkout(input)).rejects.toMatchObject({ code });
  // The refusals come before the draft is written, so they leave no trace.
  expect(orders).toEqual([]);
});

// The refusal does not depend on letter case, as 'Default' and 'AUTO' show.
it.each(['', 'Default', 'AUTO'])('sells no plan that leads to the group "%s"', async (group) => {
  service.answer({ [PLANS]: { data: [{ plan: { ...plan, upgrade_group: group } }] } });
  const ordered = setUp().billing.checkout(order);
  await expect(ordered).rejects.toMatchObject({ code: 'non_default_group_required' });
});

it('waits for what was paid for, and sells nothing else until it is there', async () => {
  const { billing } = setUp();
  await billing.checkout(order);
  // The payment still reads as a success, but no subscription is listed, neither active nor ended.
  // So the order is neither set up nor forgotten.
  service.answer({ [SUBSCRIPTIONS]: { data: { subscriptions: [] } } });
  expect(await billing.check()).toMatchObject({
    state: 'provision_error',
    error: 'Payment is confirmed; waiting for the subscription to activate',
  });
  await expect(billing.checkout(order)).rejects.toMatchObject({ code: 'checkout_pending' });
  service.answer({ [SUBSCRIPTIONS]: { data: { subscriptions: [{ subscription }] } } });
  // The check takes the order up from provision_error, so an order that got stuck needs nothing
  // but another look.
  expect(await billing.check()).toMatchObject({ state: 'configured' });
});

const past = Math.floor(Date.now() / 1000) - 3600;

it.each([
  ['sells again', 'had expired', { status: 'expired', end_time: past }, true],
  ['sells again', 'was cancelled', { status: 'cancelled' }, true],
  ['waits', 'is still to come after an earlier one', { id: 4, status: 'expired' }, false],
  ['waits', 'is held back', { status: 'held' }, false],
  ['waits', 'was ordered by an older version', { status: 'expired' }, false],
])('%s when what was paid for %s at the first look', async (_, when, found, isForgotten) => {
  // Nothing is listed as active; the one subscription appears only in the full history, where
  // ended ones are looked for.
  const has = (more: object) => ({
    [SUBSCRIPTIONS]: {
      data: {
        subscriptions: [],
        all_subscriptions: [{ subscription: { ...subscription, ...more } }],
      },
    },
  });
  const { billing, orders } = setUp();
  // Checkout remembers 4 as the highest id so far. Afterwards id 5 counts as what was bought,
  // while id 4 is the earlier one and proves nothing.
  service.answer(has({ id: 4, status: 'expired' }));
  await billing.checkout(order);
  // Without the remembered id no subscription can be told to be newer, so the order is kept.
  if (when.includes('older version')) delete orders[0]?.lastSubscriptionId;
  service.answer(has(found));
  await billing.check();
  const again = billing.checkout(order);
  // A forgotten order leaves the ledger and frees the way. Otherwise it stays as provision_error
  // and blocks the next purchase.
  if (isForgotten) expect(await again).toMatchObject({ state: 'pending' });
  else await expect(again).rejects.toMatchObject({ code: 'checkout_pending' });
});

it.each([-40, 40])('sets up what was bought with a clock that is %d days off', async (days) => {
  // For 40 days this is 3456000 seconds, far more than the hour that the subscription lasts, so
  // mixing up the two clocks would make it look not begun or long ended.
  const ahead = days * 24 * 3600;
  const start = Math.floor(Date.now() / 1000) + ahead;
  const bought = { ...subscription, start_time: start, end_time: start + 3600 };
  service.setClockAhead(ahead);
  service.answer({ [SUBSCRIPTIONS]: { data: { subscriptions: [{ subscription: bought }] } } });
  const { billing, http } = setUp();
  await billing.checkout(order);
  expect(await billing.check()).toMatchObject({ state: 'configured' });
  // The times handed out are shifted to the local clock: a start 3456000 seconds ahead gets as
  // much taken off and becomes about now.
  const standing = { user: http.currentUser, subscriptions: await billing.subscriptions() };
  expect(accountAccess(standing, Date.now() / 1000)).toBe('subscribed');
});

it('finds the key again whose answer got lost', async () => {
  const { billing } = setUp();
  const { tokenName } = await billing.checkout(order);
  service.answer({
    [CREATE]() {
      // The key is made although the answer is useless. The first check reports an error; the
      // second finds the key by its name and creates none.
      tokens.push({ id: 40, name: tokenName, ...{ group: 'studio', user_id: 7, status: 1 } });
      return { status: 302 };
    },
  });
  expect(await billing.check()).toMatchObject({ state: 'provision_error' });
  expect(await billing.check()).toMatchObject({ state: 'configured' });
  expect(service.count(CREATE)).toBe(1);
});

it('works with the older key when the request for it has arrived twice', async () => {
  const { billing, saveKey } = setUp();
  service.answer({
    [CREATE]({ body }) {
      const key = { name: String(body.name), group: 'studio', user_id: 7, status: 1 };
      // The younger key comes first in the list, so taking the first one found would give 41. The
      // lowest id, 40, must win.
      tokens.push({ id: 41, ...key }, { id: 40, ...key });
      return {};
    },
  });
  await billing.checkout(order);
  expect(await billing.check()).toMatchObject({ state: 'configured' });
  expect(saveKey).toHaveBeenCalledExactlyOnceWith('sk-new', { userId: 7, tokenId: 40 });
});

it('deletes the key that a late request for it leaves, and then looks no more', async () => {
  const { billing, orders } = setUp();
  const { tokenName } = await billing.checkout(order);
  await billing.check();
  // Key 39 bears the order's name and is spare although its id is lower, since the order already
  // works with 40. Key 38 has another name and must stay.
  tokens.push({ id: 39, name: tokenName }, { id: 38, name: 'desk' });
  service.answer({ 'DELETE /api/token/39': {} });
  // Only the date is faked; real timers keep running for the requests.
  vi.useFakeTimers({ toFake: ['Date'] });
  try {
    // A day is well past the hour in which a late key may turn up. The check still looks one last
    // time, deletes, and then ends the search for good.
    vi.advanceTimersByTime(24 * 3600_000);
    await billing.check();
  } finally {
    vi.useRealTimers();
  }
  const deleted = () => service.asked.filter(({ what }) => what.startsWith('DELETE'));
  expect(deleted()).toMatchObject([{ what: 'DELETE /api/token/39' }]);
  expect(orders).toMatchObject([{ state: 'configured', tokenId: 40 }]);
  const searches = service.count(SEARCH);
  await billing.check();
  expect(service.count(SEARCH)).toBe(searches);
});

it.each([
  ['while its replacement is ordered', false],
  ['before that', true],
])('orders nothing in the place of an order that was paid %s', async (_, isKnown) => {
  const { billing } = setUp();
  const { id } = await billing.checkout(order);
  // With this check the order is already configured and the replacement is refused at once.
  // Without it, checkout itself finds the payment and stops.
  if (isKnown) await billing.check();
  const again = billing.checkout({ ...order, replaceOrderId: id });
  await expect(again).rejects.toMatchObject({ code: 'checkout_pending' });
  expect(billing.payments()).toMatchObject([{ state: 'configured' }]);
  expect(service.count(PAY)).toBe(1);
});

it('asks for a key again only when the first request has surely never arrived', async () => {
  const first = setUp();
  await first.billing.checkout(order);
  // Stands for an application that stopped after asking for the key: the order says so, but the
  // new billing object has not yet seen the key missing.
  const { billing, orders } = setUp(
    first.orders.map((one) => ({ ...one, creationAttempted: true })),
  );
  vi.useFakeTimers({ toFake: ['Date'] });
  try {
    // The first look starts the wait of 5000 ms. At 0 and 4000 no key may be asked for; the 1000
    // added after the loop reach the limit exactly, which is enough.
    for (const wait of [0, 4000]) {
      vi.advanceTimersByTime(wait);
      expect(await billing.check()).toMatchObject({ state: 'provision_error' });
      expect(service.count(CREATE)).toBe(0);
    }
    vi.advanceTimersByTime(1000);
    await billing.check();
    expect(orders).toMatchObject([{ state: 'configured', tokenId: 40 }]);
  } finally {
    vi.useRealTimers();
  }
});

/**
 * Ids count from 1, and the group is default, which never fits an order for studio.
 */
const of = (...names: string[]) => ({
  items: names.map((name, id) => ({ id: id + 1, name, group: 'default', user_id: 7, status: 1 })),
  total: names.length,
});

it.each([
  ['a search that was cut short', () => ({ items: [], total: 2 }), /search is incomplete/],
  ['a key in another group', (name: string) => of(name), /did not match/],
])('makes no key after %s', async (_, found, error) => {
  const { billing } = setUp();
  const { tokenName } = await billing.checkout(order);
  // An empty page with a total of 2 does not prove that the key is missing, and a key with the
  // right name but the wrong group is a conflict. Neither may lead to a creation.
  service.answer({ [SEARCH]: { data: found(tokenName) } });
  expect(await billing.check()).toMatchObject({ error: expect.stringMatching(error) });
  expect(service.count(CREATE)).toBe(0);
});
