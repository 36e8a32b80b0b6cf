import { useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Input, SettingsRow, useSavedWhenLeft } from '#renderer/kit';
import {
  MAX_LARGE_PASTE_THRESHOLD,
  MIN_LARGE_PASTE_THRESHOLD,
  normalizeLargePasteThreshold,
} from '#shared/settings';
import { useSetting } from '../use-setting.ts';

/** How long a pasted text may be before it becomes a file. Saved when the field is left. */
export function LargePasteThresholdRow() {
  const { t } = useTranslator();
  const { value, problem, change } = useSetting('largePasteThreshold', () =>
    t('settings.largePasteThresholdSaveError'),
  );
  const current = normalizeLargePasteThreshold(value);
  /** The typed value that is not saved yet. */
  const [draft, setDraft] = useState<string>();
  const commit = async () => {
    if (draft === undefined) return;
    const typed = Number(draft);
    const next = normalizeLargePasteThreshold(typed) === typed ? typed : current;
    const isKept = (next === current && !problem) || (await change(next));
    if (isKept) setDraft((latest) => (latest === draft ? undefined : latest));
  };
  const leaving = useSavedWhenLeft(commit);
  return (
    <SettingsRow
      titleKey="settings.largePasteThreshold"
      description={t('settings.largePasteThresholdDesc')}
      problem={problem}
    >
      <Input
        type="number"
        inputMode="numeric"
        className="settings-number"
        aria-label={t('settings.largePasteThreshold')}
        aria-invalid={problem !== undefined}
        min={MIN_LARGE_PASTE_THRESHOLD}
        max={MAX_LARGE_PASTE_THRESHOLD}
        step={1}
        // A text, as with the number 1000 the field would go on showing "1e3".
        value={draft ?? String(current)}
        onChange={(event) => setDraft(event.target.value)}
        {...leaving}
      />
    </SettingsRow>
  );
}
