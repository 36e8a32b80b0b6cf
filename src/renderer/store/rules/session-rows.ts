import type { SessionRecord } from '#shared/chat';
import type { SessionConfiguration } from '#shared/host';
import { type SessionMeta, sessionIsArchived, sessionIsPinned } from '#shared/sessions';
import { keepKnown } from '../same-data.ts';
import type { AppState, SessionRow } from '../state.ts';

/** The records of host-core with the user's marks. */
export function decorateSessions(
  sessions: readonly SessionRecord[],
  sessionMeta: SessionMeta,
): SessionRow[] {
  return sessions.map((session) => ({
    ...session,
    pinned: sessionIsPinned(session.id, sessionMeta),
    archived: sessionIsArchived(session.id, sessionMeta),
  }));
}

/** The list as it was read anew. */
export function withSessions(
  state: Pick<AppState, 'sessions' | 'sessionMeta'>,
  sessions: readonly SessionRecord[],
): Pick<AppState, 'sessions'> {
  return { sessions: keepKnown(decorateSessions(sessions, state.sessionMeta), state.sessions) };
}

export function findSession(
  { sessions }: Pick<AppState, 'sessions'>,
  sessionId: string | undefined,
): SessionRow | undefined {
  return sessions.find(({ id }) => id === sessionId);
}

/**
 * Whether all can be done with a session: its messages and its queue changed, its place and its name
 * chosen by the application. Others say what they can.
 */
export const isKeptHere = (session: Pick<SessionRecord, 'capabilities'> | undefined): boolean =>
  session?.capabilities === undefined;

/** The list with what is known anew of one of its sessions. */
export function withSession(
  { sessions, sessionMeta }: Pick<AppState, 'sessions' | 'sessionMeta'>,
  session: SessionRecord,
): Pick<AppState, 'sessions'> {
  const [row] = decorateSessions([session], sessionMeta);
  return { sessions: sessions.map((other) => (row && other.id === row.id ? row : other)) };
}

/** The list with sessions that have changed last, which come first. */
export function withChangedSessions(
  state: Pick<AppState, 'sessions' | 'sessionMeta'>,
  changed: readonly SessionRecord[],
): Pick<AppState, 'sessions'> {
  const ids = new Set(changed.map(({ id }) => id));
  const rows = keepKnown(decorateSessions(changed, state.sessionMeta), state.sessions);
  return { sessions: [...rows, ...state.sessions.filter(({ id }) => !ids.has(id))] };
}

/** The list after a session got another name. */
export function withTitle(
  state: Pick<AppState, 'sessions' | 'sessionMeta'>,
  sessionId: string,
  title: string,
): Pick<AppState, 'sessions'> {
  const session = findSession(state, sessionId);
  return session ? withSession(state, { ...session, title }) : { sessions: state.sessions };
}

/** A session under a configuration that is not stored yet. */
export function withConfiguration<Session extends SessionRecord>(
  session: Session,
  patch: SessionConfiguration,
): Session {
  const given = Object.entries(patch).filter(([, value]) => value !== undefined);
  const next: Session = { ...session, ...Object.fromEntries(given) };
  if (next.providerId === session.providerId && next.modelId === session.modelId) return next;
  // The abilities of the earlier model say nothing about the new one.
  const { supportsReasoning, supportsVision, supportedThinkingLevels, ...rest } = next;
  return rest as Session;
}
