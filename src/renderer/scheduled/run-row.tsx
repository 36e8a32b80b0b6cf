/*
 * Draws one run of a scheduled task as a row and opens the conversation that belongs to it. Mark,
 * word and the weight of the button come from useRunState, so the row changes as soon as its
 * session waits for the user. A run without a session has no button.
 */
import { openSessionById, showErrorToast } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Button, StatusMark } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { ScheduledRun } from '#shared/host';
import { failureText } from '#shared/notices';
import { useRunState } from './run-state.ts';

/** Shows the conversation of a run, where its questions can be answered. */
export async function openRun(sessionId: string): Promise<void> {
  try {
    await openSessionById(sessionId);
    // Read after the await, because the page may have changed while the session was opening.
    const { page, setPage } = useAppStore.getState();
    if (page !== 'chat') setPage('chat');
  } catch (error) {
    // Catching here lets the button ignore the promise. The page stays as it was when opening
    // fails.
    showErrorToast(error);
  }
}

export function RunRow({ run, title }: { run: ScheduledRun; title: string | undefined }) {
  const { t, find, language } = useTranslator();
  const { status, textKey } = useRunState(run);
  // An error code without a session means that the run was refused; with one, that it failed.
  // Those words serve only when failureText has none for the code.
  const { sessionId, startedAt, errorCode } = run;
  return (
    <li className="list-page-row">
      <span className="list-page-mark">
        <StatusMark status={status} label={t(textKey)} />
      </span>
      <div className="list-page-head">
        <h3 className="truncate">{title ?? t('scheduled.title')}</h3>
        <span className="list-page-state">{t(textKey)}</span>
        {sessionId && (
          <Button
            size="sm"
            variant={status === 'permission' ? 'primary' : 'secondary'}
            onClick={() => openRun(sessionId)}
          >
            {t('scheduled.openResult')}
          </Button>
        )}
      </div>
      <p className="list-page-details">{new Date(startedAt).toLocaleString(language)}</p>
      {errorCode && (
        <p className="list-page-details">
          {failureText({ find }, errorCode) ??
            `${t(sessionId ? 'scheduled.runError' : 'scheduled.runRefused')} (${errorCode})`}
        </p>
      )}
    </li>
  );
}
