import './plugin-launcher.css';
import { useEffect } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import { EmptyState } from '#renderer/kit';

/** The small window that finds what plugins offer. There are no plugins yet. */
export function PluginLauncher() {
  const { t } = useTranslator();
  useEffect(() => {
    const dismiss = ({ key }: KeyboardEvent) => {
      if (key === 'Escape') api.dismissPluginLauncher().catch(() => {});
    };
    window.addEventListener('keydown', dismiss);
    return () => window.removeEventListener('keydown', dismiss);
  }, []);
  return (
    <main className="plugin-launcher" aria-label={t('pluginLauncher.title')}>
      <EmptyState title={t('pluginLauncher.empty')}>{t('pluginLauncher.dismissHint')}</EmptyState>
    </main>
  );
}
