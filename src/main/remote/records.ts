import {
  normalizeGlobalPermissionMode,
  normalizeMode,
  type PlanningState,
  type PlanProposal,
  type QueueSummary,
  SESSION_THINKING_LEVELS,
  type SessionRecord,
  type SessionWindow,
} from '#shared/chat';
import type { RacpSession, RacpSessionSnapshot, RacpTurn } from '#shared/racp';
import { record, textOf, trimmed } from '#shared/values';

const PLANNING_STATES: readonly PlanningState[] = ['inactive', 'planning', 'awaiting_approval'];

const timeOf = (value: unknown) =>
  Number.isNaN(Date.parse(textOf(value))) ? new Date(0).toISOString() : textOf(value);

/**
 * The record of a session as the window lists it. The other machine may have any program, and one
 * record that makes no sense must not take the whole list away.
 */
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
  title: textOf(session.title),
  messageCount: Number(session.messageCount) || 0,
  mode: normalizeMode(session.mode),
  planningState: PLANNING_STATES.find((state) => state === session.planningState) ?? 'inactive',
  ...(trimmed(session.modelId) && { modelId: textOf(session.modelId) }),
  thinkingLevel: SESSION_THINKING_LEVELS.find((level) => level === session.thinkingLevel) ?? 'off',
  permissionMode: normalizeGlobalPermissionMode(session.permissionMode),
  updatedAt: timeOf(session.updatedAt),
  createdAt: timeOf(session.createdAt),
});

/** Whether it has the texts without which no message can be shown. */
export function isMessage(value: unknown): boolean {
  const { id, role, content, createdAt } = record(value) ?? {};
  return [id, role, content, createdAt].every((text) => typeof text === 'string');
}

/** The session with its whole transcript, as remote hosts answer no pages. */
export function snapshotToSessionDetail(
  id: string,
  snapshot: RacpSessionSnapshot,
  machine: string,
): SessionWindow {
  const messages = snapshot.items.map(({ content }) => content).filter(isMessage);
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
