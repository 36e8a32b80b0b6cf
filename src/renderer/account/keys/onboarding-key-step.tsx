/*
 * Shows the keys at the end of the onboarding and lets the user pick one, or make one if none will
 * do. The list and its actions come from useAccountKeys, and what may be done next is derived from
 * the loaded page on each render. Finishing is offered once that page holds a working key. When
 * the session has ended, the sign-in button replaces the whole row of actions.
 */
import { useTranslator } from '#renderer/foundation';
import { Button, CheckIcon, DialogActions, Skeleton } from '#renderer/kit';
import { AccountAlert } from '../alert.tsx';
import { needsSignIn } from '../state/account-keys.ts';
import type { SubscribedClaim } from '../state/claim.ts';
import { isWorkingKey } from '../state/key-pages.ts';
import { useAccountKeys } from '../state/use-account-keys.ts';
import { useSteadyFocus } from '../use-steady-focus.ts';
import { KeyPager } from './key-pager.tsx';
import { useKeyName } from './use-key-name.ts';

/** The name of a key that is made here. */
const KEY_NAME = 'Tessary';

export interface OnboardingKeyStepProps {
  /**
   * Passed on to useAccountKeys untouched.
   */
  autoSelect: SubscribedClaim | undefined;
  /** No key is on its way by itself. */
  mayCreate: boolean;
  /** Called when there is a key and the user wants to begin. */
  onFinish(): void;
  /** The session has ended. */
  onLogin(): void;
}

/** The last step: a key for the agent. */
export function OnboardingKeyStep(props: OnboardingKeyStepProps) {
  const { autoSelect, mayCreate, onFinish, onLogin } = props;
  const { t } = useTranslator();
  const keys = useAccountKeys(autoSelect);
  const { data, busy, error } = keys;
  const content = useSteadyFocus<HTMLElement>(busy);
  const nameOf = useKeyName();
  // The first working key on the loaded page; other pages aren't searched.
  const ready = data?.items.find(isWorkingKey);
  // Stays false until the list is loaded, so that nothing is offered too early. A usable key that
  // isn't selected yet also makes it false: the user should choose that one instead of making
  // another.
  const isWithoutKey = data !== null && !ready && !data.items.some(({ usable }) => usable);
  // The total must fit on the loaded page, or a usable key might be on another. With 12 keys and
  // 10 on the page, 12 <= 10 fails and no creation is offered; with 3 unusable keys of 3 it is, if
  // mayCreate agrees.
  const canCreate = mayCreate && isWithoutKey && data.total <= data.items.length;
  // Splits the errors in two: this one can only be solved by signing in, while after any other the
  // refresh button remains and the start button is disabled until the error is gone.
  const isSignedOut = needsSignIn(error);
  // The status paragraph is rendered even when it is empty, so that screen readers notice its text
  // change from loading to the ready key. The heading's tabIndex of -1 lets code focus it while
  // the Tab key passes it by.
  return (
    <section
      ref={content}
      aria-busy={busy}
      className="key-step"
      aria-label={t('account.onboarding.keys')}
    >
      <h3 className="account-heading" tabIndex={-1}>
        {t(ready ? 'account.onboarding.ready' : 'account.onboarding.chooseKey')}
      </h3>
      <p className="account-note">{t('account.onboarding.subscribed')}</p>
      <p className="sr-only" role="status">
        {busy && t('account.loading')}
        {!busy && ready && t('account.onboarding.keyReady', { name: nameOf(ready) })}
      </p>
      {error && (
        <AccountAlert text={t(isSignedOut ? 'accountKeys.signInNeeded' : 'accountKeys.failed')} />
      )}
      {isSignedOut && (
        <Button variant="primary" onClick={onLogin}>
          {t('accountKeys.signIn')}
        </Button>
      )}
      {!data && busy && <Skeleton lines={2} />}
      {data?.items.length === 0 && (
        <p role="status">{t(mayCreate ? 'accountKeys.empty' : 'account.onboarding.noKeys')}</p>
      )}
      <ul>
        {data?.items.map((item) => (
          <li key={item.id} className="key-step-row">
            {item.selected && <CheckIcon size={14} className="key-row-mark" />}
            <p className="truncate">
              <strong>{nameOf(item)}</strong> {item.group || t('account.none')} ·{' '}
              {t(`accountKeys.status.${item.status}`)}
            </p>
            {item.selected ? (
              <span>{t('accountKeys.selected')}</span>
            ) : (
              <Button disabled={busy || !item.usable} onClick={() => keys.use(item.id)}>
                {t('account.onboarding.useKey')}
              </Button>
            )}
          </li>
        ))}
      </ul>
      {data && <KeyPager data={data} disabled={busy} onLoad={keys.load} />}
      {!isSignedOut && (
        <DialogActions
          aside={
            <Button variant="ghost" disabled={busy} onClick={() => keys.load(data?.page)}>
              {t('accountKeys.refresh')}
            </Button>
          }
        >
          {canCreate && (
            <Button variant="primary" disabled={busy} onClick={() => keys.createAndUse(KEY_NAME)}>
              {t('accountKeys.create')}
            </Button>
          )}
          {ready && (
            <Button variant="primary" disabled={busy || error !== ''} onClick={onFinish}>
              {t('account.onboarding.start')}
            </Button>
          )}
        </DialogActions>
      )}
    </section>
  );
}
