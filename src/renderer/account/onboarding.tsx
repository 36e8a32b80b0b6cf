/*
 * Runs the onboarding dialog, which takes the user through signing in, subscribing and getting a
 * key. The step isn't stored: it is worked out on each render from the account snapshot and the
 * access status, so finished steps are skipped and a lost session leads back to the first. One
 * account state is read at the top and handed down to the notices and to StepBody, which picks the
 * form for the moment. Leaving by the last step releases the held prompt, and closing the dialog
 * drops it.
 */
import './onboarding.css';
import { type ReactNode, useEffect, useState } from 'react';
import { focusComposer } from '#renderer/commands';
import { forgetHeldPrompt, releaseHeldPrompt } from '#renderer/composer';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  CrashBoundary,
  Dialog,
  portalToOverlayRoot,
  Skeleton,
  StatusMark,
} from '#renderer/kit';
import { accountAccessStatus } from '#renderer/store';
import type { AccountSnapshot } from '#shared/account';
import { AccountError } from './alert.tsx';
import { AccountAuthForm, type AuthMode } from './auth-form.tsx';
import { OnboardingKeyStep } from './keys/onboarding-key-step.tsx';
import { PaymentRecovery } from './plans/payment-recovery.tsx';
import { RenewalNotice } from './plans/renewal-notice.tsx';
import { SubscriptionPlans } from './plans/subscription-plans.tsx';
import { configuredOrders, isPurchaseLocked } from './state/billing.ts';
import { type SubscribedClaim, useSubscribedClaim } from './state/claim.ts';
import { type PlatformAccountState, usePlatformAccount } from './state/use-platform-account.ts';
import { useTime } from './state/use-time.ts';
import { focusHeading, useSteadyFocus } from './use-steady-focus.ts';

/**
 * The order must agree with the numbers of stepOf: the entry at index 0 is step 1.
 */
const STEPS = [
  'account.onboarding.signIn',
  'account.onboarding.subscription',
  'account.onboarding.keys',
] as const;

/**
 * Taken from the function itself, so the two can't drift apart.
 */
type Access = ReturnType<typeof accountAccessStatus>;

/**
 * Any access other than "subscribed" gives step 2 for a signed-in user, also while the status is
 * loading or unavailable. StepBody then decides what that step shows.
 */
const stepOf = (snapshot: AccountSnapshot | null, access: Access) => {
  if (!snapshot?.user) return 1;
  return access === 'subscribed' ? 3 : 2;
};

/** Leads from signing in to the first prompt, and skips what is done. */
export function AccountOnboarding({ onClose }: { onClose(): void }) {
  const { t } = useTranslator();
  const account = usePlatformAccount();
  const { snapshot, checking, busy, error, readError } = account;
  const claim = useSubscribedClaim(snapshot);
  // Both ends of each subscription in one flat list, as access can change at either: two
  // subscriptions give four moments.
  const moments = snapshot?.subscriptions?.flatMap(({ startsAt, expiresAt }) => [
    startsAt,
    expiresAt,
  ]);
  const now = useTime(moments ?? []);
  // Only the first read counts as loading. A later check, with a snapshot at hand, doesn't, so the
  // current step isn't replaced while the data is refreshed.
  const isLoading = !snapshot && checking;
  // A read error is passed on only for a signed-in user; without one the first step is shown
  // anyway.
  const access = accountAccessStatus(snapshot, isLoading, snapshot?.user ? readError : '', now);
  const step = stepOf(snapshot, access);
  const content = useSteadyFocus<HTMLDivElement>(busy);

  // biome-ignore lint/correctness/useExhaustiveDependencies: only another step moves the focus
  useEffect(() => {
    // The form of the first step knows best where one begins to type.
    if (step === 1) return;
    // Also runs at mounting, when the dialog opens on a later step. The scrolling is needed
    // because the new step may be shorter or start above the visible part.
    focusHeading(content.current);
    content.current?.closest('.dialog')?.scrollTo({ top: 0 });
  }, [step]);

  // Closes first, then focuses the composer, and only then lets the held prompt go.
  const finish = () => {
    onClose();
    focusComposer();
    releaseHeldPrompt();
  };
  // Every closing that the dialog itself reports ends here, and the prompt is then not sent later.
  const putOff = () => {
    onClose();
    forgetHeldPrompt();
  };
  // Given to all three steps, but only the current one renders it, so there is one StepBody at a
  // time. It is mounted anew when the step changes. The boundary wraps the step alone; the
  // dialog's frame and the notices lie outside it.
  const body = (
    <CrashBoundary>
      <StepBody access={access} account={account} claim={claim} onFinish={finish} />
    </CrashBoundary>
  );
  return (
    <Dialog
      className="account-dialog onboarding-dialog"
      title={t('account.onboarding.title')}
      closeText={t('account.onboarding.later')}
      portal={portalToOverlayRoot}
      ignoresPressBeside
      onClose={putOff}
    >
      <div ref={content} className="onboarding-content">
        <AccountError error={error} snapshot={snapshot} />
        {snapshot && (
          <PaymentRecovery snapshot={snapshot} busy={busy || checking} run={account.run} />
        )}
        {snapshot && access === 'subscribe' && (
          <RenewalNotice
            snapshot={snapshot}
            checking={busy || checking}
            error={readError}
            onChoosePlans={() => focusHeading(content.current)}
          />
        )}
        <ol className="onboarding-steps" aria-label={t('account.onboarding.progress')}>
          {STEPS.map((name, index) => (
            <Step key={name} name={t(name)} number={index + 1} current={step}>
              {body}
            </Step>
          ))}
        </ol>
      </div>
    </Dialog>
  );
}

