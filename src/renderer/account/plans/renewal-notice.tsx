/*
 * Tells the user why a renewal is due and when the quota is next reset, if that is known, and
 * offers a way to the plans. The decision is made by `renewalNoticeFor` from the snapshot and the
 * current time.
 */
import { useTranslator } from '#renderer/foundation';
import { Button, StatusMark } from '#renderer/kit';
import type { AccountSnapshot } from '#shared/account';
import { renewalNoticeFor } from '../state/billing.ts';
import { useTime } from '../state/use-time.ts';

export interface RenewalNoticeProps {
  snapshot: AccountSnapshot;
  checking: boolean;
  error: string;
  onChoosePlans(): void;
}

/** Says that nothing is left of what was bought, as soon as that is so. */
export function RenewalNotice({ snapshot, checking, error, onChoosePlans }: RenewalNoticeProps) {
  const { t, language } = useTranslator();
  // The default serves the list of times below; `renewalNoticeFor` still gets the snapshot as it
  // is.
  const { subscriptions = [] } = snapshot;
  const now = useTime(
    subscriptions.flatMap(({ expiresAt, nextResetAt }) => [expiresAt, nextResetAt]),
  );
  // During a check or after a failed read the snapshot may be out of date, so no notice is drawn
  // from it. An empty `error` means that nothing failed.
  const notice = checking || error ? undefined : renewalNoticeFor(snapshot, now);
  if (!notice) return null;
  const { reason, nextResetAt } = notice;
  return (
    <section className="account-section" aria-label={t('account.renewal.title')}>
      <div className="account-order">
        <StatusMark status="permission" label={t('account.renewal.title')} />
        <div>
          <p role="status">{t(`account.renewal.${reason}`)}</p>
          {nextResetAt !== undefined && (
            <p className="account-note">
              {t('account.renewal.reset', {
                time: new Date(nextResetAt * 1000).toLocaleString(language, {
                  dateStyle: 'medium',
                  timeStyle: 'long',
                }),
              })}
            </p>
          )}
        </div>
        <Button onClick={onChoosePlans}>{t('account.renewal.action')}</Button>
      </div>
    </section>
  );
}
