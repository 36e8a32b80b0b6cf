/*
 * Shows what the agent is doing and tells screen readers about it. The visible indicators only
 * choose a text and a number of seconds; one shared line draws both inside a polite live region. A
 * retry with an error replaces the plain text by a button, whose hover card explains the last
 * failure. The end of a turn goes through a separate hidden status, which compares the current
 * result with the one it was mounted with.
 */
import './run-status.css';
import { type FocusEvent, type PointerEvent, type ReactNode, useId, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { HoverCard, joinClassNames, StatusMark, useHoverCard } from '#renderer/kit';
import type { LatestTurnResult } from '#renderer/store';
import type { ProposalKind, RunActivity } from '#shared/chat';
import { formatDurationSeconds } from './projection/durations.ts';
import { runPhaseText } from './projection/run-phases.ts';
import { secondsSince, useNow } from './use-now.ts';

interface StatusLineProps {
  children: ReactNode;
  className?: string;
  /** The seconds since the beginning. They are not read aloud. */
  seconds?: number | undefined;
  'data-testid': string;
  'data-phase'?: string;
  'data-kind'?: string;
}

/**
 * The remaining props go onto the element as data attributes. Only undefined leaves the time out,
 * so 0 is still drawn; the time is hidden from the live region, or each tick could be announced.
 */
function StatusLine({ children, className, seconds, ...data }: StatusLineProps) {
  return (
    <div
      className={joinClassNames('working-indicator', className)}
      role="status"
      aria-live="polite"
      {...data}
    >
      <span className="working-dots in-margin" aria-hidden="true">
        <i />
        <i />
        <i />
      </span>
      <span className="working-label">{children}</span>
      {seconds !== undefined && (
        <span className="working-time tabular" aria-hidden="true">
          {formatDurationSeconds(seconds)}
        </span>
      )}
    </div>
  );
}

/** The reason why the last attempt has failed, while the next one is awaited. */
function RetryReason(props: { phase: string; error: NonNullable<RunActivity['error']> }) {
  const { phase, error } = props;
  const { t, find } = useTranslator();
  const { card, show, scheduleHide, keepVisible } = useHoverCard();
  const cardId = useId();
  // An error code without a text of its own gets the general failure title; the code itself still
  // stands in the card.
  const title = find(`errors.${error.code}`) ?? t('chat.responseFailed');
  const { networkCode, providerStatus } = error;
  // Pointer and focus share this handler, so the card opens by keyboard too, anchored to the
  // button that has the listener.
  const showReason = (event: PointerEvent | FocusEvent) =>
    show({ target: event.currentTarget }, event);
  // Absent parts are falsy here and are filtered out before joining: with no network code and
  // status 503, the card shows the error code, a dot and HTTP 503.
  const codes = [error.code, networkCode, providerStatus && `HTTP ${providerStatus}`];
  return (
    <>
      <button
        type="button"
        className="working-reason"
        aria-label={t('common.labelled', {
          label: phase,
          value: t('common.labelled', { label: title, value: error.message }),
        })}
        aria-describedby={card && cardId}
        onPointerEnter={showReason}
        onPointerLeave={scheduleHide}
        onFocus={showReason}
        onBlur={scheduleHide}
      >
        {phase}
      </button>
      <span className="working-cause" aria-hidden="true">
        {title}
      </span>
      {card && (
        <HoverCard
          id={cardId}
          className="retry-error"
          label={title}
          target={card.target}
          keepVisible={keepVisible}
          scheduleHide={scheduleHide}
        >
          <StatusMark status="failed" label={title} showsLabel />
          <code>{codes.filter(Boolean).join(' · ')}</code>
          <p>{error.message}</p>
        </HoverCard>
      )}
    </>
  );
}

/** The agent's current phase. */
export function RunActivityIndicator({ activity }: { activity: RunActivity }) {
  const texts = useTranslator();
  // One reading of the clock serves both the phase text and the seconds, so they agree within a
  // render.
  const now = useNow();
  const { phase, since, error } = activity;
  const text = runPhaseText(activity, texts, now) ?? '';
  return (
    <StatusLine
      className="run-activity-indicator"
      data-testid="run-activity-indicator"
      data-phase={phase}
      seconds={secondsSince(since, now)}
    >
      {phase === 'retrying' && error ? <RetryReason phase={text} error={error} /> : text}
    </StatusLine>
  );
}

/**
 * A count of 0 becomes undefined here, so no time appears until the first second has passed.
 */
export function WorkingIndicator({ startedAt }: { startedAt?: number }) {
  const { t } = useTranslator();
  // Date.now is passed as an initializer and runs on mount only. Without startedAt the count
  // therefore survives renders but begins again after a remount.
  const [mountedAt] = useState(Date.now);
  const seconds = secondsSince(startedAt ?? mountedAt, useNow());
  return (
    <StatusLine data-testid="working-indicator" seconds={seconds || undefined}>
      {t('chat.running')}
    </StatusLine>
  );
}

/**
 * The kind is part of the translation key, so a new kind needs its own planning text.
 */
export function PlanningIndicator({ kind }: { kind: ProposalKind }) {
  const { t } = useTranslator();
  return (
    <StatusLine data-testid="planning-indicator" data-kind={kind}>
      {t(`${kind}.planning`)}
    </StatusLine>
  );
}

/** Tells screen readers that a turn has ended while its session was on screen. */
export function EndStatus({ result }: { result: LatestTurnResult | undefined }) {
  const { t } = useTranslator();
  // Keeps the result from mounting and never updates it, so a turn that had ended by then stays
  // silent. Showing another session needs a fresh mount, or its older result would be announced as
  // new.
  const [before] = useState(result);
  const text = result?.status === 'failed' ? 'nav.sessionFailed' : 'nav.sessionCompleted';
  return (
    <p className="sr-only" role="status" data-testid="end-status">
      {result && result.turnId !== before?.turnId && t(text)}
    </p>
  );
}
