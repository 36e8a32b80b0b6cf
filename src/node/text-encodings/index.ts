import { Buffer, isUtf8 } from 'node:buffer';
import { detect } from 'chardet';
import iconv from 'iconv-lite';

export interface Encoding {
  name: string;
  /** The mark at the file's beginning; empty for most files. */
  mark: Buffer;
}

/** Git looks for a zero in as many bytes, too. */
const SNIFFED_BYTES = 8000;

/** Telling one encoding from another takes long, and gets no better with more. */
const TELLING_BYTES = 64 * 1024;

const UTF_8: Encoding = { name: 'utf8', mark: Buffer.alloc(0) };

const MARKED_ENCODINGS: Encoding[] = [
  { name: 'utf8', mark: Buffer.from([0xef, 0xbb, 0xbf]) },
  { name: 'utf-16le', mark: Buffer.from([0xff, 0xfe]) },
  { name: 'utf-16be', mark: Buffer.from([0xfe, 0xff]) },
];

const decode = (bytes: Buffer, { name, mark }: Encoding) =>
  iconv.decode(bytes.subarray(mark.length), name, { stripBOM: false });

const encode = (text: string, { name, mark }: Encoding) =>
  Buffer.concat([mark, iconv.encode(text, name)]);

/** The text around the first letter beyond ASCII, which shows the encoding best. */
function tellingPart(bytes: Buffer): Buffer {
  const first = bytes.findIndex((byte) => byte > 127);
  const start = Math.max(0, first - TELLING_BYTES / 2);
  return bytes.subarray(start, start + TELLING_BYTES);
}

/** The encodings that a text may have, the likeliest first; none for binary content. */
function* encodingsOf(bytes: Buffer): Generator<Encoding> {
  yield* MARKED_ENCODINGS.filter(({ mark }) => bytes.subarray(0, mark.length).equals(mark));
  if (bytes.subarray(0, SNIFFED_BYTES).includes(0)) return;
  if (isUtf8(bytes)) yield UTF_8;
  const guess = detect(tellingPart(bytes));
  if (guess && iconv.encodingExists(guess)) yield { name: guess, mark: UTF_8.mark };
  yield { name: 'latin1', mark: UTF_8.mark };
}

/** A text in any common encoding, or nothing for binary content. Written back, it is the same. */
export function decodeText(bytes: Buffer): { text: string; encoding: Encoding } | undefined {
  for (const encoding of encodingsOf(bytes)) {
    const text = decode(bytes, encoding);
    if (encode(text, encoding).equals(bytes)) return { text, encoding };
  }
  return undefined;
}

/** The bytes of a text in an encoding; nothing when that lacks some of its characters. */
export function encodeText(text: string, encoding: Encoding = UTF_8): Buffer | undefined {
  const bytes = encode(text, encoding);
  return encoding.name === UTF_8.name || decode(bytes, encoding) === text ? bytes : undefined;
}
