import { randomUUID } from 'node:crypto';
import { readdir, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { onceReleased } from '#shared/files';
import type { Picture } from './picture.ts';

/** Stands beside the place of a picture from before it is ordered until the agent knows of it. */
const MARK = '.ordered';
/** A picture that is being written. */
const PART = '.part';

/** One picture, from its order on. */
export interface PictureOrderEntry {
  /** The service knows the order by this name. */
  name: string;
  /** Keeps the picture, and answers where. */
  save(picture: Picture): Promise<string>;
  /** Takes the order out: nothing was paid, so there is nothing to tell. */
  strike(): Promise<void>;
}

/** The orders of one call. */
export interface CallOrders {
  open(): Promise<PictureOrderEntry>;
  /** Lets an order go on that the call does not wait for any more. */
  leave(work: Promise<unknown>): void;
  /** Ends the call. What was ordered by one that was cut short is told with the next. */
  close(isReported: boolean): Promise<void>;
}

/** An order of an earlier call, with the picture where that has arrived. */
export interface UnreportedOrder {
  path?: string;
}

const placeOf = (folder: string, name: string) => join(folder, `generated-${name}`);

/** Writes a picture to its place, and answers the path. */
async function keep(place: string, { bytes, extension }: Picture): Promise<string> {
  const file = `${place}.${extension}`;
  await writeFile(place + PART, bytes, { mode: 0o600 });
  await onceReleased(() => rename(place + PART, file));
  return file;
}

/**
 * Knows which pictures were ordered without the agent having heard of them, also after this program
 * has died. They are paid for, and would else be ordered again.
 */
export function createOrderBook() {
  /** The marks of calls that run. */
  const running = new Set<string>();
  /** Orders that nobody waits for, by the folder of their session. */
  const late = new Map<string, Set<Promise<unknown>>>();

  return {
    begin(folder: string): CallOrders {
      const own = new Set<string>();
      return {
        async open() {
          const name = randomUUID();
          const place = placeOf(folder, name);
          const mark = place + MARK;
          own.add(mark);
          running.add(mark);
          await writeFile(mark, '', { flag: 'wx', mode: 0o600 });
          return {
            name,
            save: (picture) => keep(place, picture),
            strike: () => rm(mark, { force: true }),
          };
        },
        leave(work) {
          const others = late.get(folder) ?? new Set();
          late.set(folder, others.add(work));
          const forget = () => {
            others.delete(work);
            if (others.size === 0) late.delete(folder);
          };
          work.then(forget, forget);
        },
        async close(isReported) {
          if (isReported) await Promise.all([...own].map((mark) => rm(mark, { force: true })));
          for (const mark of own) running.delete(mark);
        },
      };
    },

    /**
     * Answers each order once, after those under way have come to their end. `fetchOrdered` gets the
     * picture of one whose answer was lost, if there is any.
     */
    async takeUnreported(
      folder: string,
      fetchOrdered: (name: string) => Promise<Picture | undefined>,
    ): Promise<UnreportedOrder[]> {
      await Promise.allSettled(late.get(folder) ?? []);
      const files = await readdir(folder);
      const marks = files
        .filter((file) => file.endsWith(MARK))
        .map((file) => join(folder, file))
        .filter((mark) => !running.has(mark));

      async function take(mark: string): Promise<UnreportedOrder> {
        const name = mark.slice(placeOf(folder, '').length, -MARK.length);
        const place = placeOf(folder, name);
        const unfinished = [mark, place + PART];
        const path = files
          .map((file) => join(folder, file))
          .find((file) => file.startsWith(`${place}.`) && !unfinished.includes(file));
        if (path) return { path };
        const picture = await fetchOrdered(name);
        return picture ? { path: await keep(place, picture) } : {};
      }

      for (const mark of marks) running.add(mark);
      try {
        const orders = await Promise.all(marks.map(take));
        await Promise.all(marks.map((mark) => rm(mark, { force: true })));
        return orders;
      } finally {
        for (const mark of marks) running.delete(mark);
      }
    },
  };
}
