/*
 * Offers the switch for developer mode and a button for the developer tools, which stays disabled
 * until the mode is on.
 */
import { showErrorToast } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import { Button, SettingsCard, SettingsRow } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { ToggleRow } from '../rows.tsx';

export function DeveloperCard() {
  const { t } = useTranslator();
  // Missing settings count as off. The hint and the button both follow this value, so the hint
  // shows exactly while the button is disabled.
  const isOn = useAppStore((state) => state.settings?.developerMode === true);
  return (
    <SettingsCard titleKey="settings.developer">
      <ToggleRow
        name="developerMode"
        title="settings.developerMode"
        description="settings.developerModeDesc"
      />
      <SettingsRow
        titleKey="settings.devTools"
        description={isOn ? undefined : t('settings.devToolsDisabledHint')}
      >
        <Button disabled={!isOn} onClick={() => api.toggleDevTools(true).catch(showErrorToast)}>
          {t('settings.openDevTools')}
        </Button>
      </SettingsRow>
    </SettingsCard>
  );
}
