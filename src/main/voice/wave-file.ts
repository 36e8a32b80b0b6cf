import { voiceFailure } from './failures.ts';

export const SAMPLE_RATE = 16_000;
const BYTES_PER_SAMPLE = 2;
const HEADER_BYTES = 44;

/** The service takes no larger file. */
export const MAX_ASR_FILE_BYTES = 25 * 1024 * 1024;
/** Nearly 14 minutes. */
export const MAX_ASR_SAMPLES = Math.floor((MAX_ASR_FILE_BYTES - HEADER_BYTES) / BYTES_PER_SAMPLE);

/** The 16-bit value of a sample of 1. */
export const FULL_SCALE = 32_768;

/** One channel of samples from -1 to 1, at `SAMPLE_RATE`, as a WAV file of 16 bits. */
export function pcmToWav(samples: Float32Array): Uint8Array<ArrayBuffer> {
  if (samples.length === 0) throw voiceFailure('empty');
  if (samples.length > MAX_ASR_SAMPLES) throw voiceFailure('tooLarge');
  const size = samples.length * BYTES_PER_SAMPLE;
  const file = Buffer.from(new ArrayBuffer(HEADER_BYTES + size));
  file.write('RIFF', 0);
  file.writeUInt32LE(HEADER_BYTES + size - 8, 4);
  file.write('WAVEfmt ', 8);
  file.writeUInt32LE(16, 16);
  file.writeUInt16LE(1, 20);
  file.writeUInt16LE(1, 22);
  file.writeUInt32LE(SAMPLE_RATE, 24);
  file.writeUInt32LE(SAMPLE_RATE * BYTES_PER_SAMPLE, 28);
  file.writeUInt16LE(BYTES_PER_SAMPLE, 32);
  file.writeUInt16LE(8 * BYTES_PER_SAMPLE, 34);
  file.write('data', 36);
  file.writeUInt32LE(size, 40);
  // All systems that the application runs on are little-endian, as the file is.
  const data = new Int16Array(file.buffer, HEADER_BYTES);
  for (let index = 0; index < samples.length; index += 1) {
    const value = Math.round((samples[index] ?? 0) * FULL_SCALE);
    if (!Number.isFinite(value)) throw voiceFailure('audio');
    data[index] = Math.max(-FULL_SCALE, Math.min(FULL_SCALE - 1, value));
  }
  return file;
}
