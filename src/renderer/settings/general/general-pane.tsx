/*
 * Stacks the cards of the general settings: appearance, network, power and, by platform,
 * CloseBehaviorCard. The function keeps no state; the pickers and cards come from neighbouring
 * modules, and each ToggleRow is told by name which setting it concerns.
 */
import { windowBridge } from '#renderer/foundation';
import { SettingsCard } from '#renderer/kit';
import { ToggleRow } from '../rows.tsx';
import { LanguagePicker, PalettePicker, ThemePicker } from './appearance.tsx';
import { CloseBehaviorCard } from './close-behavior-card.tsx';
import { FontFamilyPicker, FontSizeRow } from './fonts.tsx';
import { NetworkSettingsCard } from './network-card.tsx';

/** The application as a window among others: its looks, and what it does to the computer. */
export function GeneralPane() {
  // The last card is left out on darwin only. Without a window bridge the platform is undefined,
  // which also differs from 'darwin', so the card is drawn then too.
  return (
    <>
      <SettingsCard titleKey="settings.appearance">
        <ThemePicker />
        <PalettePicker />
        <LanguagePicker />
        <FontFamilyPicker />
        <FontSizeRow />
      </SettingsCard>
      <NetworkSettingsCard />
      <SettingsCard titleKey="settings.power">
        <ToggleRow
          name="keepAwakeWhileRunning"
          title="settings.keepAwakeWhileRunning"
          description="settings.keepAwakeWhileRunningDesc"
        />
        <ToggleRow
          name="preventScreenSleep"
          title="settings.preventScreenSleep"
          description="settings.preventScreenSleepDesc"
        />
      </SettingsCard>
      {windowBridge()?.platform !== 'darwin' && <CloseBehaviorCard />}
    </>
  );
}