interface StepProps {
  name: string;
  /**
   * Counts from 1, as does current.
   */
  number: number;
  current: number;
  /** The content of the current step, with a heading of its own. */
  children: ReactNode;
}

/**
 * With current at 2, step 1 gets a tick and its name, step 2 its number and the content, and step
 * 3 its number and name.
 */
function Step({ name, number, current, children }: StepProps) {
  const isDone = number < current;
  const isCurrent = number === current;
  return (
    <li className="onboarding-step" aria-current={isCurrent ? 'step' : undefined}>
      {isDone ? (
        <StatusMark status="completed" label="✓" />
      ) : (
        <span className="onboarding-step-number">{number}</span>
      )}
      {isCurrent ? children : <p>{name}</p>}
    </li>
  );
}

interface StepBodyProps {
  access: Access;
  account: PlatformAccountState;
  claim: SubscribedClaim | undefined;
  onFinish(): void;
}

/**
 * Picks the content by going from the most basic lack to the last: no snapshot, no user, then the
 * access status. The order matters, as each branch relies on what the ones before have ruled out.
 */
function StepBody({ access, account, claim, onFinish }: StepBodyProps) {
  const { t } = useTranslator();
  const [mode, setMode] = useState<AuthMode>('login');
  const { snapshot, checking, busy, error, run, refresh, clearError } = account;
  const isBusy = busy || checking;
  // Shared by the failed first read and by the closing fallback.
  const refreshButton = (
    <Button variant="primary" disabled={isBusy} onClick={refresh}>
      {t('account.refresh')}
    </Button>
  );
  // The message itself stands above the steps, so here the retry button is enough.
  if (!snapshot) {
    return error ? refreshButton : <Skeleton lines={3} label={t('account.loading')} />;
  }
  const { user } = snapshot;
  if (!user) {
    return (
      <AccountAuthForm
        guided
        mode={mode}
        snapshot={snapshot}
        busy={isBusy}
        run={run}
        switchMode={(next) => {
          // An error from the mode that is being left would otherwise stay above the new form.
          clearError();
          setMode(next);
        }}
      />
    );
  }
  if (access === 'subscribed') {
    // The user's id in the key keeps one user's list from being carried over to another. Signing
    // in is done by a refresh: if the new snapshot has no user, the dialog falls back to step 1.
    return (
      <OnboardingKeyStep
        // A purchase brings a key with it: list the keys anew after one.
        key={`${user.id} ${configuredOrders(snapshot)}`}
        autoSelect={claim}
        mayCreate={!isPurchaseLocked(snapshot)}
        onFinish={onFinish}
        onLogin={refresh}
      />
    );
  }
  if (access === 'subscribe') {
    return <SubscriptionPlans key={user.id} guided snapshot={snapshot} busy={isBusy} run={run} />;
  }
  // Whatever status is left, such as an unavailable one, can't tell whether a plan is needed, so
  // none is offered and the user can only check again.
  return (
    <section className="onboarding-check">
      <h3 className="account-heading" tabIndex={-1}>
        {t('account.onboarding.checkSubscription')}
      </h3>
      <p>{t('account.guidance.unavailableBody')}</p>
      {refreshButton}
    </section>
  );
}
