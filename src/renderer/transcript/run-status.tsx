import './run-status.css';
import { useEffect, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Spinner } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { PROVIDER_RETRY_MAX_RETRIES, type RunActivity } from '#shared/chat';
import type { TextKey } from '#shared/texts';
import { formatDurationSeconds } from './projection/durations.ts';

const PHASE_TEXTS: Partial<Record<RunActivity['phase'], TextKey>> = {
  starting: 'chat.startingTurn',
  'waiting-model': 'chat.waitingForModel',
  preparing: 'chat.preparingNextRequest',
  compacting: 'chat.compactingContext',
  recovering: 'chat.recoveringTurn',
};

/** Seconds since a moment, counted on while somebody looks. */
function useSecondsSince(since: number): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return Math.max(0, Math.round((now - since) / 1000));
}

const SHOWN_AFTER_SECONDS = 3;

/** What a running turn is busy with while nothing else moves. */
export function RunStatus({ sessionId }: { sessionId: string }) {
  const { t, find } = useTranslator();
  const activity = useAppStore((state) => state.agentStatuses[sessionId]?.activity);
  const [begunAt] = useState(Date.now);
  const seconds = useSecondsSince(activity?.since ?? begunAt);
  const isRetrying = activity?.phase === 'retrying';
  const reason = isRetrying && activity.error && find(`errors.${activity.error.code}`);
  const text = () => {
    if (isRetrying) {
      return t('chat.retryingModel', {
        delaySeconds: Math.max(0, Math.ceil((activity.retryDelayMs ?? 0) / 1000) - seconds),
        attempt: activity.attempt ?? 1,
        maxAttempts: activity.infinite ? '∞' : PROVIDER_RETRY_MAX_RETRIES,
      });
    }
    if (activity?.phase === 'waiting-subagents') {
      return t('chat.waitingForSubagents', { count: activity.subagentCount ?? 1 });
    }
    return t((activity && PHASE_TEXTS[activity.phase]) ?? 'chat.running');
  };
  return (
    <div className="run-status">
      <span className="in-margin">
        <Spinner size={14} />
      </span>
      {text()}
      {reason && <span className="run-status-more truncate">{reason}</span>}
      {!isRetrying && seconds >= SHOWN_AFTER_SECONDS && (
        <span className="run-status-more tabular">{formatDurationSeconds(seconds)}</span>
      )}
    </div>
  );
}
