import type { SessionRecord } from '#shared/chat';
import { type SessionMeta, sessionIsArchived } from '#shared/sessions';
import { folderKey, sameFolder } from './folders.ts';

/** One request for a new session at a time is made for each of these. */
export function newSessionScopeKey(projectPath: string | null | undefined): string {
  return folderKey(projectPath) ?? '<temporary>';
}

/** Whether a session belongs to a project; without a path, whether it has none. */
export function isSessionInProject(
  session: Pick<SessionRecord, 'projectPath'>,
  projectPath: string | null | undefined,
): boolean {
  return sameFolder(session.projectPath, projectPath);
}

const changedAt = ({ updatedAt }: Pick<SessionRecord, 'updatedAt'>) => Date.parse(updatedAt) || 0;

/** The sessions of a project that are not archived, the newest first. */
export function sessionsInScope<Session extends SessionRecord>(
  sessions: readonly Session[],
  projectPath: string | null | undefined,
  sessionMeta: SessionMeta,
): Session[] {
  return sessions
    .filter(
      (session) =>
        isSessionInProject(session, projectPath) && !sessionIsArchived(session.id, sessionMeta),
    )
    .toSorted((a, b) => changedAt(b) - changedAt(a) || (a.id < b.id ? 1 : -1));
}

/** Whether a session has nothing to show yet. */
export function isSessionBlank(
  { messageCount = 0 }: Pick<SessionRecord, 'messageCount'>,
  now: { running: boolean; liveMessageCount: number; submitted: boolean },
): boolean {
  return messageCount === 0 && !now.running && now.liveMessageCount === 0 && !now.submitted;
}

/** The projects of some sessions, the one used last at the end. */
export function projectsByUse(
  sessions: readonly { projectPath?: string | null; updatedAt: string }[],
): string[] {
  const projects = new Map<string, string>();
  for (const { projectPath } of sessions.toSorted((a, b) => changedAt(a) - changedAt(b))) {
    const key = folderKey(projectPath);
    if (!projectPath || !key) continue;
    projects.delete(key);
    projects.set(key, projectPath);
  }
  return [...projects.values()];
}

/** The projects of the sessions that are new in the later list. */
export function projectsOfUnknownSessions(
  previous: readonly SessionRecord[],
  sessions: readonly SessionRecord[],
): string[] {
  const known = new Set(previous.map(({ id }) => id));
  // Folders of other machines are no projects here.
  const isNew = ({ id, source }: SessionRecord) => !known.has(id) && source !== 'remote';
  return projectsByUse(sessions.filter(isNew));
}
