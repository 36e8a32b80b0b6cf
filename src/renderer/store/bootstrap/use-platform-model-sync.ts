import { useEffect, useState } from 'react';
import { translator } from '#renderer/foundation';
import type { SessionRecord } from '#shared/chat';
import type { ProviderRow } from '#shared/models';
import { accountEpoch } from '../account/account.ts';
import { useAppStore } from '../page-store.ts';
import { isPendingProposal } from '../rules/proposals.ts';
import { findSession, withSession } from '../rules/session-rows.ts';
import type { AppState } from '../state.ts';
import { replacementProvider, syncPlatformSessionModel } from './platform-models.ts';

const activeSession = (state: AppState) => findSession(state, state.activeSessionId);

const targetOf = (state: AppState) =>
  replacementProvider(activeSession(state), state.providers, state.settings?.defaultProviderId);

/** A session that runs, or whose plan waits for an answer, keeps its model for now. */
const isBusy = ({ activeSessionId: id = '', runningSessions, pendingPlans }: AppState) =>
  runningSessions[id] === true || isPendingProposal(pendingPlans[id]);

async function sync(session: SessionRecord, provider: ProviderRow, isWanted: () => boolean) {
  const epoch = accountEpoch();
  const isCurrent = () => {
    const state = useAppStore.getState();
    return (
      isWanted() &&
      accountEpoch() === epoch &&
      activeSession(state) === session &&
      targetOf(state) === provider &&
      !isBusy(state)
    );
  };
  try {
    const moved = await syncPlatformSessionModel(session, provider, isCurrent);
    if (!moved || !isCurrent()) return;
    useAppStore.setState((state) => ({
      ...withSession(state, { ...session, ...moved.session }),
      providers: state.providers.map((row) => (row === provider ? moved.provider : row)),
    }));
  } catch {
    if (!isCurrent()) return;
    const text = translator.t('settings.modelsFetchFailed');
    useAppStore.getState().showToast(text, { variant: 'error' });
  }
}

/**
 * Keeps the active session on a model that can be used, while its composer is on screen. True while
 * that is under way, and nothing should be sent.
 */
export function usePlatformModelSync(): boolean {
  const session = useAppStore(activeSession);
  const provider = useAppStore(targetOf);
  const busy = useAppStore(isBusy);
  /** The latest attempt. It is not repeated until one of the two changes. */
  const [tried, setTried] = useState<{ session: SessionRecord; provider: ProviderRow }>();
  const isTried = tried?.session === session && tried?.provider === provider;

  useEffect(() => {
    if (!session || !provider || busy || isTried) return;
    let isWanted = true;
    void sync(session, provider, () => isWanted).then(() => {
      if (isWanted) setTried({ session, provider });
    });
    return () => {
      isWanted = false;
    };
  }, [session, provider, busy, isTried]);

  return provider !== undefined && !busy && !isTried;
}
