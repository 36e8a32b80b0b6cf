import { stableCode } from '#shared/errors';
import type { ImageGenerationItem } from '#shared/media';
import { untilAborted } from '#shared/waiting';
import type { CallOrders } from './order-book.ts';
import { fetchOrderedPicture, generateOneImage, type ImageEndpoint } from './order-picture.ts';
import type { Picture } from './picture.ts';
import { type ImageGenerationDiagnostic, mayBePaid, Progress } from './progress.ts';

const LANES = 2;
/** The time that the service has for one picture. */
export const IMAGE_GENERATION_TIMEOUT_MS = 180_000;

/** The outcome of one picture. The page and the phone read it from the transcript. */
export interface ImageBatchItemResult {
  /** The picture's place among all that were asked for. */
  index: number;
  status: 'succeeded' | 'failed' | 'cancelled';
  path?: string;
  mimeType?: string;
  errorCode?: string;
  /** The picture was ordered, but its fate is unknown: it may be paid for. */
  mayBePaid?: true;
}

export interface BatchOptions {
  items: readonly ImageGenerationItem[];
  endpoint: ImageEndpoint;
  signal: AbortSignal;
  loadImages(references: readonly string[]): Promise<Picture[]>;
  orders: CallOrders;
  onDiagnostic(diagnostic: ImageGenerationDiagnostic): void;
}

/**
 * Makes all pictures, two at a time and in their order. A failure concerns its picture only. When
 * the user stops it, what is ordered already is still fetched, as it is paid for.
 */
export async function generateImageBatch(options: BatchOptions): Promise<ImageBatchItemResult[]> {
  const { items, endpoint, signal, loadImages, orders, onDiagnostic } = options;
  const results: ImageBatchItemResult[] = [];
  let isKeyRefused = false;

  async function make({ prompt, images = [] }: ImageGenerationItem, index: number) {
    const progress = new Progress(index);
    const limit = AbortSignal.timeout(IMAGE_GENERATION_TIMEOUT_MS);

    async function order(loaded: Picture[]) {
      const entry = await orders.open();
      try {
        signal.throwIfAborted();
        const { name } = entry;
        const wish = { name, prompt, images: loaded };
        const picture = await generateOneImage(endpoint, wish, limit, progress).catch((error) => {
          if (!mayBePaid(progress.end('failed', error))) throw error;
          // Only its answer may have been lost.
          return fetchOrderedPicture(endpoint, name, limit).catch(() => {
            throw error;
          });
        });
        progress.reach('save_output');
        return { path: await entry.save(picture), mimeType: picture.mimeType };
      } catch (error) {
        if (!mayBePaid(progress.end('failed', error))) await entry.strike();
        throw error;
      }
    }

    try {
      const loaded = images.length > 0 ? await loadImages(images) : [];
      signal.throwIfAborted();
      const work = order(loaded);
      const made = await untilAborted(work, signal).catch((error) => {
        if (signal.aborted) orders.leave(work);
        throw error;
      });
      onDiagnostic(progress.end('succeeded'));
      return { index, status: 'succeeded', ...made } as const;
    } catch (error) {
      const status = signal.aborted ? 'cancelled' : 'failed';
      const diagnostic = progress.end(status, error);
      onDiagnostic(diagnostic);
      const own = stableCode(error);
      if (own === 'IMAGE_AUTH_FAILED') isKeyRefused = true;
      const errorCode = signal.aborted
        ? 'IMAGE_CANCELLED'
        : limit.aborted
          ? 'IMAGE_TIMEOUT'
          : (own ?? 'IMAGE_REQUEST_FAILED');
      return {
        index,
        status,
        errorCode,
        ...(mayBePaid(diagnostic) && { mayBePaid: true as const }),
      } as const;
    }
  }

  const waiting = items.entries();
  async function work(): Promise<void> {
    for (const [index, item] of waiting) {
      if (signal.aborted || isKeyRefused) {
        const errorCode = isKeyRefused ? 'IMAGE_AUTH_FAILED' : 'IMAGE_CANCELLED';
        results[index] = { index, status: 'cancelled', errorCode };
      } else {
        results[index] = await make(item, index);
      }
    }
  }
  await Promise.all(Array.from({ length: LANES }, work));
  return results;
}
