import { randomUUID } from 'node:crypto';
import { readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { readRegularFile } from '#node/files';
import { onceReleased } from '#shared/files';
import { record } from '#shared/values';
import { type Picture, pictureFailure } from './picture.ts';

/**
 * Stands beside the place of a picture from before it is ordered until it is there and the agent
 * knows of it.
 */
const MARK = '.ordered';
/** No service keeps a picture for ever. One that the agent knows to be missing is given up then. */
const KEPT_MS = 24 * 60 * 60_000;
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

/** The content of a mark. */
interface Order {
  /** Whom it was sent to. */
  providerId?: unknown;
  /** Whether the agent has heard that the picture is missing. */
  isTold?: boolean;
}

const MAX_MARK_BYTES = 4096;

async function readMark(path: string): Promise<Order> {
  try {
    const { bytes } = await readRegularFile(path, MAX_MARK_BYTES);
    return record(JSON.parse(bytes.toString())) ?? {};
  } catch {
    // The application died when it had just begun to write it, or the agent has put something there.
    return {};
  }
}

const isOld = async (mark: string) => Date.now() - (await stat(mark)).mtimeMs > KEPT_MS;

/** An order of an earlier call, with the picture where that has arrived. */
export interface UnreportedOrder {
  path?: string;
}

const placeOf = (folder: string, name: string) => join(folder, `generated-${name}`);

/** Writes a picture to its place, and answers the path. */
async function keep(place: string, { bytes, extension }: Picture): Promise<string> {
  const file = `${place}.${extension}`;
  try {
    await writeFile(place + PART, bytes, { mode: 0o600 });
    await onceReleased(() => rename(place + PART, file));
    return file;
  } catch (error) {
    await rm(place + PART, { force: true }).catch(() => {});
    throw pictureFailure('IMAGE_SAVE_FAILED', error);
  }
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
    begin(folder: string, providerId: string): CallOrders {
      const own = new Set<string>();
      /** The orders of which nothing more is to come. */
      const settled = new Set<string>();
      return {
        async open() {
          const name = randomUUID();
          const place = placeOf(folder, name);
          const mark = place + MARK;
          own.add(mark);
          running.add(mark);
          const order: Order = { providerId };
          await writeFile(mark, JSON.stringify(order), { flag: 'wx', mode: 0o600 });
          return {
            name,
            async save(picture) {
              const path = await keep(place, picture);
              settled.add(mark);
              return path;
            },
            async strike() {
              settled.add(mark);
              await rm(mark, { force: true });
            },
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
          const order: Order = { providerId, isTold: true };
          const report = (mark: string) =>
            settled.has(mark) ? rm(mark, { force: true }) : writeFile(mark, JSON.stringify(order));
          // One that can't be written is told once more.
          if (isReported) await Promise.allSettled([...own].map(report));
          for (const mark of own) running.delete(mark);
        },
      };
    },

    /**
     * Answers each order once, after those under way have come to their end, and a picture that was
     * missing also when it comes. `fetchOrdered` gets one whose answer was lost; one that the agent
     * knows to be missing is only looked for.
     */
    async takeUnreported(
      folder: string,
      providerId: string,
      fetchOrdered: (name: string, isTold: boolean) => Promise<Picture | 'none' | 'unclear'>,
    ): Promise<UnreportedOrder[]> {
      await Promise.allSettled(late.get(folder) ?? []);
      const files = await readdir(folder);
      const marks = files
        .filter((file) => file.endsWith(MARK))
        .map((file) => join(folder, file))
        .filter((mark) => !running.has(mark));

      /** The path of a picture, or whether there can still be one. */
      async function find(mark: string, order: Order): Promise<string | 'none' | 'unclear'> {
        const name = mark.slice(placeOf(folder, '').length, -MARK.length);
        const place = placeOf(folder, name);
        const unfinished = [mark, place + PART];
        const path = files
          .map((file) => join(folder, file))
          .find((file) => file.startsWith(`${place}.`) && !unfinished.includes(file));
        if (path) return path;
        const found = await fetchOrdered(name, order.isTold === true);
        if (typeof found !== 'string') return keep(place, found).catch(() => 'unclear');
        // The provider may be new, and the account the same. Another account is only told of none.
        const isOthers = order.providerId !== undefined && order.providerId !== providerId;
        return isOthers ? 'unclear' : found;
      }

      for (const mark of marks) running.add(mark);
      try {
        const orders = await Promise.all(
          marks.map(async (mark) => {
            const order = await readMark(mark);
            return { mark, order, found: await find(mark, order) };
          }),
        );
        const news: UnreportedOrder[] = [];
        for (const { mark, order, found } of orders) {
          const isMissing = found === 'none' || found === 'unclear';
          if (!isMissing) news.push({ path: found });
          else if (!order.isTold) news.push({});
          const isKept = found === 'unclear' && !(order.isTold && (await isOld(mark)));
          if (!isKept) await rm(mark, { force: true });
          else if (!order.isTold) await writeFile(mark, JSON.stringify({ ...order, isTold: true }));
        }
        return news;
      } finally {
        for (const mark of marks) running.delete(mark);
      }
    },
  };
}
