/*
 * Checks how the account service decides on chats and what its snapshots tell while the billing
 * answers, refuses or hangs. The service is built on small fakes, and its billing mock is handed
 * back so that a test can change the answer halfway. Each prompt's wait is measured on a fake
 * clock, and later prompts of a test meet what the service remembers from earlier ones.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { AccountSubscription } from '#shared/account';
import type { AccountBilling } from './contract.ts';
import { AccountError } from './error.ts';
import { createAccountService } from './service.ts';
import type { AccountHttp } from './session/http.ts';
import type { AccountAuthService } from './sign-in.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Has no expiresAt; the ended case below sets it to 1, one second into 1970.
 */
const active = { id: 1, planId: 1, status: 'active', group: 'pro' } as AccountSubscription;
const refuse = async () => {
  throw new AccountError('network_error', 'no');
};
/** As long as requests last at most. */
const hang = () => new Promise<void>((resolve) => setTimeout(resolve, 20_000)).then(refuse);

function setUp(subscriptions: AccountBilling['subscriptions'] = async () => [active]) {
  const http = {
    epoch: 0,
    identity: 7 as number | null,
    currentUser: { id: 7 } as object | null,
    assertEpoch(epoch: number) {
      if (epoch !== http.epoch) throw new AccountError('session_changed', 'changed');
    },
  };
  const billing = {
    subscriptions: vi.fn(subscriptions),
    payments: () => [],
    summary: async () => ({}),
    check: async () => null,
  };
  const service = createAccountService({
    http: http as unknown as AccountHttp,
    auth: {
      features: async () => ({}),
      localFeatures: () => ({}),
      twoFactorRequired: false,
    } as AccountAuthService,
    billing: billing as unknown as AccountBilling,
    // Runs at once, without a queue, so a measured wait is the service's own.
    run: async (action) => action(),
    persistent: true,
    isPaying: () => false,
  });
  // Nothing tells the service of this: it has to notice by the epoch, which moves from 0 to 1.
  const signOut = () => Object.assign(http, { epoch: 1, identity: null, currentUser: null });
  /** How long a prompt waited, and what it was told. */
  async function ask(): Promise<[outcome: string, waitedMs: number]> {
    const began = performance.now();
    const answer = service.assertChatAllowed().then(
      () => 'allowed',
      (error) => error.code,
    );
    let outcome: string | undefined;
    void answer.then((found) => {
      outcome = found;
    });
    // Moves in steps of 100 ms, so an answer that needs no waiting still measures 100.
    while (outcome === undefined) await vi.advanceTimersByTimeAsync(100);
    return [outcome, performance.now() - began];
  }
  return { service, billing, ask, signOut };
}

it.each([
  ['a subscription', async () => [active], 'allowed'],
  ['one that has ended', async () => [{ ...active, expiresAt: 1 }], 'subscription_required'],
  [
    'one that nobody can tell of',
    async () => [{ ...active, status: 'unknown' as const }],
    'account_unavailable',
  ],
  ['no answer', refuse, 'account_unavailable'],
])('decides on a chat with %s', async (_, subscriptions, outcome) => {
  expect((await setUp(subscriptions).ask())[0]).toBe(outcome);
});

it('asks the service once a minute, not for each prompt', async () => {
  const { ask, billing } = setUp();
  await ask();
  expect(await ask()).toEqual(['allowed', 100]);
  expect(billing.subscriptions).toHaveBeenCalledTimes(1);
  // The remembered answer is no longer recent after 60 s, so the next prompt asks again, and the
  // empty list outweighs it.
  vi.advanceTimersByTime(60_000);
  billing.subscriptions.mockResolvedValue([]);
  expect((await ask())[0]).toBe('subscription_required');
});

it('lets nobody who has paid wait long for a service that is away', async () => {
  const { ask, billing } = setUp();
  await ask();
  vi.advanceTimersByTime(60_000);
  billing.subscriptions.mockImplementation(hang);
  // The service gets 2000 ms to object, then the old answer counts anew; hence the single step of
  // the next prompt.
  expect(await ask()).toEqual(['allowed', 2000]);
  expect(await ask()).toEqual(['allowed', 100]);
  vi.advanceTimersByTime(60_000);
  billing.subscriptions.mockImplementation(refuse);
  expect(await ask()).toEqual(['allowed', 100]);
  // With nothing remembered the limit is 10 s, which comes before the hanging request fails at 20
  // s.
  expect(await setUp(hang).ask()).toEqual(['account_unavailable', 10_000]);
});

it('shows what it knows of the account when the service hangs', async () => {
  const { service, ask, billing } = setUp();
  await ask();
  billing.subscriptions.mockImplementation(hang);
  const overview = service.overview();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await overview).toMatchObject({
    loadError: 'account.unavailable',
    subscriptions: [active],
  });
});

it('says so when it is the proxy that refuses', async () => {
  const { service } = setUp(async () => {
    // The proxy's refusal lies two causes deep and has to be found there.
    const cause = new TypeError('fetch failed', {
      cause: new Error('Proxy response (407) !== 200'),
    });
    throw new AccountError('network_error', 'no', false, cause);
  });
  expect(await service.snapshot()).toMatchObject({
    loadError: 'account.unavailable',
    loadErrorReason: 'errors.PROXY_UNAUTHORIZED',
  });
});

it('forgets what it knew as soon as somebody signs out', async () => {
  const { ask, signOut } = setUp();
  await ask();
  // The remembered answer is only moments old, but it belongs to epoch 0 and must not count.
  signOut();
  expect((await ask())[0]).toBe('auth_required');
});
