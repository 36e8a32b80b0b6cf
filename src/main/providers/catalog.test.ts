/*
 * Checks the model catalogue, from looking up an id to telling what a session's model can do. The
 * bundled snapshot is read from disk for real, while the public address is replaced by a mock, so
 * no test needs the network. The first tests use the catalogue alone, for its order of lookup and
 * its behaviour on failure. The later ones pass a loaded catalogue and fake backends to the
 * runtime and compare the merged settings.
 */
import { fileURLToPath } from 'node:url';
import { expect, it, vi } from 'vitest';
import type { ProviderRow } from '#shared/models';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { createProviderCatalogRuntime, ModelsDevCatalog } from './index.ts';

const catalogPath = fileURLToPath(
  new URL('../../../resources/models/catalog.json', import.meta.url),
);

/**
 * Loads the snapshot before returning, so a test that calls refresh afterwards starts from the
 * bundled state.
 */
async function loadCatalog(fetchPublic = vi.fn()) {
  const catalog = new ModelsDevCatalog({ catalogPath, fetchPublic });
  expect(await catalog.ensureLoaded()).toBe(true);
  return catalog;
}

it('finds a model at its vendor first, then by the name that it goes by elsewhere', async () => {
  // The context sizes 1, 2 and 3 serve as marks: the number found tells which vendor's entry was
  // used. The reseller stands first on purpose, to show that the order in the document does not
  // decide.
  const document = {
    reseller: { models: { 'gpt-4o': { limit: { context: 1 } }, only: { reasoning: true } } },
    openai: { models: { 'gpt-4o': { limit: { context: 2 } } } },
    acme: { models: { 'models/gpt-4o': { limit: { context: 3 } } } },
  };
  const catalog = await loadCatalog(vi.fn(async () => Response.json(document)));
  expect(catalog.status).toMatchObject({ source: 'bundled' });
  expect(await catalog.refresh()).toBe(true);
  // Counts entries per vendor, not distinct models: two at the reseller and one at each of the
  // others.
  expect(catalog.status).toMatchObject({ source: 'remote', modelCount: 4 });
  const windowOf = (modelId: string, vendorKey?: string) =>
    catalog.find(modelId, { vendorKey })?.contextWindow;
  // With no vendor given, the one that has a preset wins over the reseller listed before it.
  expect(windowOf('gpt-4o')).toBe(2);
  expect(windowOf(' GPT-4o ', 'reseller')).toBe(1);
  // The entry is called `models/gpt-4o` there, so it is found by the part behind the slash.
  expect(windowOf('gpt-4o', 'acme')).toBe(3);
  // This vendor is not in the document, so the search goes on among all vendors; the prefix and
  // the release date are dropped to arrive at `gpt-4o`.
  expect(windowOf('openai/gpt-4o-2024-08-06', 'tessary')).toBe(2);
  // Even the loosest match at the asked vendor comes before a match elsewhere, hence 1 and not 2.
  expect(windowOf('gpt-4o-latest', 'reseller')).toBe(1);
  expect(catalog.find('gpt-5')).toBeUndefined();
});

it('keeps what it has when it cannot be read', async () => {
  const catalog = await loadCatalog(vi.fn(async () => new Response('<html>', { status: 502 })));
  const { modelCount } = catalog.status;
  expect(await catalog.refresh()).toBe(false);
  // The error is added to the old status: source and count stay, since the response is refused
  // before any index is replaced.
  expect(catalog.status).toEqual({ source: 'bundled', modelCount, lastError: 'responded 502' });

  // With no snapshot to fall back on, the promise still resolves, to false, and the catalogue is
  // empty.
  const none = new ModelsDevCatalog({ catalogPath: '/nowhere', fetchPublic: vi.fn() });
  expect(await none.ensureLoaded()).toBe(false);
  expect(none.status).toMatchObject({ source: 'empty', modelCount: 0 });
});

