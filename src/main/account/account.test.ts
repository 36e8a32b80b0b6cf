/*
 * Tests the account through its IPC requests, with a fake service on one side and an in-memory
 * host on the other. Each test calls setUp, which starts from a session that is already stored,
 * and then sends requests as the main window would. It changes service answers or host records
 * midway to bring about a lapse, a lost host or a failing deletion. The results are read from the
 * answers, from the host's records and from the count of service requests.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { Page, ShellWindow } from '#platform';
import { ACCOUNT_SECRET_REF } from '#shared/account';
import type { HostClient } from '#shared/host';
import type { AccountRequests, RequestArgs } from '#shared/ipc';
import type { ProviderRow } from '#shared/models';
import {
  apiKey,
  createAccountService,
  grant,
  profile,
  refusal,
  session,
} from '#test/account-service';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { createRequests } from '#test/requests';

const service = await createAccountService();
/**
 * Static imports run before the body of a module, so the code under test is imported dynamically
 * to load only after the service has been created.
 */
const { createAccount, registerAccountIpc } = await import('./index.ts');

const plan = { id: 2, title: 'Cutter', price_amount: 88, currency: 'CNY', upgrade_group: 'pro' };
const subscription = { id: 5, user_id: 7, plan_id: 2, status: 'active' };

/**
 * Keeps the host's state in plain objects and returns those same objects, so a test can look at
 * what the handlers have written and can also change it behind the account's back.
 */
function createHost(rows: Partial<ProviderRow>[]) {
  // The stored record already holds a session, so tests begin signed in without a login request.
  // Keys of providers go into this record too, under the provider's id.
  const secrets: Record<string, string> = {
    [ACCOUNT_SECRET_REF]: JSON.stringify({ version: 1, auth: session, orders: {}, selections: {} }),
  };
  const settings: Record<string, unknown> = {};
  const providers = rows as ProviderRow[];
  const find = (id: string) => providers.find((row) => row.id === id) as ProviderRow;
  const host = createFakeHost({
    'secrets.getForRuntime': ({ secretRef }) => ({ value: secrets[secretRef] ?? null }),
    'secrets.set'({ secretRef, value }) {
      secrets[secretRef] = value;
      return { ok: true };
    },
    'providers.list': () => ({ providers: [...providers] }),
    'providers.get': ({ id }) => ({ provider: find(id) }),
    'providers.getSecret': ({ id }) => ({ value: secrets[id] ?? null }),
    'providers.create'(input) {
      // The id comes from the length of the list before the push: the first provider in an empty
      // list is "new-0", which several tests expect by name.
      const provider = { ...input, id: `new-${providers.length}`, enabled: true } as ProviderRow;
      providers.push(provider);
      secrets[provider.id] = input.secretValue ?? '';
      return { provider };
    },
    'providers.update': ({ id }) => ({ provider: find(id) }),
    'providers.delete'({ id }) {
      // A row with this id makes its deletion fail, which is how a test gets a sign-out that can't
      // finish its cleanup.
      if (id === 'stuck') throw new Error('no');
      providers.splice(providers.indexOf(find(id)), 1);
      return { ok: true };
    },
    'settings.get': () => settings,
    'settings.set': (changes) => Object.assign(settings, changes),
  });
  return { host, secrets, settings, providers };
}

/**
 * Builds a fresh account, host and request channel for one test. The rows are providers that exist
 * beforehand, and env reaches the developer sign-in.
 */
function setUp(rows: Partial<ProviderRow>[] = [], env: NodeJS.ProcessEnv = {}) {
  // These answers cover the ordinary course. A test calls answer again for the routes that should
  // behave differently, often in the middle of its run.
  service.answer({
    'GET /api/status': { data: { password_login_enabled: true } },
    'POST /api/user/login': grant('token'),
    'GET /api/user/self': { data: profile },
    'GET /api/user/self/groups': { data: { pro: {} } },
    'GET /api/subscription/plans': { data: [{ plan }] },
    'GET /api/user/topup/info': {
      data: { pay_methods: [{ type: 'alipay', name: '' }], enable_online_topup: true },
    },
    'GET /api/subscription/self': { data: { subscriptions: [{ subscription }] } },
    'POST /api/subscription/epay/pay': {
      more: { url: 'https://pay.example/' },
      data: { out_trade_no: 'T1' },
    },
    'GET /api/user/topup/self': { data: { items: [] } },
    'GET /api/token/': { data: { items: [apiKey], total: 1 } },
    'GET /api/token/3': { data: apiKey },
    'POST /api/token/3/key': { data: { key: 'sk-desk' } },
    'POST /api/user/auth/logout': {},
  });
  const store = createHost(rows);
  // The backends read this variable through a closure at each call, so loseHost takes the host
  // away from an account that is already running.
  let host: HostClient | null = store.host;
  let copied = '';
  const clipboard = {
    readText: async () => copied,
    async writeText(text: string) {
      copied = text;
    },
    async clear() {
      copied = '';
    },
  };
  const paymentWindow = { open: vi.fn(async () => {}), close: vi.fn(), isOpen: false };
  const logger = { app: vi.fn() };
  const endAccountWork = vi.fn(async () => {});
  const account = createAccount({
    backends: fakeBackends(() => host),
    logger,
    env,
    clipboard,
    reporting: {
      bindReportingIdentity() {},
      clearReportingIdentity() {},
      reset() {},
    },
    paymentWindow,
    endAccountWork,
  });
  const page = { mainFrame: {} } as Page;
  const { registrar, send } = createRequests({
    mainWindow: { page } as ShellWindow,
    pluginLauncherWindow: null,
  });
  registerAccountIpc({ registrar, account, logger });
  return {
    ...store,
    account,
    clipboard,
    paymentWindow,
    endAccountWork,
    send,
    // Unwraps the envelope of the IPC answer: the data when the request went through, otherwise
    // the error. Tests can thus match either outcome in the same way.
    async ask<Key extends keyof AccountRequests>(name: Key, ...args: RequestArgs<Key>) {
      const answer = await send(page, name, ...args);
      return answer.ok ? answer.data : answer.error;
    },
    loseHost() {
      host = null;
    },
  };
}

