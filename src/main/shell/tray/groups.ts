import process from 'node:process';
import type { SessionRecord } from '#shared/chat';
import type { NotificationRecord } from '#shared/host';
import type { TraySessionPreferences } from '#shared/ipc';
import { latestSessionOutcomes } from '#shared/notices';
import { folderKey } from '#shared/projects';
import { sessionIsPinned, sortSessions } from '#shared/sessions';

/** In the order of the menu. */
const TRAY_SESSION_GROUPS = ['running', 'unread', 'pinned'] as const;
type GroupKind = (typeof TRAY_SESSION_GROUPS)[number];

/** Rows that each group gets before any gets more, and all rows together. */
const TRAY_SESSION_GROUP_SHARE = 3;
const TRAY_SESSION_TOTAL_LIMIT = 9;

export interface TraySessionGroup {
  kind: GroupKind;
  sessions: { id: string; title: string }[];
  /** There are more than the rows show. */
  hasMore: boolean;
}

/** How many rows each group gets, by how many sessions it has. */
export function allocateTraySessionRows(counts: readonly number[]): number[] {
  let budget = TRAY_SESSION_TOTAL_LIMIT;
  const take = (wanted: number) => {
    const taken = Math.min(wanted, budget);
    budget -= taken;
    return taken;
  };
  const shares = counts.map((count) => take(Math.min(count, TRAY_SESSION_GROUP_SHARE)));
  return shares.map((share, index) => share + take((counts[index] ?? 0) - share));
}

type TraySession = Pick<SessionRecord, 'id' | 'title' | 'projectPath' | 'createdAt' | 'updatedAt'>;

/** The sessions that the user may want next. Each is in one group at most. */
export function buildTraySessionGroups(
  sessions: readonly TraySession[],
  running: ReadonlySet<string>,
  notifications: readonly Pick<NotificationRecord, 'sessionId' | 'kind' | 'readAt'>[],
  { sessionMeta, archivedProjectPaths, sort }: TraySessionPreferences,
): TraySessionGroup[] {
  const outcomes = latestSessionOutcomes(notifications);
  const groups: Record<GroupKind, TraySession[]> = { running: [], unread: [], pinned: [] };
  const seen = new Set<string>();
  for (const session of sortSessions(sessions, sessionMeta, sort)) {
    const { id, projectPath } = session;
    if (seen.has(id) || archivedProjectPaths.includes(folderKey(projectPath, process.platform))) {
      continue;
    }
    seen.add(id);
    if (running.has(id)) groups.running.push(session);
    else if (Object.hasOwn(outcomes, id)) groups.unread.push(session);
    else if (sessionIsPinned(id, sessionMeta)) groups.pinned.push(session);
  }
  // The newest notification first, whatever the order of the sidebar.
  const newestFirst = Object.keys(outcomes);
  groups.unread.sort((left, right) => newestFirst.indexOf(left.id) - newestFirst.indexOf(right.id));

  const rows = allocateTraySessionRows(TRAY_SESSION_GROUPS.map((kind) => groups[kind].length));
  return TRAY_SESSION_GROUPS.map((kind, index) => ({
    kind,
    sessions: groups[kind].slice(0, rows[index]).map(({ id, title }) => ({ id, title })),
    hasMore: groups[kind].length > (rows[index] ?? 0),
  })).filter(({ sessions: shown }) => shown.length > 0);
}
