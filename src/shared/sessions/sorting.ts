import type { SessionRecord } from '#shared/chat';

/** The user's marks of one session in the sidebar. Stored by the page, so checked when read. */
export interface SessionMark {
  pinned?: boolean;
  archived?: boolean;
  /** Place in the manual order, from 0. */
  order?: number;
  /** The title was given by the user, so it stays. */
  manualTitle?: boolean;
}

export type SessionMeta = Record<string, SessionMark | undefined>;

/** Any other value sorts like "recent". */
export type SessionSort = 'recent' | 'name' | 'created' | 'oldest' | 'manual';

export function sessionIsPinned(id: string, meta: SessionMeta): boolean {
  return meta[id]?.pinned === true;
}

export function sessionIsArchived(id: string, meta: SessionMeta): boolean {
  return meta[id]?.archived === true;
}

type SortedMembers = Pick<SessionRecord, 'id' | 'title'> &
  Partial<Pick<SessionRecord, 'createdAt' | 'updatedAt'>>;

/** A row with all that it is sorted by, read once. */
interface Keyed<Session> extends SessionTimes {
  session: Session;
  archived: boolean;
  pinned: boolean;
  order: number;
  /** Empty unless it is sorted by. */
  title: string;
}

/** When a session was made and last changed; 0 for a time that it does not have. */
export interface SessionTimes {
  created: number;
  updated: number;
}

const timeOf = (text: string | undefined) => Date.parse(text ?? '') || 0;

const knownTimes = new WeakMap<object, SessionTimes>();

/** Read once for each record: lists of thousands are sorted again and again. */
export function sessionTimes(
  session: Partial<Pick<SessionRecord, 'createdAt' | 'updatedAt'>>,
): SessionTimes {
  const known = knownTimes.get(session);
  if (known) return known;
  const times = { created: timeOf(session.createdAt), updated: timeOf(session.updatedAt) };
  knownTimes.set(session, times);
  return times;
}

const newestFirst = (left: number, right: number) => right - left;
/** Sessions without a time come last in this order, too. */
const oldestFirst = (left: number, right: number) =>
  left && right ? left - right : newestFirst(left, right);

const names = new Intl.Collator(undefined, { sensitivity: 'base' });
const ids = new Intl.Collator();

/** The sort's own key, between the marks and the last change. */
const COMPARE: Record<string, (left: Keyed<SortedMembers>, right: Keyed<SortedMembers>) => number> =
  {
    name: (left, right) => names.compare(left.title, right.title),
    created: (left, right) => newestFirst(left.created, right.created),
    oldest: (left, right) => oldestFirst(left.created, right.created),
    manual: (left, right) => left.order - right.order,
  };

/**
 * The sessions as lists show them: pinned ones first, archived ones left out or last. `titleOf` tells
 * by which name the user sees a session.
 */
export function sortSessions<Session extends SortedMembers>(
  sessions: readonly Session[],
  meta: SessionMeta,
  sort: string = 'recent',
  includeArchived = false,
  titleOf = (title: string) => title,
): Session[] {
  const rows = sessions.map((session): Keyed<Session> => {
    const order = meta[session.id]?.order;
    return {
      session,
      archived: sessionIsArchived(session.id, meta),
      pinned: sessionIsPinned(session.id, meta),
      ...sessionTimes(session),
      title: sort === 'name' ? titleOf(session.title) : '',
      order:
        Number.isSafeInteger(order) && Number(order) >= 0 ? Number(order) : Number.MAX_SAFE_INTEGER,
    };
  });
  const compare = Object.hasOwn(COMPARE, sort) ? COMPARE[sort] : undefined;
  return rows
    .filter(({ archived }) => includeArchived || !archived)
    .sort(
      (left, right) =>
        Number(left.archived) - Number(right.archived) ||
        Number(right.pinned) - Number(left.pinned) ||
        compare?.(left, right) ||
        newestFirst(left.updated, right.updated) ||
        ids.compare(left.session.id, right.session.id),
    )
    .map(({ session }) => session);
}
