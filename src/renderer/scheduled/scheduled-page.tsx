import { useTranslator } from '#renderer/foundation';

export function ScheduledPage() {
  const { t } = useTranslator();
  return <h1>{t('scheduled.title')}</h1>;
}