it('answers nobody but the main window', async () => {
  const { send } = setUp();
  // It has the same shape as the main window's page but is another object, so a likeness alone
  // must not get an answer.
  const stranger = { mainFrame: {} } as Page;
  for (const name of ['accountSnapshot', 'accountRevealKey', 'platformNotice'] as const) {
    const refused = { ok: false, error: { code: 'PERMISSION_DENIED' } };
    expect(await send(stranger, name, 3)).toMatchObject(refused);
  }
  // The refusal has to come before any work: not one request may have reached the service.
  expect(service.asked).toEqual([]);
});

it('says what is wrong, but of keys only that they have failed', async () => {
  const { ask, loseHost } = setUp();
  expect(await ask('accountSnapshot', 'full' as never)).toMatchObject({ code: 'invalid_input' });
  loseHost();
  const away = { ok: false, code: 'host_unavailable' };
  expect(await ask('accountSnapshot')).toMatchObject(away);
  // The exact comparison matters here, since toMatchObject would let extra fields pass. The code
  // is still told, but the message is a general one, without the detail of the failure.
  expect(await ask('accountListKeys')).toEqual({ ...away, message: 'accountKeys.failed' });
});

it('has the agent work with a key, and knows when it does so no more', async () => {
  const { ask, providers, settings, secrets } = setUp();
  await ask('accountUseKey', 3);
  expect(providers).toMatchObject([{ name: 'Tessary · ada', apiStyle: 'responses' }]);
  expect(settings).toEqual({ defaultProviderId: 'new-0', defaultModelId: 'gpt-6-luna' });
  const isSelected = async () => {
    const answer = (await ask('accountListKeys')) as { value: { items: { selected: boolean }[] } };
    return answer.value.items[0]?.selected;
  };
  expect(await isSelected()).toBe(true);
  // Replaces the key that the provider holds without telling the account. The listed key must then
  // no longer count as selected, so the selection has to be judged by the key in use and not by an
  // earlier choice alone.
  secrets['new-0'] = 'sk-typed-by-hand';
  expect(await isSelected()).toBe(false);
});

it.each([
  ['another user', { ...profile, id: 8, username: 'bob' }, false],
  ['the same user', profile, true],
])('after a lapsed session, %s works on no money but their own', async (_, next, keeps) => {
  const { ask, providers, settings, endAccountWork } = setUp();
  await ask('accountUseKey', 3);
  // What still runs or waits has its key until it is ended.
  endAccountWork.mockImplementation(async () => expect(providers).toHaveLength(1));
  // From here the service refuses the session. The next snapshot runs into that refusal, and the
  // local one after it shows that the user is gone.
  service.answer({ 'GET /api/user/self': refusal(401, 'AUTH_REVOKED') });
  await ask('accountSnapshot');
  expect(await ask('accountSnapshot', 'local')).toMatchObject({ value: { user: null } });

  service.answer({
    'POST /api/user/login': grant('next', 3600, next),
    'GET /api/user/self': { data: next },
  });
  await ask('accountLogin', { username: next.username, password: 'p' });
  // For bob the work is ended once, the provider is removed and the default is emptied. For the
  // same user nothing is ended and "new-0" stays the default. The mock above also checks the
  // order, as it rejects if the provider is already gone when work is ended.
  expect(endAccountWork).toHaveBeenCalledTimes(keeps ? 0 : 1);
  expect(providers).toHaveLength(keeps ? 1 : 0);
  expect(settings.defaultProviderId).toBe(keeps ? 'new-0' : '');
});

