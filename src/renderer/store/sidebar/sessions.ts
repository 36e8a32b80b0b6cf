import type { SessionOutcome } from '#shared/notices';
import { type SessionMark, type SessionMeta, sessionTimes } from '#shared/sessions';
import type { ProjectMeta, SessionRow } from '../state.ts';
import { projectMetaFor } from './projects.ts';

export function isSessionPinned(session: SessionRow, mark?: SessionMark): boolean {
  return mark?.pinned === true || session.pinned;
}

export function isSessionArchived(session: SessionRow, mark?: SessionMark): boolean {
  return mark?.archived === true || session.archived;
}

/** The pinned sessions; those that are archived, or whose project is, only when asked for. */
export function visiblePinnedSessions(
  sessions: readonly SessionRow[],
  sessionMeta: SessionMeta,
  projectMeta: ProjectMeta,
  includeArchived: boolean,
): SessionRow[] {
  return sessions.filter((session) => {
    const mark = sessionMeta[session.id];
    if (!isSessionPinned(session, mark)) return false;
    const isProjectArchived = projectMetaFor(session.projectPath, projectMeta)?.archived === true;
    return includeArchived || !(isSessionArchived(session, mark) || isProjectArchived);
  });
}

export type RecencyGroup = 'today' | 'yesterday' | 'thisWeek' | 'older14d' | 'archived';

export interface SessionGroup<Session> {
  group: RecencyGroup;
  sessions: Session[];
}

/** How many days before today each group begins, the newest first. */
const GROUP_DAYS: [group: RecencyGroup, days: number][] = [
  ['today', 0],
  ['yesterday', 1],
  ['thisWeek', 6],
  ['older14d', 13],
  ['archived', Number.POSITIVE_INFINITY],
];
const DAY_MS = 86_400_000;

/** Sessions by the day of their last change. Those without one count as two weeks old. */
export function groupSessionsByRecency<Session extends { updatedAt?: string }>(
  sessions: readonly Session[],
  now = Date.now(),
): SessionGroup<Session>[] {
  const midnight = new Date(now).setHours(0, 0, 0, 0);
  const groups = GROUP_DAYS.map(([group, days]) => ({
    group,
    since: midnight - days * DAY_MS,
    sessions: [] as Session[],
  }));
  for (const session of sessions) {
    const { updated } = sessionTimes(session);
    const isIn = ({ group, since }: (typeof groups)[number]) =>
      updated === 0 ? group === 'older14d' : updated >= since;
    groups.find(isIn)?.sessions.push(session);
  }
  return groups
    .filter(({ sessions: members }) => members.length > 0)
    .map(({ group, sessions: members }) => ({ group, sessions: members }));
}

/** The one thing that a session's row tells: what waits for the user comes first. */
export function sessionRowState(session: {
  running: boolean;
  selected: boolean;
  outcome: SessionOutcome | undefined;
  hasPendingPermission: boolean;
}): 'permission' | 'running' | 'selected' | SessionOutcome | undefined {
  if (session.hasPendingPermission) return 'permission';
  if (session.running) return 'running';
  return session.selected ? 'selected' : session.outcome;
}
