/*
 * Lists the revisions of the vault and lets the user go back to one of them. Refreshing acts at
 * once, while restoring passes through ask and starts only when the user agrees. The list itself
 * lives in the sync object, so this card shows whatever was last read there.
 */
import { useTranslator } from '#renderer/foundation';
import { Button, SettingsCard, SettingsRow } from '#renderer/kit';
import type { SyncCardProps } from './use-sync.ts';
import { formatSyncTime } from './wording.ts';

/** The states of the vault that one can go back to. */
export function HistoryCard({ sync, ask, isLocked }: SyncCardProps & { isLocked: boolean }) {
  const { t, language } = useTranslator();
  const { history, busy } = sync;
  // Any action under way blocks both refreshing and restoring, and so does a locked vault. The
  // spinner on the refresh button is narrower: it turns only for 'history'.
  const isResting = busy !== undefined || isLocked;
  // Called with the id of the row. The question closes over that id, so a list that changes while
  // the dialog is open does not alter what gets restored.
  const restore = (revisionId: string) =>
    ask({
      titleKey: 'settings.configSync.restore',
      textKey: 'settings.configSync.restoreConfirm',
      actionKey: 'settings.configSync.restore',
      onAgree: () => void sync.restore(revisionId),
    });
  return (
    <SettingsCard
      titleKey="settings.configSync.historyTitle"
      description={t('settings.configSync.historyDescription')}
      action={
        <Button
          variant="ghost"
          size="sm"
          busy={busy === 'history'}
          disabled={isResting}
          onClick={() => void sync.refreshHistory()}
        >
          {t('settings.configSync.refreshHistory')}
        </Button>
      }
    >
      {history.length === 0 && (
        <p className="sync-none">
          {t(isLocked ? 'settings.configSync.historyLocked' : 'settings.configSync.historyEmpty')}
        </p>
      )}
      <div className="sync-revisions">
        {history.map(({ revisionId, createdAt, entityCount, current }) => {
          // The current revision shows a text in place of its id, and its button is disabled.
          const name = current ? t('settings.configSync.currentRevision') : revisionId;
          // The time is also part of the button's spoken label, since otherwise every row would
          // offer the same "restore".
          const moment = formatSyncTime(createdAt, language);
          return (
            <SettingsRow
              key={revisionId}
              title={name}
              detail={`${moment} · ${entityCount} ${t('settings.configSync.historyItems')}`}
            >
              <Button
                size="sm"
                disabled={isResting || current}
                aria-label={t('common.labelled', {
                  label: t('settings.configSync.restore'),
                  value: moment,
                })}
                onClick={() => restore(revisionId)}
              >
                {t('settings.configSync.restore')}
              </Button>
            </SettingsRow>
          );
        })}
      </div>
    </SettingsCard>
  );
}
