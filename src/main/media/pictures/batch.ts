import { withTimeLimit } from '#main/core';
import { stableCode } from '#shared/errors';
import type { ImageGenerationItem } from '#shared/media';
import { orderPicture, type PictureEndpoint } from './order-picture.ts';
import type { Picture } from './picture.ts';
import { mayBePaid, type PictureDiagnostic, Progress } from './progress.ts';

const LANES = 2;
const TIME_LIMIT_MS = 180_000;

/** The outcome of one picture. The page and the phone read it from the transcript. */
export interface PictureResult {
  /** Its place among all that were asked for. */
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
  endpoint: PictureEndpoint;
  signal: AbortSignal;
  loadImages(references: readonly string[]): Promise<Picture[]>;
  /** Keeps a picture, and answers where. */
  save(picture: Picture): Promise<string>;
  onDiagnostic(diagnostic: PictureDiagnostic): void;
}

/** Makes all pictures, two at a time and in their order. A failure concerns its picture only. */
export async function makePictures(options: BatchOptions): Promise<PictureResult[]> {
  const { items, endpoint, signal, loadImages, save, onDiagnostic } = options;
  const results: PictureResult[] = [];
  let isKeyRefused = false;

  async function make({ prompt, images = [] }: ImageGenerationItem, index: number) {
    const progress = new Progress(index);
    const limited = withTimeLimit(signal, TIME_LIMIT_MS);
    try {
      const loaded = images.length > 0 ? await loadImages(images) : [];
      const order = { prompt, images: loaded };
      const picture = await orderPicture(endpoint, order, limited, progress);
      progress.reach('save_output');
      const path = await save(picture);
      onDiagnostic(progress.end('succeeded'));
      return { index, status: 'succeeded', path, mimeType: picture.mimeType } as const;
    } catch (error) {
      const status = signal.aborted ? 'cancelled' : 'failed';
      const diagnostic = progress.end(status, error);
      onDiagnostic(diagnostic);
      const own = stableCode(error);
      if (own === 'IMAGE_AUTH_FAILED') isKeyRefused = true;
      const errorCode = signal.aborted
        ? 'IMAGE_CANCELLED'
        : limited.aborted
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
