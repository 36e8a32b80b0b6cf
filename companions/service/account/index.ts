/*
 * Puts together the account side of the service: it opens the store, fills it on the first run,
 * and builds the routes for signing in, plans, orders, texts and keys around the one `state`.
 * Account routes learn their user through `sessions`, whereas `admits` and `charge` work from the
 * value of an API key. A caller asks `admits` before serving a request and reports the tokens to
 * `charge` afterwards, which changes the counters in memory and then saves them. The same `store`
 * goes to each group of routes that changes accounts, so a key or subscription made in one is seen
 * by the others at once.
 */
import type { IncomingMessage } from 'node:http';
import { join } from 'node:path';
import type { Route } from '../http.ts';
import type { KeyGate } from '../key.ts';
import { accountRoute, Refusal } from './envelope.ts';
import { isUsable, keyRoutes } from './keys.ts';
import { orderRoutes } from './orders.ts';
import { paymentPages } from './payment-page.ts';
import {
  activeSubscriptionsOf,
  groupOf,
  groupsOf,
  PLANS,
  QUOTA_PER_DOLLAR,
  subscriptionsOf,
  YUAN_PER_DOLLAR,
} from './plans.ts';
import { seedAccounts } from './seed.ts';
import { createSessions } from './sessions.ts';
import { type AccountRules, signInRoutes } from './sign-in.ts';
import { openStore, type User } from './store.ts';
import { textRoutes } from './texts.ts';

/**
 * Defaults that `options.rules` can override one by one. `/api/status` sends the merged rules to
 * whoever asks, without a session, so nothing confidential belongs here.
 */
const RULES: AccountRules = {
  register_enabled: true,
  password_login_enabled: true,
  password_register_enabled: true,
  password_login_encryption_enabled: true,
  email_verification: true,
  turnstile_check: false,
  turnstile_site_key: '',
  user_agreement_enabled: true,
  privacy_policy_enabled: true,
};

export interface AccountsOptions {
  folder: string;
  /** The key that an installation works with before anybody has signed in. */
  developmentKey: string;
  /** Members of the rules that are to be others. */
  rules?: Partial<AccountRules>;
  /** How long an access token works. */
  accessSeconds: number;
  /** How long the slow way of paying takes, once for its page and once for the money. */
  slowSeconds: number;
  /** Brings a message to the user, in place of an e-mail or a telephone. */
  tell(message: string): void;
}

/** The accounts of the service, with their keys. */
export interface Accounts extends KeyGate {
  routes: Route[];
  /** Name and password of an account that has a subscription, as JSON. */
  accountFile: string;
}

export async function createAccounts(options: AccountsOptions): Promise<Accounts> {
  const { folder, developmentKey, accessSeconds, tell } = options;
  const rules = { ...RULES, ...options.rules };
  const accountFile = join(folder, 'development-account.json');
  const store = await openStore(join(folder, 'accounts.json'));
  // Only a new store is seeded. On later starts the accounts stay as they were saved, and a
  // changed `developmentKey` is not brought in by this step.
  if (store.isNew) await seedAccounts({ store, accountFile, developmentKey });
  const { state } = store;

  // Reads `state.keys` anew on each call, because deleting a key replaces the whole array; a
  // reference kept from the start would still find deleted keys. A missing value matches no key.
  const findKey = (value: string | undefined) => state.keys.find(({ key }) => key === value);

  // Chooses the members of a user that leave the service. Adding one here shows it both in
  // `/api/user/self` and wherever `sessions` uses the profile.
  const profile = (user: User) => ({
    id: user.id,
    username: user.username,
    email: user.email,
    group: groupOf(state, user),
    quota: user.quota,
  });
  const sessions = createSessions({ store, accessSeconds, profile });
  const userOf = (request: IncomingMessage) => sessions.userOf(request);

  const routes = [
    accountRoute('GET', /^\/api\/status$/, () => ({
      data: { quota_per_unit: QUOTA_PER_DOLLAR, usd_exchange_rate: YUAN_PER_DOLLAR, ...rules },
    })),
    ...signInRoutes({ store, sessions, rules, tell }),
    accountRoute('GET', /^\/api\/user\/self$/, ({ request }) => ({
      data: profile(userOf(request)),
    })),
    accountRoute('GET', /^\/api\/user\/self\/groups$/, ({ request }) => ({
      data: groupsOf(state, userOf(request)),
    })),
    accountRoute('GET', /^\/api\/subscription\/plans$/, ({ request }) => {
      // The result is not needed: the call is there so that a request for which `userOf` throws
      // gets no list.
      userOf(request);
      return { data: PLANS.map((plan) => ({ plan })) };
    }),
    accountRoute('GET', /^\/api\/subscription\/self$/, ({ request }) => {
      const user = userOf(request);
      // Wraps each row in an object of its own: `[a, b]` becomes `[{ subscription: a }, {
      // subscription: b }]`.
      const rows = (list: object[]) => list.map((subscription) => ({ subscription }));
      return {
        data: {
          subscriptions: rows(activeSubscriptionsOf(state, user)),
          all_subscriptions: rows(subscriptionsOf(state, user)),
        },
      };
    }),
    ...orderRoutes({ store, userOf }),
    ...paymentPages({ store, slowSeconds: options.slowSeconds }),
    ...textRoutes(join(folder, 'notice.md')),
    ...keyRoutes({ store, userOf }),
    accountRoute('GET', /^\/api\/usage\/token$/, ({ request }) => {
      // This route goes by the API key itself and not by a session. A header without the `Bearer `
      // prefix is looked up as it stands.
      const key = findKey(request.headers.authorization?.replace(/^Bearer /, ''));
      if (!key) throw new Refusal(401, 'The API key is missing or not valid.', 'invalid_api_key');
      // With 300 used and 700 remaining, 1000 were granted. For an unlimited key the grant is
      // given as 0, and `unlimited_quota` tells the two cases apart. A key that never expires has
      // -1 stored, which goes out as 0.
      return {
        data: {
          total_granted: key.unlimited_quota ? 0 : key.used_quota + key.remain_quota,
          total_used: key.used_quota,
          total_available: key.remain_quota,
          unlimited_quota: key.unlimited_quota,
          expires_at: Math.max(0, key.expired_time),
        },
      };
    }),
  ];
  return {
    routes,
    accountFile,
    admits(value) {
      // Looked up on each call, so a key that was disabled, deleted or used up is refused from the
      // next request on.
      const key = findKey(value);
      return key !== undefined && isUsable(key);
    },
    // Books tokens twice: on the key, and on its owner's first active subscription or, without
    // one, on the owner's quota. Limits hold at their ends: 50 tokens on a key with 30 remaining
    // leave 0, and a subscription at 990 of 1000 goes to 1000. An unlimited key only counts its
    // use. If the key or its owner is gone, nothing is booked.
    charge(value, tokens) {
      const key = findKey(value);
      const user = state.users.find(({ id }) => id === key?.user_id);
      if (!key || !user) return;
      key.used_quota += tokens;
      if (!key.unlimited_quota) key.remain_quota = Math.max(0, key.remain_quota - tokens);
      // The change below reaches the store only as long as `activeSubscriptionsOf` hands out the
      // stored objects themselves, not copies.
      const [subscription] = activeSubscriptionsOf(state, user);
      if (subscription) {
        const { amount_used, amount_total } = subscription;
        subscription.amount_used = Math.min(amount_total, amount_used + tokens);
      } else {
        user.quota = Math.max(0, user.quota - tokens);
      }
      // The caller does not wait for the disk. A failed save is logged, and the new counters
      // remain in memory for the next save.
      store.save().catch(console.error);
    },
  };
}
