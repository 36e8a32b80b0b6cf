import { setImmediate as turn } from 'node:timers/promises';
import type { Database } from 'better-sqlite3';

/** Others wait so long at most while long work goes on. */
export const SLICE_MS = 8;

/**
 * Does the same with each item, in one transaction after the other. Others get their turn between.
 * What a power cut takes of it is done again: nobody waits for the disk, until the next other write.
 */
export async function inSlices<Item>(
  database: Database,
  items: Iterable<Item>,
  work: (item: Item) => void,
): Promise<void> {
  const all = items[Symbol.iterator]();
  const slice = database.transaction((): boolean => {
    const end = performance.now() + SLICE_MS;
    for (let next = all.next(); !next.done; next = all.next()) {
      work(next.value);
      if (performance.now() > end) return false;
    }
    return true;
  });
  for (let isOver = false; !isOver; ) {
    database.pragma('synchronous = NORMAL');
    try {
      isOver = slice();
    } finally {
      database.pragma('synchronous = FULL');
    }
    if (!isOver) await turn();
  }
}
