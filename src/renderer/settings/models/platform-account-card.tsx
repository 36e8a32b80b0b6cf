/*
 * Offers the ways to the account and to provider setup, and shows the usage of a stored key.
 * `TokenProviderPicker` settles on one enabled provider with a key and mounts a `TokenUsagePanel`
 * for it. The panel asks `api.platformTokenUsage`, goes from loading to either failed or an
 * answer, and hands the answer to `UsageFigures` for formatting. It is keyed by the provider's id
 * and update time, so a change of either starts afresh with a new request.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { AccountEntryButton } from '#renderer/account';
import { api, useTranslator } from '#renderer/foundation';
import { Button, RefreshIcon, SettingsCard, SettingsMenuSelect, SettingsRow } from '#renderer/kit';
import type { PlatformTokenUsage } from '#shared/ipc';
import type { ProviderRow } from '#shared/models';

export interface PlatformAccountCardProps {
  providers: readonly ProviderRow[];
  /** Sets up a provider with a key of the user's own. */
  onConfigure(): void;
}

/** Leads to the account and the keys of the service, and tells how much is left of a key. */
export function PlatformAccountCard({ providers, onConfigure }: PlatformAccountCardProps) {
  const { t } = useTranslator();
  return (
    <SettingsCard titleKey="settings.platformAccountTitle">
      <div className="platform-account">
        <p>{t('account.twoSteps')}</p>
        <div className="platform-account-ways">
          <AccountEntryButton className="btn btn-secondary" />
          <Button onClick={onConfigure}>{t('settings.platformConfigure')}</Button>
        </div>
        <p className="settings-note">{t('account.returnToChat')}</p>
      </div>
      <TokenProviderPicker providers={providers} />
    </SettingsCard>
  );
}

/**
 * The remaining allowance of a provider's stored key. With several providers, the user chooses one.
 */
function TokenProviderPicker({ providers }: { providers: readonly ProviderRow[] }) {
  const { t } = useTranslator();
  const [picked, setPicked] = useState('');
  const candidates = providers.filter(({ enabled, hasSecret }) => enabled && hasSecret);
  // The first candidate, whose name is shown only if there are no others. With several, it serves
  // just to tell that the list isn't empty.
  const [only] = candidates;
  if (!only) {
    return (
      <p role="status" className="settings-note">
        {t('settings.platformNoToken')}
      </p>
    );
  }
  // A sole candidate needs no pick. With several, no usage is requested until the user chooses,
  // and a picked provider that stops being a candidate takes the menu back to its placeholder.
  const shown = candidates.length === 1 ? only : candidates.find(({ id }) => id === picked);
  const placeholder = t('settings.platformChooseProvider');
  return (
    <>
      <SettingsRow titleKey="settings.platformUsageProvider">
        {candidates.length === 1 ? (
          only.name
        ) : (
          <SettingsMenuSelect
            label={t('settings.platformUsageProvider')}
            value={shown?.id ?? ''}
            options={[
              { value: '', label: placeholder, disabled: true },
              ...candidates.map(({ id, name }) => ({ value: id, label: name })),
            ]}
            onChange={setPicked}
          />
        )}
      </SettingsRow>
      {shown && <TokenUsagePanel key={`${shown.id} ${shown.updatedAt}`} providerId={shown.id} />}
    </>
  );
}

/**
 * The two strings stand for states without figures, so `typeof usage === 'object'` is enough to
 * recognise an answer.
 */
type UsageState = PlatformTokenUsage | 'loading' | 'failed';

function TokenUsagePanel({ providerId }: { providerId: string }) {
  const { t } = useTranslator();
  const [usage, setUsage] = useState<UsageState>('loading');
  // Marks the newest request by object identity. If a second load starts before the first has
  // answered, the first finds another object here and its answer is dropped, whichever arrives
  // last.
  const latest = useRef<object>(undefined);
  const load = useCallback(async () => {
    const request = {};
    latest.current = request;
    setUsage('loading');
    // A rejection becomes the 'failed' state here, which lets callers start `load` with `void` and
    // no handler of their own.
    const answer = await api.platformTokenUsage(providerId).catch((): UsageState => 'failed');
    if (latest.current === request) setUsage(answer);
  }, [providerId]);
  useEffect(() => {
    void load();
    // Clearing the mark makes an answer that arrives after unmounting, or after a change of
    // provider, match nothing and be ignored.
    return () => {
      latest.current = undefined;
    };
  }, [load]);
  return (
    <div className="token-usage" aria-busy={usage === 'loading'}>
      <SettingsRow titleKey="settings.platformTokenUsage">
        <Button
          variant="ghost"
          size="sm"
          className="ends-at-edge"
          disabled={usage === 'loading'}
          onClick={() => void load()}
        >
          <RefreshIcon size={14} />
          {t('settings.platformRefreshUsage')}
        </Button>
      </SettingsRow>
      <div aria-live="polite">
        {usage === 'loading' && (
          <p role="status" className="settings-note">
            {t('settings.platformUsageLoading')}
          </p>
        )}
        {usage === 'failed' && (
          <p role="alert" className="settings-note">
            {t('settings.platformUsageError')}
          </p>
        )}
        {typeof usage === 'object' && <UsageFigures usage={usage} />}
      </div>
      <p className="settings-note">{t('settings.platformTokenNotWallet')}</p>
    </div>
  );
}

function UsageFigures({ usage }: { usage: PlatformTokenUsage }) {
  const { t, language } = useTranslator();
  // A missing expiry and 0 are treated alike: neither adds a row.
  const { unit, unlimited, expiresAt = 0 } = usage;
  const amount = (value: number) => {
    // 'quota' is not a currency code, and `Intl.NumberFormat` throws a RangeError for a malformed
    // one, so it needs its own branch. Other units are passed on as currency codes.
    if (unit === 'quota') {
      const format = new Intl.NumberFormat(language, { maximumFractionDigits: 6 });
      return t('settings.platformQuotaAmount', { amount: format.format(value) });
    }
    // With 'USD' in English, 1.5 reads USD 1.50 and 0.1234567 reads USD 0.123457.
    return new Intl.NumberFormat(language, {
      style: 'currency',
      currency: unit,
      currencyDisplay: 'code',
      minimumFractionDigits: 2,
      maximumFractionDigits: 6,
    }).format(value);
  };
  // Applied to what is granted and available; the used amount stays a number even for an unlimited
  // key.
  const limited = (value: number) => (unlimited ? t('settings.platformUnlimited') : amount(value));
  // The expiry is in seconds and `Date` takes milliseconds, hence the factor: 86400 becomes
  // 86400000, one day after the epoch.
  const figures = [
    [t('settings.platformTokenGranted'), limited(usage.totalGranted)],
    [t('settings.platformTokenUsed'), amount(usage.totalUsed)],
    [t('settings.platformTokenAvailable'), limited(usage.totalAvailable)],
    ...(expiresAt > 0
      ? [[t('settings.platformTokenExpires'), new Date(expiresAt * 1000).toLocaleString(language)]]
      : []),
  ];
  // The terms double as React keys, so their translations must differ from one another.
  return (
    <dl className="token-figures">
      {figures.map(([term, value]) => (
        <div key={term}>
          <dt>{term}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}
