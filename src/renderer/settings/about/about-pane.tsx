/*
 * Shows the running version, buttons for the logs and for feedback, and the rows about updates,
 * with the developer card below. A request that fails is shown as a toast.
 */
import { showErrorToast } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import { Button, SettingsCard, SettingsRow } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { DeveloperCard } from './developer-card.tsx';
import { UpdateRows } from './update-rows.tsx';

/** Which version runs, and whom to ask when it doesn't. */
export function AboutPane() {
  const { t } = useTranslator();
  // May be missing: the row then shows a fixed name without a number, and no line about protocol
  // and host.
  const version = useAppStore((state) => state.version);
  // Selects a boolean, so the pane renders again when settings appear, not at each change within
  // them. The developer card is held back until then.
  const hasSettings = useAppStore((state) => state.settings !== null);
  return (
    <>
      <SettingsCard>
        <SettingsRow
          titleKey="settings.application"
          detail={
            version && (
              <code>{`protocol ${version.protocolVersion} · host ${version.hostVersion}`}</code>
            )
          }
        >
          <span>{`${version?.name || 'Wexa-Desktop'} ${version?.version ?? ''}`}</span>
        </SettingsRow>
        <SettingsRow titleKey="settings.logs">
          <Button onClick={() => api.openLogs().catch(showErrorToast)}>
            {t('settings.openLogs')}
          </Button>
        </SettingsRow>
        <SettingsRow titleKey="settings.feedback" description={t('settings.feedbackDesc')}>
          <Button onClick={() => api.openFeedback().catch(showErrorToast)}>
            {t('settings.openFeedback')}
          </Button>
        </SettingsRow>
        <UpdateRows />
      </SettingsCard>
      {hasSettings && <DeveloperCard />}
    </>
  );
}
