/*
 * Polls in rounds: `ask` sends one read if the summary can be seen, sets a slow limit and a
 * give-up limit beside it, and ends in `next`, which sets the timer for the following round. The
 * rounds share `isStopped` and `timers`, while `isDone` and `isTold` belong to a single round.
 */
import type { SessionCollaborationSummary } from '#shared/host';
import {
  COLLABORATION_GIVE_UP_MS,
  COLLABORATION_IDLE_POLL_MS,
  COLLABORATION_POLL_MS,
  COLLABORATION_SLOW_MS,
} from './collaboration.ts';

export interface CollaborationPoll {
  sessionId: string;
  read(sessionId: string): Promise<SessionCollaborationSummary>;
  onSummary(summary: SessionCollaborationSummary): void;
  /** The answer is late, wrong, or does not come; a later one may. */
  onUnavailable(): void;
  isVisible?(): boolean;
}

/** Reads what a session does with others, again and again until the returned function is called. */
export function pollSessionCollaboration(poll: CollaborationPoll): () => void {
  const { sessionId, read, onSummary, onUnavailable, isVisible = () => true } = poll;
  let isStopped = false;
  let timers: ReturnType<typeof setTimeout>[] = [];

  const next = () => {
    // After a round these are its two limits, which must not fire into the next one.
    for (const timer of timers) clearTimeout(timer);
    timers = isStopped
      ? []
      : [setTimeout(ask, isVisible() ? COLLABORATION_POLL_MS : COLLABORATION_IDLE_POLL_MS)];
  };

  async function ask(): Promise<void> {
    if (!isVisible()) return next();
    let isDone = false;
    let isTold = false;
    // Reports at most once a round, so giving up at 15 s adds nothing to the report made at 5 s.
    const fail = () => {
      if (!isTold && !isStopped && isVisible()) onUnavailable();
      isTold = true;
    };
    const finish = () => {
      isDone = true;
      next();
    };
    timers = [
      setTimeout(fail, COLLABORATION_SLOW_MS),
      setTimeout(() => {
        fail();
        finish();
      }, COLLABORATION_GIVE_UP_MS),
    ];
    const summary = await read(sessionId).catch(() => undefined);
    // A read can't be called back. If an answer went on from here after the give-up, its `finish`
    // would clear the timers of a newer round.
    if (isDone || isStopped) return;
    if (summary?.sessionId !== sessionId) fail();
    else if (isVisible()) onSummary(summary);
    finish();
  }

  void ask();
  return () => {
    isStopped = true;
    next();
  };
}
