/*
 * Lists the pending orders of a signed-in user, each with a button that opens its payment again.
 */
import { useTranslator } from '#renderer/foundation';
import { Button, StatusMark } from '#renderer/kit';
import type { AccountSnapshot } from '#shared/account';
import type { RunAccountAction } from '../state/platform-account.ts';

export interface PaymentRecoveryProps {
  snapshot: AccountSnapshot;
  busy: boolean;
  run: RunAccountAction;
}

/** Orders that can still be paid, so that nobody has to order twice. */
export function PaymentRecovery({ snapshot, busy, run }: PaymentRecoveryProps) {
  const { t } = useTranslator();
  // A pending order without a number is left out, and a number of nothing but spaces counts as
  // none. The empty default for `orderNumber` further down is therefore there for the type and is
  // not shown.
  const orders = snapshot.payments.filter(
    ({ state, orderNumber }) => state === 'pending' && orderNumber?.trim(),
  );
  // Without a user the orders stay hidden, even if the snapshot still holds some. The number is
  // for reading; reopening goes by `id`.
  if (!snapshot.user || orders.length === 0) return null;
  return (
    <section className="account-section" aria-label={t('account.paymentRecoveryTitle')}>
      <h3 className="account-caption">{t('account.paymentRecoveryTitle')}</h3>
      <p className="account-note">{t('account.paymentRecoveryNotice')}</p>
      {orders.map(({ id, orderNumber = '' }) => (
        <div key={id} className="account-order">
          <StatusMark status="permission" label={t('account.payment.pending')} />
          <p className="tabular">
            {t('account.order')} {orderNumber}
          </p>
          <Button
            disabled={busy}
            aria-label={t('account.reopenPaymentForOrder', { order: orderNumber })}
            onClick={() => run((api) => api.reopenPayment(id))}
          >
            {t('account.reopenPayment')}
          </Button>
        </div>
      ))}
    </section>
  );
}
