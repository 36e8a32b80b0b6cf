import { isUtf8 } from 'node:buffer';
import { detect } from 'chardet';

/** Git looks for a zero in as many bytes. */
const PROBE_BYTES = 8000;
/** Telling one encoding from another takes long, and gets no better with more. */
const TELLING_BYTES = 64 * 1024;

/** The text of a file in any common encoding, as the agent reads it; nothing for binary content. */
export function decodeText(bytes: Buffer): string | undefined {
  const as = (encoding: string, fatal = false) =>
    new TextDecoder(encoding, { fatal }).decode(bytes);
  const mark = bytes.toString('latin1', 0, 2);
  if (mark === '\xff\xfe') return as('utf-16le');
  if (mark === '\xfe\xff') return as('utf-16be');
  if (bytes.subarray(0, PROBE_BYTES).includes(0)) return undefined;
  if (isUtf8(bytes)) return as('utf-8');
  // The text around the first letter beyond ASCII shows the encoding best.
  const first = bytes.findIndex((byte) => byte > 127);
  const start = Math.max(0, first - TELLING_BYTES / 2);
  const guess = detect(bytes.subarray(start, start + TELLING_BYTES)) ?? '';
  try {
    return as(guess, true);
  } catch {
    // Of a few words, the guess is often wrong.
    return as('latin1');
  }
}
