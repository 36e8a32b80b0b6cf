import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { withTimeLimit } from '#main/core';
import { voiceFailure } from '#main/voice';
import { MAX_SECONDS, SAMPLE_RATE } from './limits.ts';

const TIMEOUT_MS = 15_000;
const LIMITS = { maxOldGenerationSizeMb: 64, maxYoungGenerationSizeMb: 16, stackSizeMb: 4 };

/**
 * The sound of a voice message, as speech recognition wants it, decoded by the program `threadFile`.
 * Fails like dictation does.
 */
export async function decodePhoneVoice(
  threadFile: string,
  voice: Uint8Array,
  signal: AbortSignal,
): Promise<Float32Array> {
  signal.throwIfAborted();
  const thread = new Worker(threadFile, { workerData: voice, env: {}, resourceLimits: LIMITS });
  const ended = new AbortController();
  thread.once('exit', () => ended.abort());
  const limit = withTimeLimit(AbortSignal.any([signal, ended.signal]), TIMEOUT_MS);
  try {
    const [samples] = await once(thread, 'message', { signal: limit });
    const isSound = samples instanceof Float32Array && samples.length > 0;
    if (isSound && samples.length <= MAX_SECONDS * SAMPLE_RATE) return samples;
  } catch {
    // The thread's own error would help nobody.
  } finally {
    await thread.terminate();
  }
  throw voiceFailure(signal.aborted ? 'cancelled' : 'audio');
}
