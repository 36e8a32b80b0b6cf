import type { PlanProposal, QueueSummary, SessionRecord, SessionWindow } from '#shared/chat';
import type { RacpSession, RacpSessionSnapshot, RacpTurn } from '#shared/racp';

/** The record of a session as the window lists it. */
export const racpSessionToSummary = (
  id: string,
  session: RacpSession,
  machine: string,
): SessionRecord => ({
  id,
  source: 'remote',
  machine,
  // All else that the window does with a session of its own needs this machine.
  capabilities: { canPrompt: true },
  title: session.title,
  messageCount: session.messageCount ?? 0,
  mode: session.mode,
  planningState: session.planningState,
  ...(session.modelId && { modelId: session.modelId }),
  thinkingLevel: session.thinkingLevel ?? 'off',
  permissionMode: session.permissionMode,
  updatedAt: session.updatedAt,
  createdAt: session.createdAt,
});

/** The session with its whole transcript, as remote hosts answer no pages. */
export function snapshotToSessionDetail(
  id: string,
  snapshot: RacpSessionSnapshot,
  machine: string,
): SessionWindow {
  const messages = snapshot.items.map(({ content }) => content);
  return {
    ...racpSessionToSummary(id, snapshot.session, machine),
    messageCount: messages.length,
    messages,
    messageStart: 0,
    messageEnd: messages.length,
    hasMoreBefore: snapshot.hasMoreHistory,
    hasMoreAfter: false,
  };
}

/** A turn that waits. Remote hosts do not say what its prompt was. */
export const turnToQueueSummary = (
  sessionId: string,
  { id, messageId, queuePosition, startedAt }: RacpTurn,
  place: number,
  content = '',
): QueueSummary => ({
  id,
  sessionId,
  content,
  ...(messageId && { messageId }),
  position: queuePosition ?? place,
  createdAt: startedAt ?? new Date().toISOString(),
});

/** A proposal that waits for the user, as far as it is known. Its file is on the other machine. */
export function waitingPlan(
  known: Pick<PlanProposal, 'id' | 'sessionId'> & Partial<PlanProposal>,
  ts = Date.now(),
): PlanProposal {
  const { id, sessionId, turnId = '', toolCallId = '', kind = 'plan' } = known;
  const { title = '', question = '', plan = '', version = 1 } = known;
  const at = new Date(ts).toISOString();
  return {
    id,
    sessionId,
    turnId,
    toolCallId,
    kind,
    status: 'pending',
    title,
    question,
    plan,
    artifact: { relativePath: '', sha256: '', sizeBytes: 0 },
    version,
    createdAt: at,
    updatedAt: at,
  };
}
