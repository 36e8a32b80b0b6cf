// The thread that decodes one voice message. Its sound may come from anybody, so the decoder has
// little memory here, none of our environment, and a time limit.
import { parentPort, workerData } from 'node:worker_threads';
import { decode, getDuration } from 'silk-wasm';
import { MAX_SECONDS, SAMPLE_RATE } from './limits.ts';

async function samplesOf(voice: Uint8Array): Promise<Float32Array | undefined> {
  const duration = getDuration(voice);
  if (!(duration > 0 && duration <= MAX_SECONDS * 1000)) return undefined;
  const { data } = await decode(voice, SAMPLE_RATE);
  const view = new DataView(data.buffer, data.byteOffset, data.byteLength);
  return Float32Array.from(
    { length: data.byteLength / 2 },
    (_, index) => view.getInt16(index * 2, true) / 32_768,
  );
}

const samples = await samplesOf(workerData).catch(() => undefined);
parentPort?.postMessage(samples, samples ? [samples.buffer as ArrayBuffer] : []);
