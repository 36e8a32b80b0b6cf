import './home-guidance.css';
import { useEffect } from 'react';
import { openAccountDialog } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Button, useAnyModalOpen } from '#renderer/kit';
import { accountAccessStatus } from '#renderer/store';
import { useKeyReadiness } from './state/use-key-readiness.ts';
import { usePlatformAccount } from './state/use-platform-account.ts';
import { useTime } from './state/use-time.ts';

/** The dialog comes unasked once at most, however often the home page is shown. */
let guidanceAutoOpened = false;

/**
 * While a prompt is being written, no dialog opens: it would take the keys. The guide then comes
 * when the prompt is sent.
 */
const isWriting = () => document.activeElement?.matches('.composer-input:not(:empty)') === true;

const openGuide = () => openAccountDialog({ guided: true });

/** The steps that the account still lacks, on the home page, as long as there are any. */
export default function HomeAccountGuidance() {
  const { t } = useTranslator();
  const { snapshot, checking, busy, readError, refresh } = usePlatformAccount({
    pollPayments: false,
  });
  const now = useTime(snapshot?.subscriptions?.map(({ expiresAt }) => expiresAt) ?? []);
  const access = accountAccessStatus(snapshot, checking || busy, readError, now);
  const readiness = useKeyReadiness(snapshot);
  const isModalOpen = useAnyModalOpen();
  const isWanted = access === 'login' || access === 'subscribe';

  // biome-ignore lint/correctness/useExhaustiveDependencies: a dialog that is open then uses it up
  useEffect(() => {
    if (!isWanted || guidanceAutoOpened) return;
    guidanceAutoOpened = true;
    if (!isModalOpen && !isWriting()) openGuide();
  }, [isWanted]);

  const mayBeReady = readiness === 'ready' || readiness === 'checking';
  const isQuiet =
    Boolean(snapshot?.user) && (access === 'subscribed' || access === 'loading') && mayBeReady;
  // The first answer comes at once: until then there is nothing to say.
  if (isQuiet || (!snapshot && checking)) return null;
  const shown = access === 'subscribed' && readiness === 'unknown' ? 'unavailable' : access;
  return (
    <section className="account-guidance" aria-label={t('account.guidance.label')}>
      <Button variant="primary" disabled={shown === 'loading'} onClick={openGuide}>
        {shown === 'loading' ? t('account.loading') : t(`account.guidance.${shown}Action`)}
      </Button>
      {shown === 'unavailable' && <Button onClick={refresh}>{t('account.refresh')}</Button>}
    </section>
  );
}
