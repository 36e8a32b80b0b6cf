/*
 * Checks how a session whose provider is gone gets the service's provider and model, and how that
 * provider's models are refreshed. The page keeps one provider that updates really change, so a
 * test can look at what was stored.
 */
import { expect, it } from 'vitest';
import { type ProviderRow, TESSARY_BASE_URL } from '#shared/models';
import { createPage, session } from '#test/page-store';
import {
  refreshProviderModelsFromRemote,
  replacementProvider,
  syncPlatformSessionModel,
} from './platform-models.ts';

const service = {
  id: 'service',
  vendorKey: 'tessary',
  baseUrl: TESSARY_BASE_URL,
  authKind: 'api_key',
  apiStyle: 'responses',
  enabled: true,
  hasSecret: true,
  updatedAt: '1',
  models: [{ id: 'one' }],
} as ProviderRow;
/**
 * Its provider is in no list here, and its model `two` is not yet among those of `service`.
 */
const orphan = session('s', { providerId: 'gone', modelId: 'two' });

it('finds the provider for a session whose own is gone', () => {
  expect(replacementProvider(orphan, [service], 'service')).toBe(service);
  expect(replacementProvider(orphan, [service], undefined)).toBeUndefined();
  // The session's own provider is in the list, so there is nothing to replace.
  expect(replacementProvider({ ...orphan, providerId: 'service' }, [service], 'service')).toBe(
    undefined,
  );
  // Only desktop sessions are moved; one without a source counts as desktop.
  const native = { ...orphan, source: 'wexa-native' };
  expect(replacementProvider(native, [service], 'service')).toBeUndefined();
});

/** A main process that keeps the provider, and a service that offers some models. */
function openPage(offered: string[], provider = { ...service }) {
  const page = createPage({
    providersList: () => ({ providers: [provider] }),
    providersListModels: () => ({
      source: 'remote',
      models: offered.map((modelId) => ({ modelId })),
    }),
    // Changes the row that `providersList` answers, so the reading after the update finds the
    // added model.
    providersUpdate: (change) => ({ provider: Object.assign(provider, change) }),
  });
  return { ...page, provider };
}

it('moves the session there with its model', async () => {
  const page = openPage(['Two']);
  const moved = await syncPlatformSessionModel(orphan, service, () => true);
  // `two` matches the offered `Two` despite the case, and the service's spelling is what gets
  // stored.
  expect(moved?.session).toMatchObject({ providerId: 'service', modelId: 'Two' });
  expect(page.provider.models.map(({ id }) => id)).toEqual(['one', 'Two']);
});

it('stops without a trace when the user went on, and fails for a model that is not offered', async () => {
  const page = openPage(['three']);
  expect(await syncPlatformSessionModel(orphan, service, () => false)).toBeUndefined();
  // The first check comes before any request.
  expect(page.calls).toEqual([]);
  const sync = syncPlatformSessionModel(orphan, service, () => true);
  await expect(sync).rejects.toThrow('settings.modelsFetchFailed');
  expect(page.sent('providersUpdate')).toEqual([]);
});

it('changes no provider that somebody else has changed', async () => {
  // The stored row is at `2` while the caller still holds `1`, so the model is not added.
  openPage(['two'], { ...service, updatedAt: '2' });
  const sync = syncPlatformSessionModel(orphan, service, () => true);
  await expect(sync).rejects.toThrow('settings.modelsFetchFailed');
});

it('lists what the service has now behind the models that were there', async () => {
  openPage(['ONE', 'two', 'gpt-image-2.5-flare']);
  const { models } = await refreshProviderModelsFromRemote(service);
  // `ONE` is already bound as `one`, and the image model is no language model, which leaves `two`
  // to add.
  expect(models.map(({ id }) => id)).toEqual(['one', 'two']);
  const off = { ...service, enabled: false };
  await expect(refreshProviderModelsFromRemote(off)).rejects.toThrow('settings.modelsFetchFailed');
});
