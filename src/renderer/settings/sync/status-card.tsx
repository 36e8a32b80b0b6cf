/*
 * Shows the sync status and the last success, and below them what the state of the vault allows. A
 * locked vault offers only unlocking; an open one offers pausing and a change of password.
 * Passwords are held by the sync object and not by this card, which is why unlocking can use one
 * typed elsewhere in the pane.
 */
import { useTranslator } from '#renderer/foundation';
import { Button, SettingsCard, SettingsRow, SettingsToggle, StatusMark } from '#renderer/kit';
import type { ConfigSyncState } from '#shared/host';
import { SyncPassword } from './sync-password.tsx';
import type { Sync } from './use-sync.ts';
import { formatSyncTime, STATUS_MARKS } from './wording.ts';

/**
 * Rendered only for an unlocked vault. Both passwords must be filled in before the button works;
 * their length is not checked here.
 */
function PasswordRow({ sync }: { sync: Sync }) {
  const { t } = useTranslator();
  const { busy, passwords } = sync;
  // The constant tuples keep the literal types, so each name is accepted as a member of the
  // passwords and each label as a text key. The label serves as placeholder and as spoken name,
  // because these inputs have no Field around them.
  const fields = [
    ['currentPassword', 'settings.configSync.currentBackupPassword', 'current-password'],
    ['newPassword', 'settings.configSync.newBackupPassword', 'new-password'],
  ] as const;
  return (
    <SettingsRow
      titleKey="settings.configSync.changePasswordTitle"
      description={t('settings.configSync.changePasswordDescription')}
    >
      <div className="sync-new-password">
        {fields.map(([name, labelKey, autoComplete]) => (
          <SyncPassword
            key={name}
            sync={sync}
            name={name}
            aria-label={t(labelKey)}
            placeholder={t(labelKey)}
            autoComplete={autoComplete}
          />
        ))}
        <Button
          size="sm"
          busy={busy === 'password'}
          disabled={busy !== undefined || !passwords.currentPassword || !passwords.newPassword}
          onClick={() => void sync.changeVaultPassword()}
        >
          {t('settings.configSync.changePassword')}
        </Button>
      </div>
    </SettingsRow>
  );
}

/** How this device stands with the others. */
export function StatusCard({ sync, state }: { sync: Sync; state: ConfigSyncState }) {
  const { t, language } = useTranslator();
  const { busy } = sync;
  const { locked, paused, lastSuccessAt } = state;
  // The status picks both a mark and a text key. One that STATUS_MARKS does not know is shown as
  // 'notConfigured', so that neither lookup misses.
  const status = state.status in STATUS_MARKS ? state.status : 'notConfigured';
  // The unlock button reads backupPassword, which is typed in the connection card, and stays
  // disabled until something is there. The pause toggle, unlike the buttons, is not disabled while
  // busy: a run can be paused while it goes on.
  return (
    <SettingsCard titleKey="settings.configSync.statusTitle">
      <SettingsRow
        titleKey="settings.configSync.statusLabel"
        detail={
          lastSuccessAt &&
          t('settings.configSync.lastSuccess', { date: formatSyncTime(lastSuccessAt, language) })
        }
      >
        <span className="settings-row-mark" aria-hidden="true">
          <StatusMark status={STATUS_MARKS[status]} label="" />
        </span>
        <span className="sync-status" role="status">
          {t(`settings.configSync.status.${status}`)}
        </span>
      </SettingsRow>
      {locked ? (
        <SettingsRow
          titleKey="settings.configSync.unlockTitle"
          description={t('settings.configSync.unlockDescription')}
        >
          <Button
            variant="primary"
            size="sm"
            busy={busy === 'unlock'}
            disabled={busy !== undefined || !sync.passwords.backupPassword}
            onClick={() => void sync.unlock()}
          >
            {t('settings.configSync.unlock')}
          </Button>
        </SettingsRow>
      ) : (
        <>
          <SettingsRow
            titleKey="settings.configSync.pauseTitle"
            description={t('settings.configSync.pauseDescription')}
          >
            <SettingsToggle
              label={t('settings.configSync.pauseTitle')}
              checked={paused}
              onChange={() => void sync.pause(!paused)}
            />
          </SettingsRow>
          <PasswordRow sync={sync} />
        </>
      )}
    </SettingsCard>
  );
}
