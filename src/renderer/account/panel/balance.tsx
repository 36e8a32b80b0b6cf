/*
 * Renders quota as text. `AccountBalanceAmount` turns a number of quota units into money or a
 * count of units, and `AccountBalance` puts the user's own quota through it inside a labelled
 * status group. Neither keeps any state, so what is shown follows from the props of the current
 * render.
 */
import { useTranslator } from '#renderer/foundation';
import { HelpIcon } from '#renderer/kit';
import type { AccountFeatures, AccountSnapshot } from '#shared/account';

export interface AccountBalanceAmountProps {
  /** The amount in units of quota. */
  amount: number;
  features: Pick<AccountFeatures, 'quotaPerUnit' | 'usdExchangeRate'>;
}

/**
 * Zero, negative numbers, NaN, Infinity and undefined all fail here, so the division in
 * `AccountBalanceAmount` never has zero as its divisor.
 */
const isRate = (rate: number | undefined): rate is number =>
  Number.isFinite(rate) && Number(rate) > 0;

/** An amount of quota: in money, once the service has told what it is worth. */
export function AccountBalanceAmount({ amount, features }: AccountBalanceAmountProps) {
  const { t, language } = useTranslator();
  const { quotaPerUnit, usdExchangeRate } = features;
  if (!Number.isFinite(amount)) return t('account.balance.unavailable');
  if (!isRate(quotaPerUnit) || !isRate(usdExchangeRate)) {
    return t('account.quotaUnits', { amount: amount.toLocaleString(language) });
  }
  // With 500000 units to one and a rate of 7, an amount of 1250000 gives 2.5 * 7 = 17.5, shown
  // with two decimals; 0.0012 keeps all four.
  return ((amount / quotaPerUnit) * usdExchangeRate).toLocaleString(language, {
    style: 'currency',
    currency: 'CNY',
    minimumFractionDigits: 2,
    maximumFractionDigits: 4,
  });
}

export interface AccountBalanceProps {
  snapshot: AccountSnapshot;
  checking: boolean;
  failed: boolean;
}

export function AccountBalance({ snapshot, checking, failed }: AccountBalanceProps) {
  const { t } = useTranslator();
  const { user, features, loadError } = snapshot;
  if (!user) return null;
  // After a failed read the quota in the snapshot may be out of date, so it is withheld.
  const amount =
    failed || loadError ? (
      t('account.balance.unavailable')
    ) : (
      <AccountBalanceAmount amount={user.quota} features={features} />
    );
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for what can be filled in
    <div
      role="group"
      className="account-balance"
      aria-label={t('account.balance.title')}
      aria-busy={checking}
    >
      <p className="account-balance-title">
        {t('account.balance.title')}
        <HelpIcon label={t('account.balance.notice')} />
      </p>
      <p role="status" className="tabular">
        {checking ? t('account.balance.loading') : amount}
      </p>
    </div>
  );
}
