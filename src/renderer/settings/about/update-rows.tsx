/*
 * Shows how updates are to arrive, how the search for one stands, and the next step to take. A
 * single update state drives the preference row, the status text and the button. The requests for
 * checking and installing hand nothing back to the page: their outcome is seen when the state
 * changes. The release notes are a separate dialog, opened from here.
 */
import { lazy, Suspense, useState } from 'react';
import {
  disabledUpdatesMessage,
  showErrorToast,
  updateNoticeMessage,
  useUpdateState,
} from '#renderer/commands';
import { api, type Translation, useTranslator } from '#renderer/foundation';
import { Button, ReadIcon, SettingsMenuSelect, SettingsRow } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { UpdateState } from '#shared/ipc';
import { optionsOf } from '../rows.tsx';
import { useSetting } from '../use-setting.ts';

/**
 * React's lazy expects a default export, so the named one is wrapped. The module is loaded when
 * the dialog is first rendered.
 */
const ReleaseNotesDialog = lazy(async () => ({
  default: (await import('./release-notes-dialog.tsx')).ReleaseNotesDialog,
}));

const PREFERENCES = { automatic: 'updates.automatic', manual: 'updates.manual' } as const;

/** Describes the state of updates; nothing before the first search for one. */
function statusOf(state: UpdateState | undefined, t: Translation['t']): string | undefined {
  if (!state) return undefined;
  const { mode, status, error: message = '' } = state;
  // Comes before the status, so that disabled updates are explained whatever the status says.
  if (mode === 'disabled') return disabledUpdatesMessage(state, t);
  if (status === 'checking') return t('updates.checking');
  if (status === 'up-to-date') return t('updates.upToDate');
  if (status === 'error') return t('updates.error', { message });
  const found = updateNoticeMessage(state, t);
  // In manual mode an available version gets the notice and the hint; in automatic mode the same
  // status gives the notice alone.
  const isFetchedByHand = status === 'available' && mode === 'manual';
  return isFetchedByHand ? `${found} ${t('updates.manualHint')}` : found;
}

function PreferenceRow({ state }: { state: UpdateState | undefined }) {
  const { t } = useTranslator();
  const hasSettings = useAppStore((store) => store.settings !== null);
  const { value, isSaving, problem, change } = useSetting('updatePreference', () =>
    t('updates.preferenceSaveFailed'),
  );
  const isAutomaticSupported = state?.automaticSupported === true;
  // Used while the setting itself has no value.
  const usual = state?.preference ?? 'manual';
  const isLocked = !hasSettings || !state || state.mode === 'disabled';
  // Says at most one thing: that automatic updates aren't supported or, where they are but manual
  // is the default, a warning about them.
  const note = () => {
    if (!state || state.mode === 'disabled') return undefined;
    if (!isAutomaticSupported) return t('updates.automaticUnsupported');
    return state.defaultPreference === 'manual' && t('updates.automaticPortableWarning');
  };
  // Where automatic updates aren't supported, the menu shows 'manual' even if 'automatic' is
  // stored, and the option for it is disabled. The stored setting isn't touched by that.
  return (
    <SettingsRow
      titleKey="updates.preferenceTitle"
      description={t('updates.preferenceDesc')}
      detail={note()}
      problem={problem}
    >
      <SettingsMenuSelect
        label={t('updates.preferenceTitle')}
        value={isAutomaticSupported ? (value ?? usual) : 'manual'}
        options={optionsOf(PREFERENCES, t).map((option) => ({
          ...option,
          disabled: option.value === 'automatic' && !isAutomaticSupported,
        }))}
        disabled={isLocked}
        busy={isSaving || state?.status === 'downloading'}
        onChange={change}
      />
    </SettingsRow>
  );
}

/** The one thing to do next. What comes of it is told by the state. */
function UpdateButton({ state }: { state: UpdateState | undefined }) {
  const { t } = useTranslator();
  const { mode = 'disabled', status } = state ?? {};
  // Drops a rejection, since the state is where the outcome is shown. Opening the releases page
  // goes without this wrapper and reports its failure as a toast.
  const run = (request: () => Promise<unknown>) => () => void request().catch(() => {});
  // Checked before the mode: once an update is downloaded, restarting is the step in either mode.
  if (status === 'downloaded') {
    return (
      <Button variant="primary" onClick={run(api.updatesInstall)}>
        {t('updates.restart')}
      </Button>
    );
  }
  if (status === 'available' && mode === 'manual') {
    return (
      <Button onClick={() => api.updatesOpenReleases().catch(showErrorToast)}>
        {t('updates.viewRelease')}
      </Button>
    );
  }
  // The remaining cases share the check button, among them an available version in automatic mode.
  const isWorking = status === 'checking' || status === 'downloading';
  return (
    <Button disabled={mode === 'disabled'} busy={isWorking} onClick={run(api.updatesCheck)}>
      {t(isWorking ? 'updates.checking' : 'updates.check')}
    </Button>
  );
}

/** How new versions come, whether there is one, and what each has brought. */
export function UpdateRows() {
  const { t } = useTranslator();
  const state = useUpdateState();
  // Marks the current version in the notes when the update state doesn't name one.
  const ownVersion = useAppStore((store) => store.version?.version);
  const [showsNotes, setShowsNotes] = useState(false);
  // Notes are shown only along with an offer; a missing state becomes an empty text, which is not
  // in the list.
  const hasOffer = ['available', 'downloading', 'downloaded'].includes(state?.status ?? '');
  // Trimming turns notes of blanks alone into an empty text, so no empty section is shown.
  const notes = hasOffer && state?.releaseNotes?.trim();
  return (
    <>
      <PreferenceRow state={state} />
      <SettingsRow
        titleKey="updates.title"
        description={t('updates.desc')}
        detail={
          <>
            <span role="status">{statusOf(state, t)}</span>
            {notes && (
              <details className="settings-whats-new">
                <summary>{t('updates.whatsNew')}</summary>
                <pre>{notes}</pre>
              </details>
            )}
          </>
        }
      >
        <Button onClick={() => setShowsNotes(true)}>
          <ReadIcon size={14} />
          {t('updates.releaseNotes')}
        </Button>
        <UpdateButton state={state} />
      </SettingsRow>
      {showsNotes && (
        <Suspense>
          <ReleaseNotesDialog
            currentVersion={state?.currentVersion ?? ownVersion}
            availableVersion={state?.availableVersion}
            onClose={() => setShowsNotes(false)}
          />
        </Suspense>
      )}
    </>
  );
}
