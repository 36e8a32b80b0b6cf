import type { Logger } from '#main/log';
import { messageOf } from '#shared/errors';
import type { ImportCounts, ImportSelection } from '#shared/ipc';
import { record } from '#shared/values';

const importSelectionKey = ({ source, externalId }: { source?: unknown; externalId?: unknown }) =>
  `${source}:${externalId}`;

/** Only this many failures are told with their reasons. */
const MAX_FAILURES = 20;

export interface ImportRun<Item> {
  /** False when the desktop has the item already. */
  take(item: Item): Promise<boolean>;
  /** The name by which the user knows an item. */
  nameOf(item: Item): string;
  /** How many are taken side by side; one after the other when absent. */
  atOnce?: number;
}

/**
 * The results of the latest scan. The page names those that it wants; files that it was not shown
 * are out of its reach.
 */
export class LatestScan<Item extends ImportSelection> {
  #items = new Map<string, Item>();

  constructor(
    /** The kind of the items, and the category of their records in the log. */
    private readonly kind: string,
    private readonly category: 'session' | 'provider' | 'plugin',
    private readonly logger: Pick<Logger, 'app'>,
  ) {}

  /** Answers what can be chosen: the first of those that go by the same id, as in a copied folder. */
  replace(items: readonly Item[]): Item[] {
    this.#items = new Map(items.toReversed().map((item) => [importSelectionKey(item), item]));
    return items.filter((item) => this.#items.get(importSelectionKey(item)) === item);
  }

  /** Takes what was selected, and counts how it went. */
  async run(
    selections: unknown,
    { take, nameOf, atOnce = 1 }: ImportRun<Item>,
  ): Promise<ImportCounts> {
    const { kind, category, logger } = this;
    const warn = (message: string, data: object) => logger.app(category, 'warn', message, { data });
    const counts = { imported: 0, skipped: 0, failed: 0 };
    const failures: { name: string; error: string }[] = [];
    // A scan in the meantime changes nothing about what was chosen.
    const items = this.#items;
    const waiting = (Array.isArray(selections) ? selections : []).values();

    async function takeNext(): Promise<void> {
      for (const selection of waiting) {
        const { source, externalId } = record(selection) ?? {};
        const item = items.get(importSelectionKey({ source, externalId }));
        try {
          if (!item) throw new Error('The latest scan has not found it');
          counts[(await take(item)) ? 'imported' : 'skipped'] += 1;
        } catch (error) {
          counts.failed += 1;
          const reason = messageOf(error);
          const name = item ? nameOf(item) : String(externalId);
          if (failures.length < MAX_FAILURES) failures.push({ name, error: reason });
          if (item) warn(`${kind} import failed`, { source, externalId, name, error: reason });
          else
            warn(`${kind} import selection rejected`, {
              reason: 'candidate was not returned by the latest scan',
            });
        }
      }
    }
    await Promise.all(Array.from({ length: atOnce }, takeNext));
    logger.app(category, 'info', `${kind} import finished`, { data: counts });
    return { ...counts, ...(failures.length > 0 && { failures }) };
  }
}
