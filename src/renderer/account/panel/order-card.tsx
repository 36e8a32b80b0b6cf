/*
 * Shows one order as a card with its state, its number, its group if it has one, and its error if
 * there is one.
 */
import { useTranslator } from '#renderer/foundation';
import { StatusMark } from '#renderer/kit';
import type { AccountPayment } from '#shared/account';

/** An order that is neither to be paid nor in order. */
export function OrderCard({ payment }: { payment: AccountPayment }) {
  const { t, find } = useTranslator();
  // `orderNumber` may be empty, in which case the facts show `id` instead. `error` is looked up as
  // a text key first and shown as it stands when no text is found.
  const { id, state, orderNumber, group, error } = payment;
  const stateText = t(`account.payment.${state}`);
  return (
    <section className="account-section" aria-label={t('account.order')}>
      <div className="account-order">
        <StatusMark status={state === 'paid' ? 'running' : 'failed'} label={stateText} />
        <div>
          <h3>{stateText}</h3>
          <p className="account-order-facts tabular">
            {t('common.labelled', { label: t('account.order'), value: orderNumber || id })}
            {group && ` · ${t('common.labelled', { label: t('account.group'), value: group })}`}
          </p>
          {error && <p role="alert">{find(error) ?? error}</p>}
          <p className="account-note">{t('account.noRepeatPayment')}</p>
        </div>
      </div>
    </section>
  );
}
