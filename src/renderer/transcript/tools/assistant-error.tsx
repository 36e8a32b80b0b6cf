/*
 * Turns the error stored on a transcript message into a notice with a translated title, the facts
 * behind it and buttons for going on. `AssistantErrorBlock` decides whether there is anything to
 * show; `MessageErrorNotice` draws it, so the notice's own hooks run only while an error is on
 * screen. Title and buttons are chosen separately: `textKeyOf` picks the translation key, while
 * the error's code, its `retriable` flag and the later messages decide which actions appear.
 * Dismissal is kept in the store under the message id, the folding of the details in the
 * component.
 */
import './assistant-error.css';
import { useRef, useState } from 'react';
import { openAccountDialog } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Button, ChevronIcon, CloseIcon, StatusMark, TooltipButton } from '#renderer/kit';
import { isPrompt, isSendFailure, providerDisplayLabel, useAppStore } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';
import { isCertificateVerificationError, isStoreFull } from '#shared/errors';
import { filledText, record } from '#shared/values';
import { CopyButton } from '../message-meta.tsx';
import { useDisclosureAnchorNotifier } from '../scrolling/disclosure-anchor.ts';
import { useIsRunning } from '../session.ts';

/** Errors that only the settings can mend. */
const SETUP_CODES = ['MODEL_NOT_CONFIGURED', 'PROVIDER_SECRET_MISSING', 'PROVIDER_UNAUTHORIZED'];

/** After these the turn goes on by itself: without the pictures, or on another machine. */
const CONTINUED_CODES = ['PICTURES_REFUSED', 'HOST_DISCONNECTED'];

type MessageError = NonNullable<TranscriptMessage['error']>;

/**
 * `details` is read as a loose record. Without a network code the title row shows `error.code`
 * alone, since the join there drops empty parts.
 */
const networkCodeOf = ({ details }: MessageError) => filledText(record(details)?.networkCode);

/** Other limits pass by themselves; this one has to be paid for. */
const isSpent = ({ code, retriable }: MessageError) =>
  code === 'PROVIDER_RATE_LIMITED' && retriable === false;

/**
 * Special causes come before the general key: `NETWORK_ERROR` with a certificate code gives
 * `errors.providerCertificate`, with any other `errors.NETWORK_ERROR`. That last key is built from
 * the code and may have no translation, so the caller needs a fallback.
 */
function textKeyOf(error: MessageError): string {
  const isUntrusted =
    error.code === 'NETWORK_ERROR' && isCertificateVerificationError(networkCodeOf(error));
  if (isUntrusted) return 'errors.providerCertificate';
  // Told by the message text, not the code, so it also goes before the spent limit below.
  if (isStoreFull(error.message)) return 'errors.storeFull';
  return isSpent(error) ? 'errors.providerSpent' : `errors.${error.code}`;
}

/** Why a reply could not be finished, and how to go on. */
export function AssistantErrorBlock({ message }: { message: TranscriptMessage }) {
  const isDismissed = useAppStore((state) => state.dismissedAssistantErrorMessages[message.id]);
  const { error } = message;
  return error && !isDismissed && <MessageErrorNotice message={message} error={error} />;
}

function MessageErrorNotice(props: { message: TranscriptMessage; error: MessageError }) {
  const { message, error } = props;
  const { providerId, modelId } = message;
  const { t, find } = useTranslator();
  // Open at first, and held only here: a notice that is mounted anew shows its details again.
  const [showsDetails, setShowsDetails] = useState(true);
  const toggle = useRef<HTMLButtonElement>(null);
  const notifyAnchor = useDisclosureAnchorNotifier();
  const isRunning = useIsRunning();
  // A failure with a later prompt is overtaken: going on would continue another task.
  const isOvertaken = useAppStore(({ messages }) =>
    messages.slice(messages.findIndex(({ id }) => id === message.id)).some(isPrompt),
  );
  const provider = useAppStore((state) => state.providers.find(({ id }) => id === providerId));
  // Taken without a subscription, as these are only called from handlers and need no new render.
  const { sendPrompt, setSettingsTab, dismissAssistantErrorMessage } = useAppStore.getState();
  // A code without a text of its own gets the general sentence instead of a bare key.
  const text = find(textKeyOf(error)) ?? t('chat.responseFailed');
  // A pair without a value is dropped, so an unknown provider or a missing model id leaves no
  // empty row.
  const facts = [
    [t('chat.errorProvider'), provider && providerDisplayLabel(provider)],
    [t('chat.errorModel'), modelId],
  ].filter(([, value]) => value);
  // When the title already says the same as the raw message, the message is not repeated below it.
  const reason = error.message === text ? '' : error.message;
  // A prompt that was not sent is in the composer again.
  const canContinue =
    !isOvertaken && !isSendFailure(message) && !CONTINUED_CODES.includes(error.code);
  // With neither facts nor a reason, the toggle goes as well as the body, so no button opens an
  // empty block.
  const hasDetails = facts.length > 0 || reason !== '';
  return (
    <section className="message-error" aria-label={t('chat.responseError')}>
      <p className="message-error-title">
        <StatusMark status="failed" label={t('chat.toolFailed')} />
        <strong>{text}</strong>
        <span className="message-error-code">
          {[error.code, networkCodeOf(error)].filter(Boolean).join(' · ')}
        </span>
      </p>
      <div className="message-error-actions">
        {hasDetails && (
          <Button
            ref={toggle}
            size="sm"
            variant="ghost"
            className="message-error-toggle"
            aria-expanded={showsDetails}
            onClick={() => {
              // Comes before the state change, while the button still stands where it was clicked.
              // Without a notifier the details fold all the same.
              if (toggle.current) notifyAnchor?.(toggle.current);
              setShowsDetails(!showsDetails);
            }}
          >
            {t(showsDetails ? 'chat.hideErrorDetails' : 'chat.showErrorDetails')}
            <ChevronIcon size={13} />
          </Button>
        )}
        {canContinue && (
          <Button
            size="sm"
            disabled={isRunning}
            onClick={() => sendPrompt(t('chat.continueCurrentTaskPrompt'))}
          >
            {t('errors.action.continue')}
          </Button>
        )}
        {isSpent(error) && (
          <Button size="sm" onClick={() => openAccountDialog()}>
            {t('account.renewal.action')}
          </Button>
        )}
        {SETUP_CODES.includes(error.code) && (
          <Button size="sm" onClick={() => setSettingsTab('agent')}>
            {t('errors.action.openSettings')}
          </Button>
        )}
        <TooltipButton
          className="icon-btn message-error-dismiss"
          tooltip={t('chat.dismissError')}
          onClick={() => dismissAssistantErrorMessage(message.id)}
        >
          <CloseIcon size={14} />
        </TooltipButton>
      </div>
      {hasDetails && showsDetails && (
        <div className="message-error-details">
          {facts.length > 0 && (
            <dl>
              {facts.map(([label, value]) => (
                <div key={label}>
                  <dt>{label}</dt>
                  <dd>{value}</dd>
                </div>
              ))}
            </dl>
          )}
          {reason && (
            <div className="message-error-text">
              <pre>{reason}</pre>
              <CopyButton text={reason} label={t('chat.copyErrorDetails')} />
            </div>
          )}
        </div>
      )}
    </section>
  );
}
