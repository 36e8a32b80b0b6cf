import { inTime } from '#main/core';
import { type AccountSnapshot, type AccountSubscription, accountAccess } from '#shared/account';
import { isRefusedByProxy } from '#shared/network';
import type { RunAction } from './action-queue.ts';
import { invalidInput } from './checks.ts';
import type { AccountBilling } from './contract.ts';
import { AccountError } from './error.ts';
import type { AccountHttp } from './session/http.ts';
import type { AccountAuthService } from './sign-in.ts';

/** A subscription counts this long without another question to the service. */
const RECENT_MS = 60_000;
/** After that, the service gets this long to say something else before it counts on. */
const ANSWER_TIMEOUT_MS = 2000;
/** The first answer must come within this time, while nothing is known yet. */
const FIRST_ANSWER_TIMEOUT_MS = 10_000;

const LOAD_ERROR = 'account.unavailable';

/** The account's state, for the page and the chats. */
export interface AccountService {
  /** "local" asks nobody, "access" for subscriptions alone. Call it as an action, save for "local". */
  snapshot(mode?: unknown): Promise<AccountSnapshot>;
  /**
   * The snapshot of mode "access", without an action to wait for where that can be avoided: a
   * service that is slow or away must not hold up somebody who has paid.
   */
  access(): Promise<AccountSnapshot>;
  /**
   * The whole snapshot as an action. Of a service that hangs, it tells after a while that nothing
   * could be loaded, and what was known before.
   */
  overview(): Promise<AccountSnapshot>;
  /** Fails with what is missing. */
  assertChatAllowed(): Promise<void>;
}

export interface AccountServiceOptions {
  http: AccountHttp;
  auth: AccountAuthService;
  billing: AccountBilling;
  run: RunAction;
  persistent: boolean;
  isPaying(): boolean;
}

export function createAccountService(options: AccountServiceOptions): AccountService {
  const { http, auth, billing, run, persistent, isPaying } = options;
  /** The service's last word on the subscriptions of a session. */
  let told: { subscriptions: AccountSubscription[]; epoch: number; at: number } | undefined;
  /** Questions under way, by the mode of their snapshot. */
  const asked = new Map<
    'access' | undefined,
    { answer: Promise<AccountSnapshot>; epoch: number }
  >();

  async function subscriptions(epoch: number): Promise<AccountSubscription[]> {
    const found = await billing.subscriptions();
    http.assertEpoch(epoch);
    told = { subscriptions: found, epoch, at: performance.now() };
    return found;
  }

  function base(): AccountSnapshot {
    const payments = billing.payments();
    return {
      features: auth.localFeatures(),
      user: http.currentUser,
      ...(http.currentUser === null
        ? { subscriptions: [] }
        : told?.epoch === http.epoch && { subscriptions: told.subscriptions }),
      plans: [],
      groups: [],
      paymentMethods: [],
      payment: payments[0] ?? null,
      payments,
      isPaying: isPaying(),
      twoFactorRequired: auth.twoFactorRequired,
      sessionPersistent: persistent,
    };
  }

  async function full(epoch: number): Promise<AccountSnapshot> {
    await auth.features();
    http.assertEpoch(epoch);
    if (http.identity === null) return base();
    const { plans, groups, paymentMethods } = await billing.summary();
    const payment = await billing.check();
    const found = await subscriptions(epoch);
    return { ...base(), plans, groups, paymentMethods, payment, subscriptions: found };
  }

  async function snapshot(mode?: unknown): Promise<AccountSnapshot> {
    if (mode === 'local') return base();
    if (mode !== undefined && mode !== 'access') {
      throw invalidInput('Invalid account snapshot mode');
    }
    const { epoch } = http;
    try {
      if (mode === undefined) return await full(epoch);
      if (http.identity === null) return base();
      const found = await subscriptions(epoch);
      return { ...base(), subscriptions: found };
    } catch (error) {
      http.assertEpoch(epoch);
      if (!(error instanceof AccountError)) throw error;
      return {
        ...base(),
        loadError: LOAD_ERROR,
        ...(isRefusedByProxy(error) && { loadErrorReason: 'errors.PROXY_UNAUTHORIZED' }),
      };
    }
  }

  /** The last word, as long as it lets the user chat. */
  function lastWord(): { snapshot: AccountSnapshot; age: number } | undefined {
    if (told?.epoch !== http.epoch) return undefined;
    const known = { ...base(), subscriptions: told.subscriptions };
    if (accountAccess(known, Date.now() / 1000) !== 'subscribed') return undefined;
    return { snapshot: known, age: performance.now() - told.at };
  }

  /** One question for everybody who has it. */
  function ask(mode?: 'access'): Promise<AccountSnapshot> {
    const { epoch } = http;
    const known = asked.get(mode);
    if (known?.epoch === epoch) return known.answer;
    const answer = run(() => snapshot(mode)).finally(() => {
      if (asked.get(mode)?.answer === answer) asked.delete(mode);
    });
    asked.set(mode, { epoch, answer });
    return answer;
  }

  async function access(): Promise<AccountSnapshot> {
    const known = lastWord();
    if (known && known.age < RECENT_MS) return known.snapshot;
    const answer = await inTime(ask('access'), known ? ANSWER_TIMEOUT_MS : FIRST_ANSWER_TIMEOUT_MS);
    if (answer && !answer.loadError) return answer;
    // After a slow or missing answer, the last one counts anew for a while: nobody waits again.
    if (known && told) told.at = performance.now();
    return known?.snapshot ?? { ...base(), loadError: LOAD_ERROR };
  }

  return {
    snapshot,
    access,
    overview: async () =>
      (await inTime(ask(), FIRST_ANSWER_TIMEOUT_MS)) ?? { ...base(), loadError: LOAD_ERROR },

    async assertChatAllowed() {
      switch (accountAccess(await access(), Date.now() / 1000)) {
        case 'subscribed':
          return;
        case 'login':
          throw new AccountError('auth_required', 'Please sign in');
        case 'subscribe':
          throw new AccountError('subscription_required', 'Please select a subscription');
        case 'unavailable':
          throw new AccountError('account_unavailable', 'account.guidance.unavailableBody');
      }
    },
  };
}
