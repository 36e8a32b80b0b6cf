import { api } from '#renderer/foundation';
import type { AppSettings } from '#shared/settings';
import type { StoreAccess } from '../store-access.ts';
import type { SettingsActions } from './settings-actions.ts';

/** What providers and first steps are shown follows these. */
const OFFER_MEMBERS: readonly (keyof AppSettings)[] = [
  'defaultProviderId',
  'defaultModelId',
  'imageGeneration',
  'imageGenerationModels',
  'onboardingDismissed',
];

export function createSettingsSlice(store: StoreAccess): SettingsActions {
  let latest: Promise<unknown> = Promise.resolve();

  const save: SettingsActions['saveSettings'] = async (change) => {
    const patch = typeof change === 'function' ? change((await api.getSettings()) ?? {}) : change;
    // The members that are not named stay as they are stored, whoever wrote them.
    const written = await api.setSettings(patch);
    store.set(({ settings }) => ({ settings: written ?? { ...settings, ...patch } }));
    if (OFFER_MEMBERS.some((name) => name in patch)) {
      store
        .get()
        .refreshProviders()
        .catch(() => {});
    }
  };

  return {
    saveSettings(change) {
      const saved = latest.then(() => save(change));
      latest = saved.catch(() => {});
      return saved;
    },
  };
}
