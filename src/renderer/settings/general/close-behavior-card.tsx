/*
 * Lets the user choose between tray and quit for closing the window. The behaviour is asked for
 * over `api` on mount and kept in local state, not in the app's settings; a choice is saved the
 * same way, and the answer becomes the new state.
 */
import { useEffect, useState } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import { SegmentedControl, SettingsCard, SettingsRow, useKeptValue } from '#renderer/kit';
import type { CloseBehavior } from '#shared/ipc';
import { optionsOf } from '../rows.tsx';

const TITLE = 'settings.closeBehaviorTitle';
/**
 * "ask" has no entry, so while it is the value no segment matches.
 */
const BEHAVIORS = {
  tray: 'settings.closeBehaviorTray',
  quit: 'settings.closeBehaviorQuit',
} as const;

/**
 * The choice of what closing the main window does. Nothing is chosen before the user has been
 * asked.
 */
export function CloseBehaviorCard() {
  const { t } = useTranslator();
  const [stored, setStored] = useState<CloseBehavior>('ask');
  // If reading fails, the state stays at "ask" and no error is shown.
  useEffect(() => {
    api.getCloseBehavior().then(
      ({ behavior }) => setStored(behavior),
      () => {},
    );
  }, []);
  // What is kept is the behaviour that the answer reports, not the one requested.
  const save = async (behavior: CloseBehavior) => {
    // One can't choose to be asked.
    if (behavior !== 'ask') setStored((await api.setCloseBehavior(behavior)).behavior);
  };
  const { value, problem, change } = useKeptValue(stored, save, () =>
    t('settings.closeBehaviorSaveError'),
  );
  return (
    <SettingsCard titleKey={TITLE} isTitleHidden>
      <SettingsRow titleKey={TITLE} description={t('settings.closeBehaviorDesc')} problem={problem}>
        <SegmentedControl
          label={t(TITLE)}
          value={value}
          options={optionsOf(BEHAVIORS, t)}
          onChange={change}
        />
      </SettingsRow>
    </SettingsCard>
  );
}
