/*
 * Shows a tool's request with its arguments and sends one of three decisions to the store. A clock
 * runs beside the buttons, and when it reaches zero the card sends the refusal itself. Both ways
 * go through `answer`, whose busy flag locks the card while a decision is under way. A failed
 * decision unlocks it again, and a ref sees to it that the automatic refusal isn't repeated.
 */
import './permission-card.css';
import { useEffect, useMemo, useRef, useState } from 'react';
import { focusComposer, showErrorToast } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Button, RequestCard, StatusMark, TooltipButton } from '#renderer/kit';
import { findSession, type PendingPermission, useAppStore } from '#renderer/store';
import type { PermissionDecision } from '#shared/chat';
import { legibleName } from '#shared/legible';
import { pendingRequestSecondsLeft } from '../projection/durations.ts';
import { useNow } from '../use-now.ts';
import { permissionBlocks } from './permission-blocks.ts';
import { ToolBlocks } from './tool-body.tsx';
import { useContributedTitle } from './tool-title.ts';

/**
 * Tells where the tool would run: the project's path if there is one, else the machine's name,
 * else the text for a temporary session. A session that isn't found gets that last text too.
 */
function CardPlace({ sessionId }: { sessionId: string }) {
  const { t } = useTranslator();
  const session = useAppStore((state) => findSession(state, sessionId));
  const path = session?.projectPath;
  const machine = session?.machine && legibleName(session.machine);
  return (
    <p className="truncate" title={path}>
      {path
        ? t('permission.workspace', { workspace: path })
        : (machine ?? t('permission.temporarySession'))}
    </p>
  );
}

export interface ToolPermissionCardProps {
  permission: PendingPermission;
  /** How many requests wait behind this one. */
  queued?: number;
}

/** Asks the user for permission to run a tool. Silence is a refusal. */
export function ToolPermissionCard({ permission, queued = 0 }: ToolPermissionCardProps) {
  const { t, pieces } = useTranslator();
  const { sessionId, requestId, toolName, argsPreview, sentences } = permission;
  // A request that names no risk is presented as a high one.
  const { agentName, receivedAt, risk = 'high' } = permission;
  const shownName = useContributedTitle(toolName) ?? toolName;
  // Sentences that come as keys are translated here; otherwise the request's ready texts are used.
  // The tool's raw name is replaced by its title only where the value is exactly that name, so
  // that the reason and the heading call the tool the same.
  const [reason, sessionScope] = sentences
    ? [sentences.reason, sentences.sessionScope].map(({ key, values }) =>
        t(key, values?.tool === toolName ? { ...values, tool: shownName } : values),
      )
    : [permission.reason, permission.sessionScope];
  const [isBusy, setBusy] = useState(false);
  // Outlives a failed refusal. `isOver` turns false while the refusal is under way and true again
  // when it fails, which runs the effect anew; without this mark the card would go on sending
  // refusals.
  const wasDenied = useRef(false);
  const seconds = pendingRequestSecondsLeft(receivedAt, useNow());
  const isInView = useAppStore((state) => state.activeSessionId === sessionId);

  const answer = async (decision: PermissionDecision) => {
    // Drops a decision that comes while another is under way, whether from a button or from the
    // clock.
    if (isBusy) return;
    setBusy(true);
    try {
      await useAppStore.getState().resolvePermission(sessionId, requestId, decision);
    } catch (error) {
      showErrorToast(error);
      // Only a failure unlocks the card. After a success it stays busy, so that no second decision
      // can follow before the request goes away.
      setBusy(false);
    }
  };
  // Builds the handler for a button. The focus goes back to the composer at once, without waiting
  // for the answer to arrive.
  const press = (decision: PermissionDecision) => () => {
    void answer(decision);
    focusComposer();
  };
  // At zero seconds a decision that the user has already sent goes first. Should it fail, this
  // turns true and the refusal follows.
  const isOver = seconds === 0 && !isBusy;
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the time is over
  useEffect(() => {
    if (!isOver || wasDenied.current) return;
    wasDenied.current = true;
    void answer('deny');
  }, [isOver]);

  // The clock keeps drawing the card anew; the memo spares it from splitting the arguments into
  // blocks each time, as long as they are the same object.
  const blocks = useMemo(() => permissionBlocks(toolName, argsPreview), [toolName, argsPreview]);
  return (
    <RequestCard
      className={`permission-card risk-${risk}`}
      label={t('permission.title')}
      isBusy={isBusy}
      shown={isInView}
    >
      <header>
        <StatusMark status="permission" label={t('permission.title')} />
        <span role="status">{t('permission.title')}</span>
        {queued > 0 && (
          <span className="permission-queued">{t('permission.queued', { count: queued })}</span>
        )}
        <span className={`permission-risk risk-${risk}`}>{t(`permission.risk.${risk}`)}</span>
      </header>
      {agentName && (
        <p className="permission-reason">{t('permission.fromSubagent', { agent: agentName })}</p>
      )}
      <h2>
        {pieces('permission.allowPrompt', { tool: shownName }).map(({ text, tag }) =>
          tag ? (
            <strong key={text} title={shownName === toolName ? undefined : toolName}>
              <bdi>{text}</bdi>
            </strong>
          ) : (
            text
          ),
        )}
      </h2>
      {reason && <p className="permission-reason">{reason}</p>}
      {blocks.length > 0 && (
        <div className="permission-input">
          <ToolBlocks blocks={blocks} wraps />
        </div>
      )}
      <footer>
        <div className="permission-meta">
          <CardPlace sessionId={sessionId} />
          <p className="tabular" role="timer">
            {t('permission.countdown', { seconds })}
          </p>
        </div>
        <div className="permission-answers">
          <Button variant="ghost" disabled={isBusy} onClick={press('deny')}>
            {t('permission.deny')}
          </Button>
          <TooltipButton
            className="btn btn-secondary"
            tooltip={sessionScope ?? ''}
            ariaLabel={t('permission.allowSession')}
            aria-description={sessionScope}
            disabled={isBusy}
            onClick={press('allow-session')}
          >
            {t('permission.allowSession')}
          </TooltipButton>
          <Button variant="primary" disabled={isBusy} onClick={press('allow-once')}>
            {t('permission.allowOnce')}
          </Button>
        </div>
      </footer>
    </RequestCard>
  );
}
