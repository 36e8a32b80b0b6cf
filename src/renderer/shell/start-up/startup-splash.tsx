import './start-up.css';
import { useEffect, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { BrandLogo, joinClassNames, ProgressBar } from '#renderer/kit';

/** Before that nothing is seen of it; what was seen stays long enough to be read. */
const APPEARS_MS = 400;
const SHOWS_MS = 420;
const EXIT_MS = 280;

const mountedAt = performance.now();

/** Stands before the window until there is something to show, and then gives way to it. */
export function StartupSplash({ ready }: { ready: boolean }) {
  const { t } = useTranslator();
  const [state, setState] = useState<'loading' | 'exiting' | 'done'>('loading');
  useEffect(() => {
    if (!ready) return;
    const age = performance.now() - mountedAt;
    if (age < APPEARS_MS) return setState('done');
    const exit = setTimeout(() => setState('exiting'), APPEARS_MS + SHOWS_MS - age);
    const end = setTimeout(
      () => setState('done'),
      Math.max(0, APPEARS_MS + SHOWS_MS - age) + EXIT_MS,
    );
    return () => {
      clearTimeout(exit);
      clearTimeout(end);
    };
  }, [ready]);
  if (state === 'done') return null;
  const isExiting = state === 'exiting';
  return (
    <div
      className={joinClassNames('startup-splash', isExiting && 'is-exiting')}
      role="status"
      aria-busy={!isExiting}
    >
      <div className="startup-splash-card">
        <BrandLogo size={64} />
        <strong>{t('app.shellName')}</strong>
        <span>{t('app.tagline')}</span>
        <ProgressBar label={t('app.starting')} />
        <span className="sr-only">{t('app.starting')}</span>
      </div>
    </div>
  );
}
