/**
 * The body of an answer, cut off as soon as it is longer than it may be. That fails with what
 * `tooLong` makes.
 */
export async function readBytes(
  response: Response,
  maxBytes: number,
  tooLong = () => new Error('The answer is too long'),
): Promise<Buffer<ArrayBuffer>> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.byteLength;
    if (size > maxBytes) throw tooLong();
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** The same as text. */
export async function readText(...answer: Parameters<typeof readBytes>): Promise<string> {
  return (await readBytes(...answer)).toString('utf8');
}
