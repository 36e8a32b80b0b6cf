import type { TranscriptMessage, TurnEnd } from '#shared/chat';
import type { Core } from '../core.ts';

/** Tells how turns ended, where that was not well. */
export interface TurnEnds {
  /** The same messages; the last one of each such turn says how it ended. */
  mark(session: number, messages: TranscriptMessage[]): TranscriptMessage[];
}

/** True when the user wanted it. Other codes say what has taken the turn down. */
export const wasStopped = (status: string, errorCode: string | null | undefined) =>
  status === 'aborted' && (errorCode ?? 'TURN_ABORTED') === 'TURN_ABORTED';

export function createTurnEnds({ database }: Core): TurnEnds {
  const list = database.prepare<
    [number],
    { id: string; status: TurnEnd['status']; errorCode: string | null }
  >(`SELECT id, status, error_code AS errorCode FROM turns
    WHERE session = ? AND status IN ('aborted', 'error', 'interrupted')`);

  return {
    mark(session, messages) {
      const marked = [...messages];
      for (const { id, status, errorCode } of list.all(session)) {
        const at = marked.findLastIndex(
          ({ turnId, parentToolCallId }) => turnId === id && !parentToolCallId,
        );
        const last = marked[at];
        if (!last) continue;
        const hasFailed = status === 'aborted' && !wasStopped(status, errorCode);
        const end = { status: hasFailed ? ('error' as const) : status };
        marked[at] = { ...last, turnEnd: { ...end, ...(errorCode && { errorCode }) } };
      }
      return marked;
    },
  };
}
