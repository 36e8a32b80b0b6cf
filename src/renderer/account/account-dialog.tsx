/*
 * Chooses by the shared dialog state what to mount: nothing while it is closed, the onboarding for
 * 'guided', the panel for any other open value. Both are imported on first use, hence the Suspense
 * around them.
 */
import { Suspense, useEffect } from 'react';
import { closeAccountDialog, openAccountDialog, useAccountDialog } from '#renderer/commands';
import { lazyPart } from '#renderer/kit';
import { ACCOUNT_CHAT_REQUIRED_EVENT } from '#renderer/store';

export const AccountPanelDialog = lazyPart(
  async () => (await import('./account-panel.tsx')).AccountPanelDialog,
);
export const AccountOnboarding = lazyPart(
  async () => (await import('./onboarding.tsx')).AccountOnboarding,
);

/**
 * Stands outside the component so that adding and removing the listener get the same function.
 */
const askForAccount = () => openAccountDialog({ guided: true });

/** Shows the account when it is asked for, be it by a prompt that can't be sent without one. */
export function AccountDialog() {
  const open = useAccountDialog((state) => state.open);
  // Runs before the early return below, so the event is heard while the dialog is closed.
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
