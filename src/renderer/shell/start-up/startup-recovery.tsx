/*
 * Shows the dialog for a slow, stalled or failed start and carries out its buttons. Phase, wait
 * and retry come from the caller, while useTrouble and the store's error tell what is wrong;
 * together they decide the text and whether a retry is offered. If there is damage, the retry
 * renews the store first, and both steps count as busy, which in turn moves the focus.
 */
import './start-up.css';
import { useEffect, useRef, useState } from 'react';
import { runMenuCommand, showErrorToast } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import { BrandLogo, Button, ProgressBar } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { HostStatus } from '#shared/ipc';
import type { TextKey } from '#shared/texts';
import { isFinal, useTrouble, useTroubleText } from '../banners.tsx';
import { copyStartupDiagnostics } from './diagnostics.ts';

/**
 * The keys are the states of the copy button, so a new state needs its text here.
 */
const COPY_TEXTS = {
  idle: 'startup.copyDiagnostics',
  copied: 'startup.diagnosticsCopied',
  failed: 'startup.diagnosticsFailed',
} as const satisfies Record<string, TextKey>;

/**
 * The most specific cause wins: damage, then a final trouble, then the phase. A failed start
 * shares the text of a stalled one.
 */
function useExplanation(isSlow: boolean, trouble: HostStatus | undefined) {
  const { t } = useTranslator();
  const reason = useTroubleText(trouble);
  if (trouble?.damage) return t('startup.damagedBody', trouble.damage);
  if (isFinal(trouble)) return reason;
  return t(isSlow ? 'startup.slowBody' : 'startup.stalledBody');
}

export interface StartupRecoveryDialogProps {
  /** "failed": the start is over, and has brought nothing. */
  phase: 'slow' | 'stalled' | 'failed';
  retrying: boolean;
  /**
   * A function, so that the wait is read when the diagnostics are copied and its growth draws
   * nothing anew.
   */
  waitedMs(): number;
  onRetry(): void;
}

/**
 * Explains a start that does not come to its end, and offers the ways on. It is there from the
 * beginning: what has to be fetched first may not come either.
 */
export function StartupRecoveryDialog({
  phase,
  retrying,
  waitedMs,
  onRetry,
}: StartupRecoveryDialogProps) {
  const { t } = useTranslator();
  const error = useAppStore((state) => state.error);
  const trouble = useTrouble();
  const isSlow = phase === 'slow';
  const body = useExplanation(isSlow, trouble);
  const damage = trouble?.damage;
  const [isRenewing, setRenewing] = useState(false);
  const [copyState, setCopyState] = useState<keyof typeof COPY_TEXTS>('idle');
  const dialog = useRef<HTMLDivElement>(null);
  const actions = useRef<HTMLDivElement>(null);

  const retry = async () => {
    if (damage) {
      setRenewing(true);
      // A failed renewal shows a toast and goes on: the busy state still ends, and the retry
      // follows either way.
      await api.renewStore().catch(showErrorToast);
      setRenewing(false);
    }
    onRetry();
  };
  // Both outcomes are handled, so the promise doesn't reject. The label then keeps the result of
  // the last press.
  const copy = () =>
    copyStartupDiagnostics({ phase, elapsedMs: waitedMs(), down: trouble }).then(
      () => setCopyState('copied'),
      () => setCopyState('failed'),
    );
  const retryText = t(damage ? 'startup.renewStore' : 'errors.action.retry');
  const isBusy = retrying || isRenewing;
  // A button that works can't hold the keyboard: the dialog does, until there is an answer.
  useEffect(() => {
    const focused = document.activeElement;
    // A disabled button can still be the active element, so being among the actions is not enough
    // to leave the focus alone.
    if (actions.current?.contains(focused) && !focused?.matches(':disabled')) return;
    // At first nothing is busy, so the first button gets the focus: the retry if it is offered,
    // else the one for the logs. When the busy time ends with the focus on the dialog, it goes
    // there again.
    if (isBusy) dialog.current?.focus();
    else actions.current?.querySelector('button')?.focus();
  }, [isBusy]);
  return (
    <div
      ref={dialog}
      tabIndex={-1}
      className="startup-recovery"
      role="alertdialog"
      aria-modal="true"
      aria-labelledby="startup-recovery-title"
      aria-describedby="startup-recovery-body"
      data-phase={phase}
    >
      <div className="startup-recovery-card">
        <BrandLogo size={44} />
        <h1 id="startup-recovery-title">
          {t(isSlow ? 'startup.slowTitle' : 'startup.stalledTitle')}
        </h1>
        <p id="startup-recovery-body">{body}</p>
        {isSlow && <ProgressBar label={t('app.starting')} />}
        {error && !damage && !isFinal(trouble) && <pre>{trouble?.message ?? error}</pre>}
        <div ref={actions} className="startup-recovery-actions no-drag">
          {!isSlow && !isFinal(trouble) && (
            <Button variant="primary" busy={isBusy} onClick={retry}>
              {isBusy ? t('startup.retrying') : retryText}
            </Button>
          )}
          <Button onClick={() => runMenuCommand('openLogs')}>{t('status.openLogs')}</Button>
          <Button onClick={copy}>
            <span aria-live="polite">{t(COPY_TEXTS[copyState])}</span>
          </Button>
          <Button variant="ghost" onClick={() => api.quitApp().catch(() => {})}>
            {t('tray.quit')}
          </Button>
        </div>
      </div>
    </div>
  );
}
