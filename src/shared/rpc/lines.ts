/** The longest line that a child process may send, in UTF-8 bytes: default and ceiling. */
export const MAX_NDJSON_FRAME_BYTES = 128 * 1024 * 1024;

/** The longest request line to host-core, in UTF-8 bytes with its newline. */
export const MAX_HOST_STDIN_LINE_BYTES = 64 * 1024 * 1024;

/** Pieces of one line that are held before they are joined. */
const PIECES_PER_BLOCK = 1024;

export class NdjsonFrameError extends Error {
  override readonly name = 'NdjsonFrameError';
  readonly code: 'NDJSON_FRAME_TOO_LARGE' | 'NDJSON_DECODE_FAILED';
  readonly frameBytes: number;
  readonly limitBytes: number;

  constructor(code: NdjsonFrameError['code'], frameBytes: number, limitBytes: number) {
    super(`${code}: frame >= ${frameBytes} bytes; limit ${limitBytes} bytes`);
    this.code = code;
    this.frameBytes = frameBytes;
    this.limitBytes = limitBytes;
  }
}

/** As much of a readable stream as the reader needs. */
export interface LineSource {
  setEncoding(encoding: 'utf8'): unknown;
  on(event: string, listener: (chunk: string) => void): unknown;
  off(event: string, listener: (chunk: string) => void): unknown;
}

export interface LineReaderOptions {
  maxFrameBytes?: number;
  /** Told once, after the reader has closed. Without it the error is thrown at the stream. */
  onError?: (error: NdjsonFrameError) => void;
}

/** UTF-8 bytes of `text`, or a count above `room` as soon as it is passed. */
function utf8Bytes(text: string, room: number): number {
  let bytes = 0;
  for (let index = 0; index < text.length && bytes <= room; index += 1) {
    const unit = text.charCodeAt(index);
    if (unit < 0x80) bytes += 1;
    else if (unit < 0x800) bytes += 2;
    else if (unit >= 0xd800 && unit < 0xdc00 && isLowSurrogate(text.charCodeAt(index + 1))) {
      bytes += 4;
      index += 1;
    } else bytes += 3;
  }
  return bytes;
}

const isLowSurrogate = (unit: number) => unit >= 0xdc00 && unit < 0xe000;

/**
 * Hands every line of a stream to `onLine`, without its newline and one carriage return before it.
 * A last line without a newline counts when the stream ends, and is dropped when it only closes.
 * A line over the limit ends the reading for good.
 */
export function readNdjsonLines(
  input: LineSource,
  onLine: (line: string) => void,
  { maxFrameBytes = MAX_NDJSON_FRAME_BYTES, onError }: LineReaderOptions = {},
): { close(): void } {
  if (
    !Number.isInteger(maxFrameBytes) ||
    maxFrameBytes < 1 ||
    maxFrameBytes > MAX_NDJSON_FRAME_BYTES
  ) {
    throw new RangeError('Invalid NDJSON frame limit');
  }

  let closed = false;
  let pieces: string[] = [];
  let blocks: string[] = [];
  let bytes = 0;

  const close = () => {
    if (closed) return;
    closed = true;
    input.off('data', read);
    input.off('end', end);
    input.off('close', close);
    pieces = [];
    blocks = [];
  };

  const fail = (code: NdjsonFrameError['code']) => {
    const error = new NdjsonFrameError(code, bytes, maxFrameBytes);
    close();
    if (!onError) throw error;
    onError(error);
  };

  const join = (parts: string[]): string | undefined => {
    try {
      return parts.join('');
    } catch {
      fail('NDJSON_DECODE_FAILED');
      return undefined;
    }
  };

  /** False once the reader has failed. */
  const append = (piece: string): boolean => {
    const room = maxFrameBytes - bytes;
    bytes += piece.length > room ? piece.length : utf8Bytes(piece, room);
    if (bytes > maxFrameBytes) {
      fail('NDJSON_FRAME_TOO_LARGE');
      return false;
    }
    if (piece) pieces.push(piece);
    if (pieces.length === PIECES_PER_BLOCK) {
      const block = join(pieces);
      if (block === undefined) return false;
      blocks.push(block);
      pieces = [];
    }
    return true;
  };

  const emit = () => {
    const line = join([...blocks, ...pieces]);
    if (line === undefined) return;
    pieces = [];
    blocks = [];
    bytes = 0;
    onLine(line.endsWith('\r') ? line.slice(0, -1) : line);
  };

  function read(chunk: string) {
    let from = 0;
    for (;;) {
      const newline = chunk.indexOf('\n', from);
      if (newline < 0) break;
      if (append(chunk.slice(from, newline))) emit();
      if (closed) return;
      from = newline + 1;
    }
    if (from < chunk.length) append(chunk.slice(from));
  }

  function end() {
    if (bytes > 0) emit();
    close();
  }

  input.setEncoding('utf8');
  input.on('data', read);
  input.on('end', end);
  input.on('close', close);
  return { close };
}
