/*
 * Tests the provider requests from the registered handler down to real HTTP. A local server plays
 * the service and a fake host plays the store, so a test can check both what was sent to the
 * endpoint and what was saved. Each test fills `answers`, calls a handler through `ask`, and then
 * looks at the result, at `asked` or at `sent`. The server is shared by all tests and its records
 * are emptied before each one.
 */
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type { IpcRegistrar } from '#main/core';
import type { HostMethods, ProviderCreateInput } from '#shared/host';
import type { RequestArgs, RequestContract } from '#shared/ipc';
import type { ProviderRow } from '#shared/models';
import { createFakeHost, fakeBackends } from '#test/fake-host';

/** A service that answers by path; its address becomes that of the product's own service. */
const answers: Record<string, [status: number, body: unknown]> = {};
/**
 * Each request that reached the server, in order, so that tests can also prove that none was sent.
 */
const asked: IncomingMessage[] = [];
const server = createServer((request, response) => {
  asked.push(request);
  // A path without an answer gets 404 and an empty object. For status 302 the body serves as the
  // address to go to.
  const [status, body] = answers[request.url ?? ''] ?? [404, {}];
  const headers = status === 302 ? { location: String(body) } : {};
  response.writeHead(status, headers).end(JSON.stringify(body));
}).listen(0, '127.0.0.1');
// The system picks the port, and `address()` knows it only once the server listens.
await once(server, 'listening');
// `close` alone only stops new connections; those that `fetch` keeps open would hold the server
// up.
afterAll(() => void server.close().closeAllConnections());
const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
// Must be set before the modules load. Static imports would run ahead of this line, which is why
// the ones below are dynamic.
process.env.TESSARY_SERVICE_URL = origin;
const { createVendorOAuth, ModelsDevCatalog, provideDevelopmentService, registerProviderIpc } =
  await import('./index.ts');
const { createProviderCatalogRuntime } = await import('./runtime.ts');

beforeEach(() => {
  // Both are emptied in place, because the server's handler holds on to these same objects.
  asked.length = 0;
  for (const path of Object.keys(answers)) delete answers[path];
});

/**
 * A row that passes as the service's own: its vendor key and its address are those that the checks
 * accept. Tests override just the fields they are about.
 */
const row = (fields: Partial<ProviderRow> = {}): ProviderRow => ({
  id: 'p',
  name: 'Tessary',
  enabled: true,
  vendorKey: 'tessary',
  baseUrl: `${origin}/v1`,
  authKind: 'api_key',
  apiStyle: 'chat_completions',
  models: [{ id: 'gpt-6-luna' }],
  hasSecret: true,
  hasOauth: false,
  updatedAt: '',
  ...fields,
});

/** The requests of a page, answered over a store with the given rows. */
function setUp(rows: ProviderRow[] = [row()], secret: string | null = 'sk-stored') {
  const find = ({ id }: { id: string }) => rows.find((stored) => stored.id === id);
  const host = createFakeHost({
    'providers.list': () => ({ providers: rows }),
    'providers.get': (params) => ({ provider: find(params) }),
    'providers.getSecret': () => ({ value: secret }),
    'providers.create': (input) => ({ provider: { ...row(), ...input } }),
    'providers.update': (input) => ({ provider: { ...find(input), ...input } }),
    'providers.reorder': ({ ids }) => {
      // Sorts the shared array itself, so that the next `providers.list` gives the new order. The
      // test that moves providers twice relies on this.
      rows.sort((left, right) => ids.indexOf(left.id) - ids.indexOf(right.id));
      return { providers: rows };
    },
    'providers.getCachedModels': { models: [] },
    'providers.setCachedModels': { ok: true },
    'secrets.has': { has: false },
    'settings.get': {},
    'settings.set': {},
  });
  // The registrar only collects the handlers by key, so `ask` can call them directly, with no
  // window or channel between.
  const handlers: Record<string, (...args: unknown[]) => unknown> = {};
  // With no file at that path and a mock that fetches nothing, results depend on the endpoint and
  // the rows alone.
  const modelsDevCatalog = new ModelsDevCatalog({ catalogPath: '/nowhere', fetchPublic: vi.fn() });
  registerProviderIpc({
    registrar: {
      handle: (key: string, handler: never) => {
        handlers[key] = handler;
      },
    } as unknown as IpcRegistrar,
    backends: fakeBackends(() => host),
    modelsDevCatalog,
    vendorOAuth: createVendorOAuth(),
    logger: { app() {} },
    providers: createProviderCatalogRuntime(
      fakeBackends(() => host),
      modelsDevCatalog,
    ),
  });
  const ask = async <Key extends keyof RequestContract>(key: Key, ...args: RequestArgs<Key>) =>
    handlers[key]?.(...args) as ReturnType<RequestContract[Key]>;
  // Finds the first call of that name as a pair of name and parameters, hence the `[1]` in the
  // tests.
  return { ask, host, sent: (name: keyof HostMethods) => host.calls.find(([key]) => key === name) };
}

