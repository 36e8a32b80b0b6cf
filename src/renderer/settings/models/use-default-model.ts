/*
 * Stores a model as the default in two steps, first adding it to its provider and then saving the
 * pair, while a token decides whether an attempt may still go on and report.
 */
import { useEffect, useRef, useState } from 'react';
import { translator } from '#renderer/foundation';
import { ACCOUNT_SIGNED_OUT_EVENT, addRemoteModelToProvider, useAppStore } from '#renderer/store';
import { messageOf } from '#shared/errors';
import type { ModelPair } from './rules/choices.ts';

/** Makes a model the default. Who signs out or leaves hears no more of it. */
export function useDefaultModel() {
  const [busyId, setBusyId] = useState<string>();
  // The token of the newest attempt, compared by identity. A newer attempt, signing out and
  // unmounting each replace or clear it, which silences the older one.
  const latest = useRef<object>(undefined);
  useEffect(() => {
    const forget = () => {
      latest.current = undefined;
      setBusyId(undefined);
    };
    window.addEventListener(ACCOUNT_SIGNED_OUT_EVENT, forget);
    return () => {
      window.removeEventListener(ACCOUNT_SIGNED_OUT_EVENT, forget);
      latest.current = undefined;
    };
  }, []);

  const makeDefaultModel = async ({ provider, modelId }: ModelPair): Promise<void> => {
    const attempt = {};
    latest.current = attempt;
    const isCurrent = () => latest.current === attempt;
    setBusyId(provider.id);
    const { saveSettings, showToast } = useAppStore.getState();
    try {
      // The menu offers what the service has now, which the provider need not have yet.
      await addRemoteModelToProvider(provider, modelId);
      // An attempt overtaken here leaves the default as it was, though its model has been added to
      // the provider.
      if (!isCurrent()) return;
      await saveSettings({ defaultProviderId: provider.id, defaultModelId: modelId });
      if (!isCurrent()) return;
      showToast(translator.t('settings.defaultUpdated'), { variant: 'success' });
    } catch (error) {
      if (!isCurrent()) return;
      const message = messageOf(error);
      showToast(translator.find(message) ?? message, { variant: 'error' });
    } finally {
      // An older attempt must not clear the mark that a newer one has set.
      if (isCurrent()) setBusyId(undefined);
    }
  };

  return {
    busyId,
    makeDefaultModel,
  };
}
