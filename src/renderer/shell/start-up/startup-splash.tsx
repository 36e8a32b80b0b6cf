import './start-up.css';
import { useEffect, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { BrandLogo, joinClassNames, ProgressBar } from '#renderer/kit';

/** Before that nothing is seen of it; what was seen stays long enough to be read. */
const APPEARS_MS = 400;
const SHOWS_MS = 420;
const EXIT_MS = 280;

/**
 * For how long somebody has seen it. A busy machine draws its first frame late, so the clock of its
 * animation counts: unseen, it would keep presses from a window that is there.
 */
function seenMs(splash: Element): number {
  const [appearance] = splash.getAnimations();
  return appearance ? Number(appearance.currentTime) - APPEARS_MS : SHOWS_MS;
}

/** Stands before the window until there is something to show, and then gives way to it. */
export function StartupSplash({ ready }: { ready: boolean }) {
  const { t } = useTranslator();
  const splash = useRef<HTMLDivElement>(null);
  const [state, setState] = useState<'loading' | 'exiting' | 'done'>('loading');
  useEffect(() => {
    if (!ready || !splash.current) return;
    const seen = seenMs(splash.current);
    if (seen <= 0) return setState('done');
    const left = Math.max(0, SHOWS_MS - seen);
    const exit = setTimeout(() => setState('exiting'), left);
    const end = setTimeout(() => setState('done'), left + EXIT_MS);
    return () => {
      clearTimeout(exit);
      clearTimeout(end);
    };
  }, [ready]);
  if (state === 'done') return null;
  const isExiting = state === 'exiting';
  return (
    <div
      ref={splash}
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