it('lists the models of the endpoint, and keeps them for later', async () => {
  const { ask, sent } = setUp();
  // The levels come back as low, high: `readModel` filters the known levels in their own order,
  // which also drops 'odd'.
  const model = { id: 'gpt-6-luna', context_length: 5, reasoning_efforts: ['high', 'low', 'odd'] };
  // Of three entries the one without an id is left out, so two are listed and two are stored.
  answers['/v1/models'] = [200, { data: [model, { name: 'no id' }, { id: 'other' }] }];
  const { models, source } = await ask('providersListModels', { providerId: 'p' });
  expect(source).toBe('remote');
  expect(models).toMatchObject([
    { modelId: 'gpt-6-luna', contextWindow: 5, supportedThinkingLevels: ['low', 'high'] },
    { modelId: 'other' },
  ]);
  expect(asked[0]?.headers.authorization).toBe('Bearer sk-stored');
  expect(sent('providers.setCachedModels')?.[1]).toMatchObject({ id: 'p', models: [{}, {}] });
});

it('falls back to the models that are set up, and says why', async () => {
  const { ask } = setUp();
  // The service repeats the key in its message. The page must get it blanked out, with the status
  // added, since the text does not name it.
  answers['/v1/models'] = [401, { error: { message: 'Unknown key sk-stored' } }];
  expect(await ask('providersListModels', { providerId: 'p', source: 'refresh' })).toMatchObject({
    models: [{ modelId: 'gpt-6-luna' }],
    source: 'fallback',
    error: 'Unknown key [redacted] (401)',
  });
  // The fake host's stored list is empty, so this model comes from the row, and no request is
  // made.
  expect(await ask('providersListModels', { providerId: 'p', source: 'cache' })).toMatchObject({
    models: [{ modelId: 'gpt-6-luna' }],
    source: 'cache',
  });
});

it('never sends a key where a page or a redirect points', async () => {
  const { ask } = setUp();
  const elsewhere = { providerId: 'p', baseUrl: 'http://127.0.0.1:1/v1' };
  await expect(ask('providersListModels', elsewhere)).rejects.toMatchObject({
    errorCode: 'PLATFORM_PROVIDER_REQUIRED',
  });
  // An unfollowed redirect is an answer that is not ok, so discovery fails and the list falls back
  // to the configured model.
  answers['/v1/models'] = [302, `${origin}/steal`];
  expect(await ask('providersListModels', { providerId: 'p' })).toMatchObject({
    source: 'fallback',
  });
  // One request in all: the foreign address was refused before anything was sent, and the
  // redirect's target was never asked.
  expect(asked.map(({ url }) => url)).toEqual(['/v1/models']);
});

it.each([
  [200, { ok: true, network: 'ok', status: 200 }],
  [403, { ok: false, network: 'failed', status: 403, errorCode: 'PROVIDER_UNAUTHORIZED' }],
  [429, { ok: false, network: 'failed', status: 429, errorCode: 'PROVIDER_RATE_LIMITED' }],
  [500, { ok: false, network: 'failed', status: 500 }],
])('tests a provider whose endpoint answers %s', async (status, result) => {
  // The body holds no models, which does not matter to the probe: 200 is enough to pass.
  answers['/v1/models'] = [status, {}];
  expect(await setUp().ask('providersTest', 'p')).toMatchObject(result);
  // Without a key the result is the same for each status, as the endpoint is not asked.
  expect(await setUp([row()], null).ask('providersTest', 'p')).toMatchObject({
    network: 'skipped',
    errorCode: 'PROVIDER_SECRET_MISSING',
  });
});

