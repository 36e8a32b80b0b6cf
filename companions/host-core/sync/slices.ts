import { setImmediate as turn } from 'node:timers/promises';
import type { Database } from 'better-sqlite3';

/** Others wait so long at most. */
const SLICE_MS = 25;

/** Does the same with each item, in one transaction after the other. Others get their turn between. */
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
  while (!slice()) await turn();
}
