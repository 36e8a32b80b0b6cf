import { lazy, Suspense, useEffect } from 'react';
import { closeAccountDialog, openAccountDialog, useAccountDialog } from '#renderer/commands';
import { ACCOUNT_CHAT_REQUIRED_EVENT } from '#renderer/store';

const AccountPanelDialog = lazy(() => import('./account-panel.tsx'));
const AccountOnboarding = lazy(() => import('./onboarding.tsx'));

const askForAccount = () => openAccountDialog({ guided: true });

/** Shows the account when it is asked for, be it by a prompt that can't be sent without one. */
export function AccountDialog() {
  const open = useAccountDialog((state) => state.open);
  useEffect(() => {
    window.addEventListener(ACCOUNT_CHAT_REQUIRED_EVENT, askForAccount);
    return () => window.removeEventListener(ACCOUNT_CHAT_REQUIRED_EVENT, askForAccount);
  }, []);
  if (!open) return null;
  const Content = open === 'guided' ? AccountOnboarding : AccountPanelDialog;
  return (
    <Suspense>
      <Content onClose={closeAccountDialog} />
    </Suspense>
  );
}
