import { once } from 'node:events';
import { availableParallelism } from 'node:os';
import { Worker } from 'node:worker_threads';
import { imageSize } from 'image-size';
import { pictureType } from '#shared/media';
import type { ModelImage } from '#shared/model-requests';
import { MAX_PICTURE_BYTES, MAX_SIDE } from './limits.ts';

/** Answers the pictures in the form in which they are sent, which is always the same for each. */
export type FitPictures = (
  pictures: readonly ModelImage[],
  signal: AbortSignal,
) => Promise<ModelImage[]>;

/** Whether a picture can go as it is. Models know few types. */
function fits({ data }: ModelImage): boolean {
  const bytes = Buffer.from(data, 'base64');
  if (!pictureType(bytes) || bytes.length > MAX_PICTURE_BYTES) return false;
  try {
    const { width, height } = imageSize(bytes);
    return Math.max(width, height) <= MAX_SIDE;
  } catch {
    return true;
  }
}

/** A conversation that has come back from its transcript may have dozens of large ones. */
const MAX_THREADS = 4;
/** Some files are made so that decoding them takes for ever. */
const FIT_TIMEOUT_MS = 60_000;

/** Other pictures are made anew by the program `threadFile`, beside the work of the sessions. */
export function createPictureFitting(threadFile: URL): FitPictures {
  const shrink = async (pictures: ModelImage[], signal: AbortSignal): Promise<ModelImage[]> => {
    const thread = new Worker(threadFile, { workerData: pictures, env: {} });
    try {
      const end = AbortSignal.any([signal, AbortSignal.timeout(FIT_TIMEOUT_MS)]);
      const [smaller] = await once(thread, 'message', { signal: end });
      return smaller;
    } catch {
      signal.throwIfAborted();
      return pictures;
    } finally {
      await thread.terminate();
    }
  };

  return async (pictures, signal) => {
    const large = pictures.filter((picture) => !fits(picture));
    const share = Math.ceil(large.length / Math.min(MAX_THREADS, availableParallelism()));
    const parts = large.flatMap((_, index) =>
      index % share === 0 ? [large.slice(index, index + share)] : [],
    );
    const smaller = await Promise.all(parts.map((part) => shrink(part, signal)));
    const made = smaller.flat();
    return pictures.map((picture) => made[large.indexOf(picture)] ?? picture);
  };
}
