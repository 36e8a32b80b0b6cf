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
          const place = join(folder, `generated-${randomUUID()}`);
          const mark = place + MARK;
          own.add(mark);
          running.add(mark);
          await writeFile(mark, '', { flag: 'wx', mode: 0o600 });
          return {
            async save({ bytes, extension }) {
              const file = `${place}.${extension}`;
              await writeFile(place + PART, bytes, { flag: 'wx', mode: 0o600 });
              await onceReleased(() => rename(place + PART, file));
              return file;
            },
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

    /** Answers each order once, after those under way have come to their end. */
    async takeUnreported(folder: string): Promise<UnreportedOrder[]> {
      await Promise.allSettled(late.get(folder) ?? []);
      const names = await readdir(folder);
      const marks = names.filter((name) => name.endsWith(MARK) && !running.has(join(folder, name)));
      await Promise.all(marks.map((mark) => rm(join(folder, mark), { force: true })));
      return marks.map((mark) => {
        const place = mark.slice(0, -MARK.length);
        const unfinished = [mark, place + PART];
        const file = names.find(
          (name) => name.startsWith(`${place}.`) && !unfinished.includes(name),
        );
        return file ? { path: join(folder, file) } : {};
      });
    },
  };
}
