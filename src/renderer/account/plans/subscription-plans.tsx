/*
 * Offers the plans and takes a chosen one through to checkout. Pressing a `PlanRow` stores the
 * plan together with the order pending at that moment, which opens the confirmation dialog.
 * Confirming runs the checkout through `run`, and the dialog closes once that has settled,
 * whatever the outcome. The same list serves as a step of a guided sequence, with other texts.
 */
import './plans.css';
import { useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button } from '#renderer/kit';
import { type AccountPlan, type AccountSnapshot, isPurchasable } from '#shared/account';
import { formatPlanPrice, isPurchaseLocked } from '../state/billing.ts';
import type { RunAccountAction } from '../state/platform-account.ts';
import { CheckoutConfirmDialog } from './checkout-dialog.tsx';
import { usePlanFacts } from './plan-facts.ts';

export interface SubscriptionPlansProps {
  snapshot: AccountSnapshot;
  busy: boolean;
  run: RunAccountAction;
  /** The list is one of several steps, and leads to the next. */
  guided?: boolean;
}

/** The plans on offer. */
export function SubscriptionPlans({ snapshot, busy, run, guided = false }: SubscriptionPlansProps) {
  const { t } = useTranslator();
  const { plans, payment, paymentMethods, loadError, isPaying } = snapshot;
  // Undefined means that no dialog is open. Plan and order sit in one value so that they can't
  // come from different moments.
  const [chosen, setChosen] = useState<{ plan: AccountPlan; pending: string | undefined }>();
  const [method, setMethod] = useState('');
  // The first method is the default. With an empty list it is undefined, which disables the rows
  // and prices them with an empty method.
  const [usualMethod] = paymentMethods;
  const isLocked = isPurchaseLocked(snapshot);
  // An id here means that `payment` is still pending; in any other state it is not up for
  // replacement.
  const pending = payment?.state === 'pending' ? payment.id : undefined;

  /**
   * Replaces the order that was pending when the plan was chosen. That one may have been paid
   * since.
   */
  const checkOut = ({ plan, pending: replaceOrderId }: NonNullable<typeof chosen>) =>
    run(async (api) => {
      // The spread leaves `replaceOrderId` out altogether when there is nothing to replace,
      // instead of sending it as undefined.
      const order = { planId: plan.id, method, ...(replaceOrderId && { replaceOrderId }) };
      try {
        // Without `await` the `finally` block would run as soon as the call is made, and the
        // dialog would close before the answer.
        return await api.checkout(order);
      } finally {
        // Until the payment page is there, the dialog shows that it is on its way.
        setChosen(undefined);
      }
    });
  // A `tabIndex` of -1 lets code move the focus to the heading without making it a stop for the
  // Tab key.
  return (
    <section className="account-plans">
      <h3 className={guided ? 'account-heading' : 'account-caption'} tabIndex={-1}>
        {t(guided ? 'account.onboarding.choosePlan' : 'account.subscriptions')}
      </h3>
      {!guided && <p className="account-note">{t('account.purchaseNotice')}</p>}
      {guided && pending && isPaying && (
        <p className="account-note is-good" role="status">
          {t('account.onboarding.finishPayment')}
        </p>
      )}
      {!loadError && !usualMethod && (
        <p className="account-note">{t('account.noPaymentMethods')}</p>
      )}
      <ul>
        {plans.map((plan) => (
          <PlanRow
            key={plan.id}
            plan={plan}
            method={usualMethod?.type ?? ''}
            guided={guided}
            disabled={busy || isLocked || !usualMethod}
            onChoose={() => {
              setChosen({ plan, pending });
              // Starts again from the default, so a method picked in an earlier dialog is not
              // carried over.
              setMethod(usualMethod?.type ?? '');
            }}
          />
        ))}
      </ul>
      {chosen && (
        <CheckoutConfirmDialog
          plan={chosen.plan}
          paymentMethods={paymentMethods}
          method={method}
          busy={busy}
          hasUnpaidOrder={chosen.pending !== undefined}
          locked={isLocked}
          onMethodChange={setMethod}
          onConfirm={() => checkOut(chosen)}
          onClose={() => setChosen(undefined)}
        />
      )}
    </section>
  );
}

interface PlanRowProps {
  plan: AccountPlan;
  /**
   * Rows are priced with the default method, the dialog with the one chosen there.
   */
  method: string;
  guided: boolean;
  /**
   * What holds for the whole list: busy, locked, or no way to pay. The row adds its own condition,
   * whether this plan can be bought.
   */
  disabled: boolean;
  onChoose(): void;
}

function PlanRow({ plan, method, guided, disabled, onChoose }: PlanRowProps) {
  const { t, language } = useTranslator();
  const facts = usePlanFacts(plan);
  const isOffered = isPurchasable(plan);
  return (
    <li className="account-plan">
      <h4>{plan.title}</h4>
      <p className="account-plan-subtitle">{plan.subtitle}</p>
      <p className="account-plan-price tabular">{formatPlanPrice(plan, method, language)}</p>
      <p className="account-plan-facts">{facts}</p>
      {!isOffered && <p className="account-plan-facts">{t('account.nonDefaultRequired')}</p>}
      <Button disabled={disabled || !isOffered} onClick={onChoose}>
        {t(guided ? 'account.onboarding.selectPlan' : 'account.subscribe')}
        <span className="sr-only">{plan.title}</span>
      </Button>
    </li>
  );
}
