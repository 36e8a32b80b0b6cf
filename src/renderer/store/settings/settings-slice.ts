import { api } from '#renderer/foundation';
import type { AppSettings } from '#shared/settings';
import type { StoreAccess } from '../store-access.ts';
import type { SettingsActions } from './settings-actions.ts';

/** Settings that decide which providers and first steps are shown. */
const OFFER_MEMBERS: readonly (keyof AppSettings)[] = [
  'defaultProviderId',
  'defaultModelId',
  'imageGeneration',
  'imageGenerationModels',
  'onboardingDismissed',
];

export function createSettingsSlice(store: StoreAccess): SettingsActions {
  let latest: Promise<unknown> = Promise.resolve();
  /** So no answer is older than what is shown already. */
  const inOrder = <Answer>(task: () => Promise<Answer>): Promise<Answer> => {
    const done = latest.then(task);
    latest = done.catch(() => {});
    return done;
  };
  /**
   * Changes that are being written, in their order. They are in force already, without waiting for
   * the disk.
   */
  let pending: Partial<AppSettings>[] = [];
  /** The settings without the pending changes, for a failure that leaves open what is stored. */
  let stored: AppSettings | null = null;

  const show = () => {
    if (stored) store.set({ settings: Object.assign({ ...stored }, ...pending) });
  };

  return {
    refreshSettings: () =>
      inOrder(async () => {
        const read = await api.getSettings();
        if (!read) return;
        stored = read;
        show();
      }),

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
        // Members that are not named stay as they are stored.
        const written = await api.setSettings(patch);
        settle(written ?? { ...stored, ...patch });
        if (OFFER_MEMBERS.some((name) => name in patch)) {
          store
            .get()
            .refreshProviders()
            .catch(() => {});
        }
      };
      return inOrder(() =>
        save().catch(async (error: unknown) => {
          settle(await api.getSettings().catch(() => null));
          throw error;
        }),
      );
    },
  };
}
