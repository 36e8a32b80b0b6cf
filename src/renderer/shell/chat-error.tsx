/*
 * Shows one notice above the prompt for either of two troubles: an error in the store, or a model
 * that the session's account no longer offers. The error goes first, and the missing model shows
 * once it is cleared. The store holds the error, while the dismissal of a missing model lives in
 * the component and ends with it.
 */
import { useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button, CloseIcon, Notice, TooltipButton } from '#renderer/kit';
import { isSessionRunning, useAppStore } from '#renderer/store';
import { isMissingOAuthModel } from '#shared/models';

const MISSING_MODEL = 'MODEL_NOT_CONFIGURED';

/** Errors that the settings can mend. */
const SETUP_CODES = [MISSING_MODEL, 'PROVIDER_SECRET_MISSING', 'PROVIDER_UNAUTHORIZED'];

/** The model of the session, where its account does not offer it any more. */
function useMissingModel(): { key: string; modelId: string } | undefined {
  const session = useAppStore(({ sessions, activeSessionId }) =>
    sessions.find(({ id }) => id === activeSessionId),
  );
  const providers = useAppStore((state) => state.providers);
  const { providerId = '', modelId = '' } = session ?? {};
  const isMissing = isMissingOAuthModel({ providerId, modelId }, providers);
  // The provider is part of the key, so the same model from another provider counts as a new
  // trouble after a dismissal.
  return isMissing ? { key: `${providerId}:${modelId}`, modelId } : undefined;
}

/** An error of the conversation as a whole. */
export function ChatError() {
  const { t, find } = useTranslator();
  const error = useAppStore((state) => state.error);
  const errorCode = useAppStore((state) => state.errorCode);
  const isRetriable = useAppStore((state) => state.errorRetriable === true);
  const isRunning = useAppStore((state) => isSessionRunning(state));
  const { clearError, retryLastPrompt, setSettingsTab, setPage } = useAppStore.getState();
  const missing = useMissingModel();
  // Holds one key only: whoever dismisses a:m1 and then a:m2 sees the notice for a:m1 again on
  // returning to it.
  const [dismissed, setDismissed] = useState('');
  const shownModel = !error && missing && missing.key !== dismissed ? missing : undefined;
  if (!error && !shownModel) return null;

  // An error without a code leaves this undefined: its raw text is shown, and no button leads to
  // the settings.
  const code = error ? errorCode : MISSING_MODEL;
  // A code without a translation falls back to the raw error, which stays readable in the tooltip
  // in either case.
  const text = (code && find(`errors.${code}`)) || error;
  const openSettings = () => {
    setSettingsTab('agent');
    setPage('settings');
  };
  return (
    <Notice
      tone="error"
      title={
        <span title={error ?? undefined}>
          {text} {shownModel && <code>{shownModel.modelId}</code>}
        </span>
      }
      actions={
        <>
          {code && SETUP_CODES.includes(code) && (
            <Button size="sm" onClick={openSettings}>
              {t('errors.action.openSettings')}
            </Button>
          )}
          {isRetriable && !isRunning && (
            <Button size="sm" onClick={() => retryLastPrompt()}>
              {t('errors.action.retry')}
            </Button>
          )}
          <TooltipButton
            className="icon-btn"
            tooltip={t('errors.action.dismiss')}
            onClick={() => (error ? clearError() : setDismissed(missing?.key ?? ''))}
          >
            <CloseIcon size={14} />
          </TooltipButton>
        </>
      }
    />
  );
}
