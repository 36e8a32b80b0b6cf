/*
 * Shows the account dialog, whose content follows from the snapshot: a skeleton while the first
 * one is being read, the sign-in form when it has no user, and otherwise the user with two tabs.
 * The outer component calls usePlatformAccount once and hands the result down, so the header, the
 * form and the tabs share one busy flag, one error and one refresh. The chosen tab and form mode
 * are kept a level below, beside the claim that can switch the tab.
 */
import './account-panel.css';
import { useEffect, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  CrashBoundary,
  Dialog,
  DialogBody,
  HelpIcon,
  joinClassNames,
  portalToOverlayRoot,
  RefreshIcon,
  Skeleton,
  TooltipButton,
} from '#renderer/kit';
import type { AccountSnapshot, AccountUser } from '#shared/account';
import { AccountError } from './alert.tsx';
import { AccountAuthForm, type AuthMode } from './auth-form.tsx';
import { AccountKeysSection } from './keys/keys-section.tsx';
import { AccountBalance } from './panel/balance.tsx';
import { SubscriptionsTab } from './panel/subscriptions-tab.tsx';
import { useSubscribedClaim } from './state/claim.ts';
import { type PlatformAccountState, usePlatformAccount } from './state/use-platform-account.ts';
import { SUPPORT_CONTACT } from './support.ts';
import { useSteadyFocus } from './use-steady-focus.ts';

/**
 * The order here is the order of the tab buttons, and each value is the translation key of a
 * label. A further entry would get its button at once, but AccountPanel shows the subscriptions
 * for whatever isn't 'keys', so it needs a branch there too.
 */
const TABS = { subscriptions: 'account.mySubscriptions', keys: 'accountKeys.title' } as const;
type Tab = keyof typeof TABS;

/** The account in one dialog: the user, the purchases, and the API keys. */
export function AccountPanelDialog({ onClose }: { onClose(): void }) {
  const { t } = useTranslator();
  const account = usePlatformAccount();
  const { snapshot, checking, busy, error, refresh } = account;
  // False as well while there is no snapshot, so the dialog starts small with a refresh icon, and
  // grows once a snapshot with a user arrives.
  const isSignedIn = Boolean(snapshot?.user);
  const content = useSteadyFocus<HTMLDivElement>(busy);
  // The crash boundary encloses the panel alone: if that fails to render, the title, the refresh
  // button and the error line remain. With neither a snapshot nor a check under way, only the note
  // and the error are shown.
  return (
    <Dialog
      className="account-dialog"
      title={t('account.title')}
      size={isSignedIn ? 'large' : 'small'}
      portal={portalToOverlayRoot}
      ignoresPressBeside
      headerActions={
        isSignedIn ? (
          <>
            <HelpIcon label={t('account.description')} />
            <span className="account-support">
              {t('account.supportQQ', { qq: SUPPORT_CONTACT })}
            </span>
            <Button variant="ghost" disabled={busy} onClick={refresh}>
              <RefreshIcon size={14} />
              {t('account.refresh')}
            </Button>
          </>
        ) : (
          <TooltipButton
            className="icon-btn"
            tooltip={t('account.refresh')}
            disabled={busy}
            onClick={refresh}
          >
            <RefreshIcon />
          </TooltipButton>
        )
      }
      onClose={onClose}
    >
      <div ref={content} className="account-panel">
        {!isSignedIn && (
          <p className="account-note">
            {t('account.description')}
            <br />
            {t('account.supportQQ', { qq: SUPPORT_CONTACT })}
          </p>
        )}
        <AccountError error={error} snapshot={snapshot} />
        {snapshot ? (
          <CrashBoundary>
            <AccountPanel snapshot={snapshot} account={account} />
          </CrashBoundary>
        ) : (
          checking && <Skeleton lines={3} label={t('account.loading')} />
        )}
      </div>
    </Dialog>
  );
}

interface AccountPanelProps {
  snapshot: AccountSnapshot;
  account: PlatformAccountState;
}

function AccountPanel({ snapshot, account }: AccountPanelProps) {
  const { busy, run, clearError } = account;
  // Kept here and not in the form, which is told its mode and asks for another through switchMode.
  const [mode, setMode] = useState<AuthMode>('login');
  const [tab, setTab] = useState<Tab>('subscriptions');
  const claim = useSubscribedClaim(snapshot);
  const { user } = snapshot;
  const isSignedIn = user !== null;
  // Runs only when the claim or the signed-in state changes, so a tab that the user picks
  // afterwards stays picked. This component remains mounted across a sign-out, which is why the
  // tab has to be set back for the next user.
  useEffect(() => {
    // A user who has signed in only to go on needs a key next, which is chosen in this tab.
    if (claim) setTab('keys');
    else if (!isSignedIn) setTab('subscriptions');
  }, [claim, isSignedIn]);

  if (!user) {
    return (
      <AccountAuthForm
        mode={mode}
        snapshot={snapshot}
        busy={busy}
        run={run}
        switchMode={(next) => {
          // The error belongs to the account, not to the form. Without this, a refused sign-in
          // would still be reported above the registration.
          clearError();
          setMode(next);
        }}
      />
    );
  }
  // Both tabs are keyed by the user's id, so another user gets fresh components and no state of
  // the one before.
  return (
    <>
      <Identity user={user} snapshot={snapshot} account={account} />
      <Tabs tab={tab} onSelect={setTab} />
      <DialogBody hasRule>
        {tab === 'keys' ? (
          <AccountKeysSection key={user.id} autoSelect={claim} onLogin={account.refresh} />
        ) : (
          <SubscriptionsTab key={user.id} snapshot={snapshot} account={account} />
        )}
      </DialogBody>
    </>
  );
}

function Identity({ user, snapshot, account }: AccountPanelProps & { user: AccountUser }) {
  const { t } = useTranslator();
  // An empty readError means that the last read did not fail; the balance is told so as a boolean.
  const { checking, busy, readError, logout } = account;
  const { username, email, group } = user;
  // Destructuring takes the first whole character, even one made of two UTF-16 units. 'anna' gives
  // 'a', shown as 'A'; an empty name gives an empty avatar.
  const [initial = ''] = username;
  return (
    <div className="account-identity">
      <span className="account-avatar" aria-hidden="true">
        {initial.toUpperCase()}
      </span>
      <div className="account-user">
        <h3 className="truncate" tabIndex={-1}>
          {username}
        </h3>
        <span className="account-group">
          {t('account.group')} · {group}
        </span>
        <p className="truncate">{email}</p>
      </div>
      <AccountBalance snapshot={snapshot} checking={checking} failed={readError !== ''} />
      <Button disabled={busy} onClick={logout}>
        {t('account.logout')}
      </Button>
    </div>
  );
}

function Tabs({ tab, onSelect }: { tab: Tab; onSelect(tab: Tab): void }) {
  const { t } = useTranslator();
  return (
    <div className="account-tabs">
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is for what can be filled in */}
      <div role="group" aria-label={t('account.title')} className="tab-bar">
        {(Object.keys(TABS) as Tab[]).map((name) => (
          <button
            key={name}
            type="button"
            className={joinClassNames('tab', name === tab && 'active')}
            aria-pressed={name === tab}
            onClick={() => onSelect(name)}
          >
            {t(TABS[name])}
          </button>
        ))}
      </div>
      <p>{t('account.returnToChat')}</p>
    </div>
  );
}
