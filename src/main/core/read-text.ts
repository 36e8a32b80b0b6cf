/**
 * The body of an answer as text, cut off as soon as it is longer than it may be. That fails with
 * what `tooLong` makes.
 */
export async function readText(
  response: Response,
  maxBytes: number,
  tooLong = () => new Error('The answer is too long'),
): Promise<string> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.byteLength;
    if (size > maxBytes) throw tooLong();
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString('utf8');
}