/**
 * A row with just the fields that these tests need; the cast hides the others, so code that starts
 * to read one of them will find undefined.
 */
const provider = (models: ProviderRow['models'], fields: Partial<ProviderRow> = {}) =>
  ({
    id: 'p',
    vendorKey: 'tessary',
    baseUrl: 'https://tessary.example/v1',
    authKind: 'api_key',
    apiStyle: 'chat_completions',
    models,
    ...fields,
  }) as ProviderRow;

// Each row holds the model as stored with the provider, then the expected context window, thinking
// levels and whether images are accepted. A window marked `user` holds, as the 9 does, while the
// 128,000 marked `catalog` gives way to 272,000.
it.each([
  // The service's own model, as published; then with what the user set.
  [{ id: 'gpt-6-luna' }, 272_000, ['low', 'medium', 'high', 'xhigh', 'max'], true],
  [
    { id: 'GPT-6-Luna', contextWindow: 9, contextWindowSource: 'user', supportsImages: false },
    9,
    ['low', 'medium', 'high', 'xhigh', 'max'],
    false,
  ],
  // Unknown to the catalogue: the service's defaults hold, not the guesses.
  [
    { id: 'relay', contextWindow: 128_000, contextWindowSource: 'catalog', thinkingLevels: [] },
    272_000,
    ['off'],
    false,
  ],
  [
    { id: 'gpt-7-terra', contextWindowSource: 'catalog' },
    272_000,
    ['low', 'medium', 'high', 'xhigh', 'max', 'ultra'],
    false,
  ],
  [{ id: 'claude-sonnet-4-20250514' }, 200_000, ['low', 'medium', 'high'], true],
  [{ id: 'claude-sonnet-4', thinkingLevels: ['off'] }, 200_000, ['off'], true],
] as const)('puts together what holds for %j', async (binding, contextWindow, levels, vision) => {
  const runtime = createProviderCatalogRuntime(
    fakeBackends(() => null),
    await loadCatalog(),
  );
  const row = provider([binding as unknown as ProviderRow['models'][number]]);
  const { modelConfig, capabilities } = runtime.effectiveModel(row, binding.id);
  expect(modelConfig.contextWindow).toBe(contextWindow);
  // The provider list and the single model must agree, or a page would show another window than
  // the one in use.
  expect(runtime.enrichProvider(row).models[0]?.contextWindow).toBe(contextWindow);
  expect(capabilities.supportedThinkingLevels).toEqual(levels);
  expect(modelConfig.input.includes('image')).toBe(vision);
});

it('tells a page what the model of a session can do', async () => {
  const own = provider([{ id: 'gpt-6-sol' }, { id: 'tessary-mini' }]);
  const host = createFakeHost({
    'providers.list': { providers: [provider([], { id: 'x', vendorKey: 'openai' }), own] },
    'settings.get': { defaultProviderId: 'p', defaultModelId: 'tessary-mini', theme: 'dark' },
  });
  const runtime = createProviderCatalogRuntime(
    fakeBackends(() => host),
    await loadCatalog(),
  );
  const { providers, defaults } = await runtime.sessionCapabilityContext();
  // The provider `x`, which has no models, is not part of the context.
  expect(providers).toEqual([own]);
  const reasons = (session: { providerId?: string; modelId?: string }) =>
    runtime.enrichSession(session, providers, defaults).supportsReasoning;
  expect(reasons({ providerId: 'p', modelId: 'gpt-6-sol' })).toBe(true);
  expect(reasons({ providerId: 'p' })).toBe(false);
  // A model counts only with its own provider.
  expect(reasons({ providerId: 'gone', modelId: 'gpt-6-sol' })).toBe(false);
  // The defaults name a provider that is not in the empty list, so the answer is the most cautious
  // one, with `off` as the sole level.
  expect(runtime.enrichSession({}, [], defaults)).toEqual({
    supportsReasoning: false,
    supportsVision: false,
    supportedThinkingLevels: ['off'],
  });
});
