/*
 * Switches, removes and tests stored providers on behalf of the list, and tells the outcome in a
 * toast. All three go through one `run`, which lets a single request through at a time and marks
 * the provider it is about.
 */
import { useRef, useState } from 'react';
import { errorText } from '#renderer/commands';
import { api, translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import type { ProviderRow } from '#shared/models';
import type { TextKey } from '#shared/texts';
import { classifyModelFetchError } from './rules/fetch-failures.ts';

const say = (text: string, variant: 'success' | 'error') =>
  useAppStore.getState().showToast(text, { variant });

/** Requests to stored providers, one at a time. */
export function useProviderRequests() {
  const [busyId, setBusyId] = useState<string>();
  const [testingId, setTestingId] = useState<string>();
  // A ref, since it changes at once: two quick presses before the next render would both read the
  // old state.
  const isUnderWay = useRef(false);

  const run = async (mark: (id?: string) => void, id: string, work: () => Promise<void>) => {
    // A request that comes during another is dropped, not queued.
    if (isUnderWay.current) return;
    isUnderWay.current = true;
    mark(id);
    // Errors end here, so the lines below always release the lock and the mark.
    await work().catch((error) => say(errorText(error), 'error'));
    isUnderWay.current = false;
    mark(undefined);
  };
  /** A change counts as done even when the list can't be read again. */
  const change = (id: string, done: TextKey, work: () => Promise<unknown>) =>
    run(setBusyId, id, async () => {
      await work();
      await useAppStore
        .getState()
        .refreshProviders()
        .catch(() => {});
      say(translator.t(done), 'success');
    });

  return {
    busyId,
    testingId,
    toggle: ({ id, enabled }: ProviderRow) =>
      void change(id, enabled ? 'settings.providerDisabled' : 'settings.providerEnabled', () =>
        api.updateProvider({ id, enabled: !enabled }),
      ),
    remove: ({ id }: ProviderRow) =>
      void change(id, 'settings.providerRemoved', () => api.deleteProvider(id)),
    test: ({ id }: ProviderRow) =>
      void run(setTestingId, id, async () => {
        // A failed test is a returned text, not an error; only a call that itself fails reaches
        // the `catch` in `run`.
        const problem = await testConnection(id);
        say(problem ?? translator.t('settings.testOk'), problem ? 'error' : 'success');
      }),
  };
}

/** Asks the endpoint as it is stored. Says what is wrong, or nothing. */
export async function testConnection(providerId: string): Promise<string | undefined> {
  const { ok, message, status } = await api.testProvider(providerId);
  if (ok) return undefined;
  const { t } = translator;
  // A recognised failure gets its own text. The general "settings.modelsFetchFailed" says less
  // than the message, so the message itself is shown then. Without a message, the status is named
  // if there is one.
  const { summaryKey } = classifyModelFetchError(message);
  if (message) return summaryKey === 'settings.modelsFetchFailed' ? message : t(summaryKey);
  return status ? t('settings.testFailedStatus', { status }) : t('settings.testFailed');
}
