/*
 * Asks the user to allow or deny one tool call, and shows its input, its risk and the time left.
 * The buttons and the end of the countdown all go through `decide`, which hands the answer to the
 * store and locks the card meanwhile. The time left is derived from when the request was received,
 * so a card that is mounted late does not start a full countdown.
 */
import './permission-card.css';
import { useEffect, useState } from 'react';
import { showError } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Badge, Button, ShieldIcon } from '#renderer/kit';
import { type PendingPermission, useAppStore } from '#renderer/store';
import type { PermissionDecision } from '#shared/chat';
import { CallInput } from './call-input.tsx';
import { pendingRequestSecondsLeft } from './projection/durations.ts';

function useSecondsLeft(receivedAt: number): number {
  // Each tick reads the clock instead of taking one off, so late or skipped ticks do not make the
  // countdown drift.
  const [seconds, setSeconds] = useState(() => pendingRequestSecondsLeft(receivedAt));
  useEffect(() => {
    const timer = setInterval(() => setSeconds(pendingRequestSecondsLeft(receivedAt)), 1000);
    return () => clearInterval(timer);
  }, [receivedAt]);
  return seconds;
}

const TONES = { low: 'neutral', medium: 'warning', high: 'error' } as const;

/** What the agent may not do unasked. */
export function PermissionCard(props: { request: PendingPermission; waiting: number }) {
  const { request, waiting } = props;
  const { t, pieces } = useTranslator();
  const [isBusy, setBusy] = useState(false);
  const workspace = useAppStore((state) => state.workspace);
  const { sessionId, requestId, toolName, argsPreview, reason, sessionScope, agentName } = request;
  // A request that does not tell its risk is shown as a high one.
  const risk = request.risk ?? 'high';
  const seconds = useSecondsLeft(request.receivedAt);
  const decide = async (decision: PermissionDecision) => {
    // The countdown calls this directly, past the disabled buttons, so it must not send a second
    // answer while one is under way.
    if (isBusy) return;
    setBusy(true);
    try {
      await useAppStore.getState().resolvePermission(sessionId, requestId, decision);
    } catch (error) {
      showError(error);
      // Only a failure unlocks the card, so that the user can answer again; after a success it
      // stays locked.
      setBusy(false);
    }
  };
  // The seconds are rounded up, so this turns true only when the whole time has passed. As the
  // effect depends on it and not on `seconds`, it runs when this changes rather than at each tick.
  const isOver = seconds === 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: silence is one answer
  useEffect(() => {
    if (isOver) void decide('deny');
  }, [isOver]);
  return (
    <section
      className={`permission-card risk-${risk}`}
      aria-label={t('permission.title')}
      aria-busy={isBusy || undefined}
    >
      <header>
        <span className="in-margin">
          <ShieldIcon />
        </span>
        <h2 role="status">
          {pieces('permission.allowPrompt', { tool: toolName }).map(({ text, tag }) =>
            tag ? <strong key={text}>{text}</strong> : text,
          )}
        </h2>
        <Badge tone={TONES[risk]}>{t(`permission.risk.${risk}`)}</Badge>
      </header>
      {reason && (
        <p>
          {reason} {sessionScope}
        </p>
      )}
      <div className="permission-input">
        <CallInput toolName={toolName} args={argsPreview} />
      </div>
      <p className="permission-meta">
        <span className="truncate">
          {agentName
            ? t('permission.fromSubagent', { agent: agentName })
            : workspace
              ? t('permission.workspace', { workspace: workspace.name })
              : t('permission.temporarySession')}
        </span>
        <span className="tabular" role="timer">
          {t('permission.countdown', { seconds })}
        </span>
      </p>
      <footer>
        {waiting > 0 && (
          <span className="permission-waiting">{t('permission.queued', { count: waiting })}</span>
        )}
        <Button variant="ghost" disabled={isBusy} onClick={() => decide('deny')}>
          {t('permission.deny')}
        </Button>
        <Button disabled={isBusy} onClick={() => decide('allow-session')}>
          {t('permission.allowSession')}
        </Button>
        <Button variant="primary" disabled={isBusy} onClick={() => decide('allow-once')}>
          {t('permission.allowOnce')}
        </Button>
      </footer>
    </section>
  );
}
