import { api, type Translation, translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import type { UpdateState } from '#shared/ipc';
import { useTold } from './told.ts';

/** How the updater stands; nothing until it has answered. */
export const useUpdateState = () => useTold(api.updatesGetState, api.onUpdateState);

/** Why there are no updates, in mode "disabled". */
export const disabledUpdatesMessage = (state: UpdateState, t: Translation['t']): string =>
  t(state.isDevelopmentBuild ? 'updates.devDisabled' : 'updates.packageUnsupported');

/** Describes a new version to the user; nothing while there is none. */
export function updateNoticeMessage(state: UpdateState, t: Translation['t']): string | undefined {
  const { status, availableVersion: version, progressPercent: percent = 0 } = state;
  if (!version) return undefined;
  if (status === 'downloading') return t('updates.downloading', { percent });
  if (status === 'downloaded') return t('updates.downloaded', { version });
  return t('updates.available', { version });
}

/** Looks for a new version, and tells what has come of it in any case. */
export async function checkForUpdates(): Promise<void> {
  const { t } = translator;
  const { showToast } = useAppStore.getState();
  const known = await api.updatesGetState();
  if (known.mode === 'disabled') return showToast(disabledUpdatesMessage(known, t));
  // A failure is told by the state, which is read instead.
  const state = await api.updatesCheck().catch(() => api.updatesGetState());
  const { status, error: message = '' } = state;
  const found = updateNoticeMessage(state, t);
  if (status === 'error') showToast(t('updates.error', { message }), { variant: 'error' });
  else if (found) showToast(found);
  else if (status === 'checking') showToast(t('updates.checking'));
  else showToast(t('updates.upToDate'), { variant: 'success' });
}
