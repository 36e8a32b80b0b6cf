/*
 * Shows a card about an update, with the progress or the button that fits its status. UpdateNotice
 * takes the update state, turns it into a message and decides whether a card is due, while
 * UpdateCard draws what it is handed. What was put away is kept in component state, so it is
 * forgotten when the notice unmounts.
 */
import './update-notice.css';
import { useRef, useState } from 'react';
import { showErrorToast, updateNoticeMessage, useUpdateState } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import { Button, CloseIcon, ProgressBar, TooltipButton, useFloating } from '#renderer/kit';
import type { UpdateState } from '#shared/ipc';

/** Whether the notice has something that the user has not asked for. */
function isWorthTelling({ mode, status, manualReminder }: UpdateState): boolean {
  // In a mode other than manual, an available version alone shows nothing: the card first comes
  // with the download.
  if (status === 'available') return mode === 'manual' && manualReminder;
  return status === 'downloading' || status === 'downloaded';
}

/** Tells of a new version until the user has put the notice away: once for each step of it. */
export function UpdateNotice() {
  const { t } = useTranslator();
  const [dismissed, setDismissed] = useState('');
  const state = useUpdateState();
  const message = state && updateNoticeMessage(state, t);
  if (!message || !isWorthTelling(state)) return null;
  // Put away at "2.0.0:downloading", the card stays away while the percentage grows, and comes
  // back at "2.0.0:downloaded".
  const step = `${state.availableVersion}:${state.status}`;
  if (step === dismissed) return null;
  return <UpdateCard state={state} message={message} onDismiss={() => setDismissed(step)} />;
}

function UpdateCard(props: { state: UpdateState; message: string; onDismiss(): void }) {
  const { t } = useTranslator();
  const { message } = props;
  // The defaults keep the card drawable when a field is absent: the bar stands at 0 and the notes
  // are left out. A progress of 40 reaches the bar as 0.4.
  const { status, releaseNotes = '', progressPercent = 0 } = props.state;
  const card = useRef<HTMLElement>(null);
  useFloating(card);
  return (
    <section
      ref={card}
      className="update-notice"
      role="status"
      aria-live="polite"
      aria-atomic="true"
      data-update-status={status}
    >
      <header>
        {t('updates.title')}
        <TooltipButton
          className="icon-btn"
          tooltip={t('updates.dismiss')}
          onClick={props.onDismiss}
        >
          <CloseIcon size={14} />
        </TooltipButton>
      </header>
      <p>{message}</p>
      {status === 'downloading' && <ProgressBar value={progressPercent / 100} label={message} />}
      {releaseNotes.trim() && (
        <details>
          <summary>{t('updates.whatsNew')}</summary>
          <pre>{releaseNotes.trim()}</pre>
        </details>
      )}
      {status === 'downloaded' && (
        <Button
          size="sm"
          variant="primary"
          onClick={() => api.updatesInstall().catch(showErrorToast)}
        >
          {t('updates.restart')}
        </Button>
      )}
      {status === 'available' && (
        <Button size="sm" onClick={() => api.updatesOpenReleases().catch(showErrorToast)}>
          {t('updates.viewRelease')}
        </Button>
      )}
    </section>
  );
}
