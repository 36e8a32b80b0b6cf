/*
 * Writes chunks into a real stream and checks which lines and errors the reader hands out, up to
 * its byte limit and its closing.
 */
import { PassThrough } from 'node:stream';
import { describe, expect, it } from 'vitest';
import { MAX_NDJSON_FRAME_BYTES, type NdjsonFrameError, readNdjsonLines } from './lines.ts';

async function read(chunks: (string | Buffer)[], maxFrameBytes?: number, ended = true) {
  const input = new PassThrough();
  const lines: string[] = [];
  const errors: NdjsonFrameError[] = [];
  readNdjsonLines(input, (line) => lines.push(line), {
    maxFrameBytes,
    onError: (error) => errors.push(error),
  });
  for (const chunk of chunks) {
    input.write(chunk);
    // Gives the stream a turn to hand over this chunk before the next is written, so that the
    // reader meets the cuts where the case puts them.
    await new Promise(setImmediate);
  }
  // Destroying the stream brings "close" without "end", so the reader drops the line that it still
  // holds.
  if (ended) input.end();
  else input.destroy();
  await new Promise(setImmediate);
  return { lines, errors };
}

describe('lines of a child process', () => {
  it.each([
    { name: 'several in a chunk', chunks: ['a\nb\n\nc\n'], lines: ['a', 'b', '', 'c'] },
    {
      name: 'one carriage return goes',
      chunks: ['a\r\nb\r\r\nc\rd\n'],
      lines: ['a', 'b\r', 'c\rd'],
    },
    { name: 'a last line without a newline', chunks: ['a\nb'], lines: ['a', 'b'] },
    {
      name: 'a character cut in two',
      chunks: [Buffer.from([0xc3]), Buffer.from([0xa4, 0x0a])],
      lines: ['ä'],
    },
  ])('$name', async ({ chunks, lines }) => {
    expect((await read(chunks)).lines).toEqual(lines);
  });

  it('drops the partial line of a stream that only closes', async () => {
    expect((await read(['a\nb'], undefined, false)).lines).toEqual(['a']);
  });

  it('joins a long line from thousands of pieces', async () => {
    // Passes the block size of 1024 twice: two joined blocks and 952 loose pieces make up the
    // line.
    const { lines } = await read([...Array.from({ length: 3000 }, () => 'xy'), '\n']);
    expect(lines).toEqual(['xy'.repeat(3000)]);
  });

  it('counts bytes, not characters, toward the limit', async () => {
    expect((await read(['😀ä\n'], 6)).lines).toEqual(['😀ä']);
    // 4 + 2 + 2 bytes make 8, one over the limit, though the text has a length of 4. The reader
    // has closed before it gets to "never".
    const { lines, errors } = await read(['ok\n😀ää\nnever\n'], 7);
    expect(lines).toEqual(['ok']);
    expect(errors[0]).toMatchObject({
      code: 'NDJSON_FRAME_TOO_LARGE',
      frameBytes: 8,
      limitBytes: 7,
    });
  });

  it('stops in the middle of a chunk when it is closed', async () => {
    const input = new PassThrough();
    const lines: string[] = [];
    // The callback can use `reader`, since the stream delivers its data after this call has
    // returned.
    const reader = readNdjsonLines(input, (line) => {
      lines.push(line);
      reader.close();
    });
    input.end('a\nb\n');
    await new Promise(setImmediate);
    expect(lines).toEqual(['a']);
  });

  it.each([0, 1.5, MAX_NDJSON_FRAME_BYTES + 1])('refuses the limit %s', (maxFrameBytes) => {
    expect(() => readNdjsonLines(new PassThrough(), () => {}, { maxFrameBytes })).toThrow(
      'Invalid NDJSON frame limit',
    );
  });
});
