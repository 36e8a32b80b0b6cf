/*
 * Compares two projections from the list of entries down to single items and, at each level, hands
 * back the earlier object when nothing in it differs. Lists are settled first: a turn, an activity
 * or a delegate group then needs only an identity check to learn whether its list came back as the
 * old one. One changed item therefore renews the objects that enclose it, while its siblings stay
 * as they were. Messages are compared by reference, so a changed message has to be a new object to
 * be noticed.
 */
import type { CompactionMark } from '#shared/chat';
import type { DelegateGroup } from './delegates.ts';
import type {
  ActivityItem,
  ActivityPart,
  AssistantTurn,
  TranscriptEntry,
  TurnPart,
} from './entries.ts';

import { keepIds } from './keep-ids.ts';

/*
 * A transcript is projected anew on every change. These give back the objects of the projection
 * before wherever they say the same, so that a view draws only the rows that have changed.
 */

type Reuse<Item> = (previous: Item, next: Item) => Item;

/** The next list with the earlier objects, or the earlier list itself. */
function reuseList<Item>(previous: Item[], next: Item[], reuse: Reuse<Item>): Item[] {
  const isSame = (item: Item, index: number) => item === previous[index];
  // Pairs are made by position, not by id. An item put in at the front shifts the rest, and each
  // one is then compared with a different neighbour.
  const kept = next.map((item, index) => {
    const earlier = previous[index];
    return earlier === undefined ? item : reuse(earlier, item);
  });
  // The length check matters when the list shrinks: going from [a, b, c] to [a, b], both kept
  // items match, yet the earlier list must not come back.
  return previous.length === next.length && kept.every(isSame) ? previous : kept;
}

function reuseDelegate(previous: DelegateGroup, next: DelegateGroup): DelegateGroup {
  const items = reuseList(previous.items, next.items, (earlier, item) =>
    earlier.kind === item.kind && earlier.message === item.message ? earlier : item,
  );
  const isSame = items === previous.items && previous.agentName === next.agentName;
  return isSame ? previous : { ...next, items };
}

/** Whether two groups draw the same. */
export function sameDelegateGroup(
  left: DelegateGroup | undefined,
  right: DelegateGroup | undefined,
): boolean {
  // The reuse doubles as the comparison: it gives back the left group itself only if items and
  // agent name agree.
  return left === right || Boolean(left && right && reuseDelegate(left, right) === left);
}

/** The earlier map when the next one says the same. */
export function reuseEqualMap<Key, Value>(
  previous: ReadonlyMap<Key, Value>,
  next: ReadonlyMap<Key, Value>,
  equal: (left: Value | undefined, right: Value) => boolean = Object.is,
): ReadonlyMap<Key, Value> {
  // Order plays no part. The size check catches a key that the earlier map had and the next one
  // lacks.
  const isSame = [...next].every(([key, value]) => equal(previous.get(key), value));
  return isSame && previous.size === next.size ? previous : next;
}

export function reuseActivityItem(
  previous: ActivityItem | undefined,
  next: ActivityItem,
): ActivityItem {
  // A missing previous item has no kind, so it ends here as well.
  if (previous?.kind !== next.kind || previous.message !== next.message) return next;
  if (previous.kind !== 'tool' || next.kind !== 'tool') return previous;
  // With at most one delegate present, the two are equal only when both are absent.
  if (!previous.delegate || !next.delegate) {
    return previous.delegate === next.delegate ? previous : next;
  }
  const delegate = reuseDelegate(previous.delegate, next.delegate);
  return delegate === previous.delegate ? previous : { ...next, delegate };
}

function reuseActivity(previous: ActivityPart, next: ActivityPart): ActivityPart {
  const items = reuseList(previous.items, next.items, reuseActivityItem);
  const isSame = items === previous.items && previous.endedAt === next.endedAt;
  return isSame ? previous : { ...next, items };
}

export function reuseTurnPart(previous: TurnPart, next: TurnPart): TurnPart {
  if (previous.kind === 'activity' && next.kind === 'activity') {
    return reuseActivity(previous, next);
  }
  const isSame =
    previous.kind === 'message' && next.kind === 'message' && previous.message === next.message;
  return isSame ? previous : next;
}

function reuseTurn(previous: AssistantTurn, next: AssistantTurn): AssistantTurn {
  // Another id means another turn at this position, so its parts are not compared.
  if (previous.id !== next.id) return next;
  const parts = reuseList(previous.parts, next.parts, reuseTurnPart);
  const isSame = parts === previous.parts && previous.anchorId === next.anchorId;
  return isSame ? previous : { ...next, parts };
}

/**
 * Marks are compared by these values, as equal ones may be separate objects. The type check
 * refuses unknown names but does not demand that all are listed, so a new member that affects a
 * row has to be added by hand.
 */
const MARK_MEMBERS = [
  'id',
  'throughMessageId',
  'generation',
  'summaryTokens',
  'summarized',
  'fallback',
] as const satisfies (keyof CompactionMark)[];

const sameMark = (left: CompactionMark, right: CompactionMark) =>
  left === right || MARK_MEMBERS.every((member) => left[member] === right[member]);

export function reuseTranscriptEntry(
  previous: TranscriptEntry,
  next: TranscriptEntry,
): TranscriptEntry {
  if (previous.kind === 'assistant-turn' && next.kind === 'assistant-turn') {
    return reuseTurn(previous, next);
  }
  if (previous.kind === 'message' && next.kind === 'message') {
    return previous.message === next.message ? previous : next;
  }
  const isSame =
    previous.kind === 'compaction' &&
    next.kind === 'compaction' &&
    sameMark(previous.mark, next.mark);
  return isSame ? previous : next;
}

/** The newly projected rows with every earlier object that still says the same. */
export function reuseTranscriptEntries(
  previous: TranscriptEntry[],
  next: TranscriptEntry[],
): TranscriptEntry[] {
  // Ids are settled first, because reuseTurn gives up on a turn as soon as its id differs.
  return reuseList(previous, keepIds(previous, next), reuseTranscriptEntry);
}