it.each([
  ['another user', { ...profile, id: 8, username: 'bob' }, 0],
  ['the same user', profile, 1],
])(
  'after a lapsed session, %s does not work with a key that somebody else has typed',
  async (_, next, kept) => {
    // This row is there from the start and never goes through accountUseKey. It must still
    // disappear when bob signs in (0 rows), and stay for the same user (1 row).
    const typed = { id: 'typed', vendorKey: 'tessary', baseUrl: '' };
    const { ask, providers } = setUp([typed]);
    await ask('accountSnapshot');
    service.answer({ 'GET /api/user/self': refusal(401, 'AUTH_REVOKED') });
    await ask('accountSnapshot');

    service.answer({ 'POST /api/user/login': grant('next', 3600, next) });
    await ask('accountLogin', { username: next.username, password: 'p' });
    expect(providers).toHaveLength(kept);
  },
);

it('gives a new developer a key also when an earlier start ended before that', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'account-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const accountFile = join(folder, 'account.json');
  await writeFile(accountFile, JSON.stringify({ username: 'ada', password: 'p' }));
  // The host has a session but no provider, as after a start that ended between the sign-in and
  // the creation of a key.
  const { account, settings } = setUp([], { TESSARY_SERVICE_ACCOUNT_FILE: accountFile });
  await account.runtime();
  expect(settings).toMatchObject({ defaultProviderId: 'new-0' });
  // The stored session is enough, so only the missing key is made up for and nobody logs in again.
  expect(service.count('POST /api/user/login')).toBe(0);
});

it('lets prompts pass while a payment page loads, and orders once at a double click', async () => {
  const { ask, account, paymentWindow } = setUp();
  let arrive = () => {};
  // The window's open stays pending until the test calls arrive, which holds the first checkout at
  // the point where its page loads.
  paymentWindow.open.mockReturnValue(
    new Promise((resolve) => {
      arrive = resolve;
    }),
  );
  const input = { planId: 2, method: 'alipay' };
  // Not awaited, because it can't end before arrive is called. The second request therefore meets
  // a checkout that is still under way.
  const first = ask('accountCheckout', input);
  expect(await ask('accountCheckout', input)).toMatchObject({ code: 'checkout_busy' });
  await vi.waitFor(() => expect(paymentWindow.open).toHaveBeenCalledOnce());
  // If the chat check waited for the checkout, this line would never get past it, since arrive
  // comes only afterwards.
  await account.assertChatAccount();
  arrive();
  expect(await first).toMatchObject({ ok: true, value: { state: 'pending', orderNumber: 'T1' } });
  expect(service.count('POST /api/subscription/epay/pay')).toBe(1);
});

it('takes everything of the account along when it signs out', async () => {
  // Only "own" belongs to the account. The plugin's row has the same vendor but an owner of its
  // own, and the last one has another vendor, so both must outlive the sign-out.
  const own = { id: 'own', vendorKey: 'tessary', baseUrl: 'http://elsewhere/v1' };
  const plugin = { ...own, id: 'plugin', ownerPluginId: 'x' };
  const other = { id: 'other', vendorKey: 'custom', baseUrl: 'http://elsewhere/v1' };
  const { ask, account, clipboard, providers, settings, secrets } = setUp([own, plugin, other]);
  // The check is taken while the session holds and called after the sign-out, when the changed
  // epoch must make it throw.
  const assertCurrentAccount = await account.assertChatAccount();
  await ask('accountCopyKey', 3);
  expect(await clipboard.readText()).toBe('sk-desk');
  // The service never answers the logout, so this test would hang if signing out waited for that
  // answer.
  service.answer({ 'POST /api/user/auth/logout': () => new Promise(() => {}) });
  expect(await ask('accountLogout')).toMatchObject({ ok: true });
  expect(assertCurrentAccount).toThrow('Account session changed');
  expect(await clipboard.readText()).toBe('');
  expect(providers.map(({ id }) => id)).toEqual(['plugin', 'other']);
  expect(settings).toMatchObject({ defaultProviderId: '', promptEnhancementModelId: '' });
  expect(JSON.parse(secrets[ACCOUNT_SECRET_REF] ?? '')).toMatchObject({ auth: null, orders: {} });
});

it('signs out also when a provider cannot be deleted, and keeps the orders for the next try', async () => {
  const stuck = { id: 'stuck', vendorKey: 'tessary', baseUrl: '' };
  const { ask, secrets, clipboard } = setUp([stuck]);
  await ask('accountCheckout', { planId: 2, method: 'alipay' });
  await ask('accountCopyKey', 3);
  // The clipboard no longer holds the copied key, so its fingerprint differs and the sign-out must
  // leave the text alone.
  await clipboard.writeText('something else');
  expect(await ask('accountLogout')).toMatchObject({ code: 'account_cleanup_failed' });
  expect(await ask('accountSnapshot', 'local')).toMatchObject({ value: { user: null } });
  // The session is gone although the cleanup failed, while the pending order stays filed under
  // user id 7.
  expect(JSON.parse(secrets[ACCOUNT_SECRET_REF] ?? '')).toMatchObject({
    auth: null,
    orders: { 7: [{ state: 'pending' }] },
  });
  expect(await clipboard.readText()).toBe('something else');
});
