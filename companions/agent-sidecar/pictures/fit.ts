import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { imageSize } from 'image-size';
import type { ModelImage } from '#shared/model-requests';
import { MAX_PICTURE_BYTES, MAX_SIDE } from './limits.ts';

/** Answers the pictures in the form in which they are sent, which is always the same for each. */
export type FitPictures = (
  pictures: readonly ModelImage[],
  signal: AbortSignal,
) => Promise<ModelImage[]>;

function fits({ data }: ModelImage): boolean {
  const bytes = Buffer.from(data, 'base64');
  if (bytes.length > MAX_PICTURE_BYTES) return false;
  try {
    const { width, height } = imageSize(bytes);
    return Math.max(width, height) <= MAX_SIDE;
  } catch {
    return true;
  }
}

/** Large pictures are made smaller by the program `threadFile`, beside the work of the sessions. */
export function createPictureFitting(threadFile: URL): FitPictures {
  return async (pictures, signal) => {
    const large = pictures.filter((picture) => !fits(picture));
    if (large.length === 0) return [...pictures];
    signal.throwIfAborted();
    const thread = new Worker(threadFile, { workerData: large, env: {} });
    try {
      const [smaller]: ModelImage[][] = await once(thread, 'message', { signal });
      return pictures.map((picture) => smaller?.[large.indexOf(picture)] ?? picture);
    } finally {
      await thread.terminate();
    }
  };
}