it('creates and changes providers of the service only', async () => {
  const foreign = row({ id: 'x', vendorKey: 'openai' });
  const { ask, sent } = setUp([row(), foreign]);
  const locked = { errorCode: 'PLATFORM_PROVIDER_REQUIRED' };
  await expect(ask('providersCreate', foreign as ProviderCreateInput)).rejects.toMatchObject(
    locked,
  );
  await expect(ask('providersUpdate', { id: 'x', name: 'n' })).rejects.toMatchObject(locked);
  // The stored provider is the service's own, but the changed one would not be. This covers the
  // check on the merged row.
  const moved = { id: 'p', baseUrl: 'https://elsewhere.example' };
  await expect(ask('providersUpdate', moved)).rejects.toMatchObject(locked);
  // The host still returns both rows; the foreign one is only kept from the page.
  expect((await ask('providersList')).providers.map(({ id }) => id)).toEqual(['p']);

  const { provider } = await ask('providersUpdate', { id: 'p', name: 'Mine' });
  // The host's row has no `supportsReasoning`, so this shows that the answer was enriched.
  expect(provider).toMatchObject({ name: 'Mine', supportsReasoning: true });
  // Only the name was changed, yet the models are sent along: the stored one, followed by the
  // service's media models.
  const update = sent('providers.update')?.[1] as ProviderRow;
  expect(update.models.map(({ id }) => id)).toEqual([
    'gpt-6-luna',
    'gpt-image-2.5-flare',
    'gpt-image-2.5-sunburst',
    'MiniMax-H3',
  ]);
});

it('moves a provider next to another', async () => {
  const { ask } = setUp(['a', 'b', 'c'].map((id) => row({ id })));
  const order = async (id: string, targetId: string, placement: 'before' | 'after') =>
    (await ask('providersReorder', { id, targetId, placement })).providers
      .map((provider) => provider.id)
      .join('');
  // Without 'a' the order is b, c, and 'c' stands at 1. Inserting there gives b, a, c.
  expect(await order('a', 'c', 'before')).toBe('bac');
  // Starts from b, a, c. Without 'b', 'c' stands at 1 again, and inserting after it, at 2, gives
  // a, c, b.
  expect(await order('b', 'c', 'after')).toBe('acb');
  // The moved id is taken out before the target is looked up, so a provider is never found next to
  // itself.
  await expect(order('a', 'a', 'after')).rejects.toThrow('Provider not found');
});

// Of 500 units left, 100 to the dollar make 5 USD, and at a rate of 7 that is 35 CNY. Without
// rates the plain count is shown.
it.each([
  [{}, 'quota', 500],
  [{ quota_per_unit: 100 }, 'USD', 5],
  [{ quota_per_unit: 100, usd_exchange_rate: 7 }, 'CNY', 35],
])('tells what a key has left, with the rates %j', async (rates, unit, totalAvailable) => {
  const usage = { total_granted: 900, total_used: 400, total_available: 500 };
  answers['/api/usage/token'] = [200, { data: usage }];
  answers['/api/status'] = [200, { data: rates }];
  expect(await setUp().ask('platformTokenUsage', 'p')).toMatchObject({ unit, totalAvailable });
  // The rates are asked for without the key.
  expect(asked.find(({ url }) => url === '/api/status')?.headers.authorization).toBeUndefined();
});

it('sets the service of a development machine up, and keeps it true', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'providers-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const env = { TESSARY_SERVICE_KEY_FILE: join(folder, 'key') };
  // The line break at the end must not become part of the key.
  await writeFile(env.TESSARY_SERVICE_KEY_FILE, 'sk-file\n');
  const models = [{ id: 'gpt-6-luna', reasoning_efforts: ['low'] }, { id: 'relay' }];
  answers['/v1/models'] = [200, { data: models }];

  // With no provider stored, one is created with the key from the file, and the first model found
  // becomes the default.
  const first = setUp([]);
  await provideDevelopmentService(first.host, env);
  const created = first.sent('providers.create')?.[1];
  expect(created).toMatchObject({ secretValue: 'sk-file', defaultModelId: 'gpt-6-luna' });
  expect(first.sent('settings.set')?.[1]).toMatchObject({ defaultModelId: 'gpt-6-luna' });

  // Neither the key nor the models that the user has left there change.
  const moved = setUp([row({ baseUrl: 'http://127.0.0.1:1/v1' })]);
  // The endpoint answers 200 to the stored key, so the key counts as known and only the address,
  // which had another port, is updated.
  await provideDevelopmentService(moved.host, env);
  const update = moved.sent('providers.update')?.[1];
  // `toEqual` rather than `toMatchObject`, so that a `secretValue` or `models` sent along would
  // fail the test.
  expect(update).toEqual({ id: expect.any(String), baseUrl: `${origin}/v1` });
});
