import { messageOf } from '#shared/errors';
import type { ImportCounts } from '#shared/ipc';
import { record } from '#shared/values';

interface Found {
  source: string;
  externalId: string;
  name?: string;
  hasSecret?: boolean;
}

const keyOf = ({ source, externalId }: { source?: unknown; externalId?: unknown }) =>
  `${source}:${externalId}`;

export interface ImportRun<Item extends Found> {
  /** False when the desktop has the item already. */
  take(item: Item): Promise<boolean>;
  warn(outcome: 'selection rejected' | 'failed', data: object): void;
}

/**
 * What the latest scan has found. The page names what it wants of it; files that it was not shown
 * are out of its reach.
 */
export class LatestScan<Item extends Found> {
  #items = new Map<string, Item>();

  /** Answers what can be chosen: the first of those that go by the same id, as in a copied folder. */
  replace(items: readonly Item[]): Item[] {
    this.#items = new Map(items.toReversed().map((item) => [keyOf(item), item]));
    return items.filter((item) => this.#items.get(keyOf(item)) === item);
  }

  /** Takes one after the other, and counts how it went. */
  async run(selections: unknown, { take, warn }: ImportRun<Item>): Promise<ImportCounts> {
    const counts = { imported: 0, skipped: 0, failed: 0 };
    for (const selection of Array.isArray(selections) ? selections : []) {
      const item = this.#items.get(keyOf(record(selection) ?? {}));
      if (!item) {
        counts.failed += 1;
        warn('selection rejected', { reason: 'candidate was not returned by the latest scan' });
        continue;
      }
      try {
        counts[(await take(item)) ? 'imported' : 'skipped'] += 1;
      } catch (error) {
        counts.failed += 1;
        const { source, externalId, name, hasSecret } = item;
        warn('failed', { source, externalId, name, hasSecret, error: messageOf(error) });
      }
    }
    return counts;
  }
}
