import { useTranslator } from '#renderer/foundation';
import { Button, Notice } from '#renderer/kit';
import { ErrorCodes } from '#shared/errors';
import { record } from '#shared/values';

/** Whether a text was not saved because another version is stored by now. */
export const isConflict = (error: unknown) => record(error)?.code === ErrorCodes.CONFLICT;

/** Stands beside a text that was written for another version than the one that is stored now. */
export function ChangedElsewhere({ onLoad }: { onLoad(): void }) {
  const { t } = useTranslator();
  return (
    <Notice
      tone="warning"
      title={t('settings.instructionsChanged')}
      actions={
        <Button size="sm" onClick={onLoad}>
          {t('settings.instructionsLoad')}
        </Button>
      }
    >
      {t('settings.instructionsChangedHint')}
    </Notice>
  );
}
