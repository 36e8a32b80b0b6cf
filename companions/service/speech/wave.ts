const HEADER_BYTES = 44;
const SAMPLE_RATE = 16_000;
const BYTES_PER_SECOND = 2 * SAMPLE_RATE;
/** Of 32,768. */
const QUIET = 100;

/** Format, channels, samples and bytes a second, bytes of a sample, and its bits. */
const HEADER = [
  [20, 2, 1],
  [22, 2, 1],
  [24, 4, SAMPLE_RATE],
  [28, 4, BYTES_PER_SECOND],
  [32, 2, 2],
  [34, 2, 16],
] as const;

/** Nothing for a file that is not what the real service is sent. */
export function readWave(file: Uint8Array): { seconds: number; isSilent: boolean } | undefined {
  const bytes = Buffer.from(file.buffer, file.byteOffset, file.byteLength);
  const size = bytes.length - HEADER_BYTES;
  if (size <= 0 || bytes.toString('latin1', 0, 4) !== 'RIFF') return undefined;
  if (bytes.toString('latin1', 8, 16) !== 'WAVEfmt ') return undefined;
  const isRight = HEADER.every(([at, length, value]) => bytes.readUIntLE(at, length) === value);
  if (!isRight || bytes.readUInt32LE(4) !== size + 36) return undefined;
  if (bytes.toString('latin1', 36, 40) !== 'data' || bytes.readUInt32LE(40) !== size) {
    return undefined;
  }
  let isSilent = true;
  for (let at = HEADER_BYTES; isSilent && at + 1 < bytes.length; at += 2) {
    isSilent = Math.abs(bytes.readInt16LE(at)) < QUIET;
  }
  return { seconds: size / BYTES_PER_SECOND, isSilent };
}
