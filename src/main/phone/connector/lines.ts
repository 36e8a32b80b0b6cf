const LINE_FEED = 10;

/** Gathers the pieces of a stream into lines. Each call answers the lines that have become whole. */
export function createLineReader(maxBytes: number): (chunk: Buffer) => Iterable<string> {
  let pieces: Buffer[] = [];
  let length = 0;

  return function* read(chunk) {
    let rest = chunk;
    while (rest.length > 0) {
      const end = rest.indexOf(LINE_FEED);
      const piece = end < 0 ? rest : rest.subarray(0, end);
      length += piece.length;
      if (length > maxBytes) throw new Error('The line is too long');
      pieces.push(piece);
      if (end < 0) return;
      const line = Buffer.concat(pieces).toString('utf8');
      pieces = [];
      length = 0;
      rest = rest.subarray(end + 1);
      yield line;
    }
  };
}
