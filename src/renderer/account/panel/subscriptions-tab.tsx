/*
 * Lays out the subscriptions tab from one snapshot and the state of the account. Orders that can
 * be paid come first, then the renewal notice, the subscriptions, the cards for other orders, and
 * the plans beside the promotion. Actions go through the `run` of the account. The notice leads to
 * the plans by way of `planArea`, which this component owns.
 */
import { useRef } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Skeleton } from '#renderer/kit';
import type { AccountPayment, AccountSnapshot } from '#shared/account';
import { PaymentRecovery } from '../plans/payment-recovery.tsx';
import { RenewalNotice } from '../plans/renewal-notice.tsx';
import { SubscriptionPlans } from '../plans/subscription-plans.tsx';
import type { PlatformAccountState } from '../state/use-platform-account.ts';
import { SUPPORT_CONTACT } from '../support.ts';
import { focusHeading } from '../use-steady-focus.ts';
import { OrderCard } from './order-card.tsx';
import { RenewalPromotion } from './promotion.tsx';
import { SubscriptionUsageList } from './subscription-list.tsx';

export interface SubscriptionsTabProps {
  snapshot: AccountSnapshot;
  account: PlatformAccountState;
}

/** Subscriptions, orders, and the plans on offer. */
export function SubscriptionsTab({ snapshot, account }: SubscriptionsTabProps) {
  const { checking, busy, readError, run } = account;
  // `subscriptions` may be undefined, which means they are not known: a skeleton or a message
  // stands in for them. An empty array is known, and renders nothing.
  const { subscriptions, plans, features, payments, loadError } = snapshot;
  const { t } = useTranslator();
  const planArea = useRef<HTMLDivElement>(null);
  const choosePlans = () => {
    focusHeading(planArea.current);
    // Scrolling comes after focusing, which can move the page by itself, so that the plans end up
    // at the top.
    planArea.current?.scrollIntoView({ block: 'start' });
  };
  // An order that got lost on its way has no error, and leaves nothing to be done.
  const isUnsettled = ({ state, error: reason }: AccountPayment) =>
    state === 'failed' ? Boolean(reason) : state !== 'pending' && state !== 'configured';
  // `checking` holds back payment recovery and the notice, but not the plans, which are passed
  // `busy` alone. Their area stays empty only while a check is under way and no plan is known yet.
  return (
    <>
      <PaymentRecovery snapshot={snapshot} busy={busy || checking} run={run} />
      <RenewalNotice
        snapshot={snapshot}
        checking={checking || busy}
        error={readError}
        onChoosePlans={choosePlans}
      />
      {subscriptions ? (
        <SubscriptionUsageList subscriptions={subscriptions} plans={plans} features={features} />
      ) : (
        <div className="account-section" role="status">
          {checking ? (
            <Skeleton lines={3} label={t('account.loading')} />
          ) : (
            t('account.guidance.unavailableBody')
          )}
        </div>
      )}
      {payments.filter(isUnsettled).map((payment) => (
        <OrderCard key={payment.id} payment={payment} />
      ))}
      <div className="account-offers">
        <div ref={planArea}>
          {loadError && <p>{t('account.guidance.unavailableBody')}</p>}
          {!loadError && (plans.length > 0 || !checking) && (
            <SubscriptionPlans snapshot={snapshot} busy={busy} run={run} />
          )}
        </div>
        <RenewalPromotion supportContact={SUPPORT_CONTACT} />
      </div>
    </>
  );
}
