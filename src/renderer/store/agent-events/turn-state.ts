import type { AgentEvent, AgentEventEnvelope, CompactionMark } from '#shared/chat';
import { ErrorCodes } from '#shared/errors';
import { withoutRecordKey } from '../keyed.ts';
import { withRunning } from '../rules/running.ts';
import type { AppState, BySession, LatestTurnResult } from '../state.ts';
import type { StateChange } from '../store-access.ts';

type EndEvent = Extract<AgentEvent, { type: 'agent_end' | 'error' }>;

/** How the session's latest turn ended, once one more end of it was told. */
function latestResult(
  { turnId, sessionId, ts }: AgentEventEnvelope,
  event: EndEvent,
  known: LatestTurnResult | undefined,
): LatestTurnResult | undefined {
  const ended = { turnId: turnId ?? `${sessionId}:${ts}`, finishedAt: ts };
  if (event.type === 'agent_end') {
    // The failure that came first stands.
    return known?.status === 'failed' ? known : { status: 'completed', ...ended };
  }
  const { code } = event.error;
  return code === ErrorCodes.TURN_ABORTED
    ? undefined
    : { status: 'failed', ...ended, errorCode: code };
}

/** The state once a turn has ended, whatever was still asked of the user in it. */
export function withTurnEnded(
  state: AppState,
  envelope: AgentEventEnvelope,
  event: EndEvent,
): StateChange {
  const { sessionId } = envelope;
  const result = latestResult(envelope, event, state.latestTurnResults[sessionId]);
  return {
    ...withRunning(state, sessionId, false),
    agentStatuses: withoutRecordKey(state.agentStatuses, sessionId),
    pendingPermissions: withoutRecordKey(state.pendingPermissions, sessionId),
    pendingAsks: withoutRecordKey(state.pendingAsks, sessionId),
    latestTurnResults: result
      ? { ...state.latestTurnResults, [sessionId]: result }
      : withoutRecordKey(state.latestTurnResults, sessionId),
  };
}

/** Adds a question to those that the session's user is asked already. */
export function withRequest<Request extends { requestId: string }>(
  pending: BySession<Request[]>,
  sessionId: string,
  request: Request,
): BySession<Request[]> {
  const requests = pending[sessionId] ?? [];
  return requests.some(({ requestId }) => requestId === request.requestId)
    ? pending
    : { ...pending, [sessionId]: [...requests, request] };
}

/** The marks with a new or better one as the last. A summary that is known stays known. */
export function withCompactionMark(
  marks: readonly CompactionMark[],
  mark: CompactionMark,
): CompactionMark[] {
  const known = marks.find(({ id }) => id === mark.id);
  const summary = mark.summary || known?.summary;
  return [
    ...marks.filter(({ id }) => id !== mark.id),
    { ...mark, ...(summary !== undefined && { summary }) },
  ];
}
