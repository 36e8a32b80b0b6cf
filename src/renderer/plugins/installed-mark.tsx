/*
 * Draws a check icon beside the translated label that marks a plugin as installed.
 */
import { useTranslator } from '#renderer/foundation';
import { CheckIcon } from '#renderer/kit';

export function InstalledMark() {
  const { t } = useTranslator();
  return (
    <span className="market-installed">
      <CheckIcon size={14} />
      {t('plugins.installedLabel')}
    </span>
  );
}
