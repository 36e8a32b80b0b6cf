/*
 * Asks for confirmation of a plan and for the payment method before an order is made. The dialog
 * holds no choice of its own: the method comes in as a prop, and changes go back through
 * `onMethodChange`. The order itself is placed by whoever passes `onConfirm`.
 */
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  Dialog,
  DialogActions,
  Field,
  portalToOverlayRoot,
  Select,
  usePressGuard,
} from '#renderer/kit';
import type { AccountPlan, PaymentMethod } from '#shared/account';
import { formatPlanPrice } from '../state/billing.ts';
import { usePlanFacts } from './plan-facts.ts';

export interface CheckoutConfirmDialogProps {
  plan: AccountPlan;
  paymentMethods: readonly PaymentMethod[];
  /** The type of the chosen one. */
  method: string;
  /**
   * While true, the method can't be changed and the cancel button is disabled.
   */
  busy: boolean;
  /** An earlier order can still be paid, too. */
  hasUnpaidOrder: boolean;
  /** True while another order has to be settled first. */
  locked: boolean;
  /**
   * The select is controlled, so a parent that ignores this call leaves the old method in place.
   */
  onMethodChange(type: string): void;
  onConfirm(): void;
  /**
   * Called by the cancel button and by the dialog itself.
   */
  onClose(): void;
}

/** The last look at a plan before it is ordered. */
export function CheckoutConfirmDialog(props: CheckoutConfirmDialogProps) {
  // The price is formatted for `method` and so is worked out again when another is chosen. An
  // empty `method` disables the confirm button, just as `locked` does.
  const { plan, paymentMethods, method, busy, hasUnpaidOrder, locked } = props;
  const { onMethodChange, onConfirm, onClose } = props;
  const { t, language } = useTranslator();
  const facts = usePlanFacts(plan);
  const guard = usePressGuard(plan);
  return (
    <Dialog
      className="account-checkout"
      title={t('account.confirmCheckout')}
      busy={busy}
      portal={portalToOverlayRoot}
      onClose={onClose}
    >
      <div className="account-checkout-plan">
        <h3>{plan.title}</h3>
        <p className="tabular">{formatPlanPrice(plan, method, language)}</p>
        <p className="account-plan-facts">{facts}</p>
      </div>
      <Field label={t('account.method')}>
        <Select
          value={method}
          disabled={busy}
          onChange={(event) => onMethodChange(event.target.value)}
        >
          {paymentMethods.map(({ type, name }) => (
            <option key={type} value={type}>
              {name}
            </option>
          ))}
        </Select>
      </Field>
      {hasUnpaidOrder && <p className="account-note">{t('account.newOrderWarning')}</p>}
      <p className="account-note">{t('account.paymentInClient')}</p>
      <div {...guard}>
        <DialogActions
          aside={
            <Button variant="ghost" disabled={busy} onClick={onClose}>
              {t('account.cancel')}
            </Button>
          }
        >
          <Button variant="primary" busy={busy} disabled={locked || !method} onClick={onConfirm}>
            {t('account.goToPayment')}
          </Button>
        </DialogActions>
      </div>
    </Dialog>
  );
}
