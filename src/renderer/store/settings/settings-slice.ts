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
  /** Being written, in their order. They are in force already: nobody waits for a disk. */
  let pending: Partial<AppSettings>[] = [];
  /** As they were without those, for when nobody can say what is stored. */
  let stored: AppSettings | null = null;

  const show = () => {
    if (stored) store.set({ settings: Object.assign({ ...stored }, ...pending) });
  };

  return {
    saveSettings(change) {
      if (pending.length === 0) stored = store.get().settings;
      const chosen = typeof change === 'function' ? undefined : change;
      if (chosen) {
        pending = [...pending, chosen];
        show();
      }
      const settle = (known: AppSettings | null) => {
        pending = pending.filter((other) => other !== chosen);
        stored = known ?? stored;
        show();
      };

      const save = async () => {
        const patch =
          typeof change === 'function' ? change((await api.getSettings()) ?? {}) : change;
        // The members that are not named stay as they are stored, whoever wrote them.
        const written = await api.setSettings(patch);
        settle(written ?? { ...stored, ...patch });
        if (OFFER_MEMBERS.some((name) => name in patch)) {
          store
            .get()
            .refreshProviders()
            .catch(() => {});
        }
      };
      const saved = latest.then(save).catch(async (error: unknown) => {
        settle(await api.getSettings().catch(() => null));
        throw error;
      });
      latest = saved.catch(() => {});
      return saved;
    },
  };
}
