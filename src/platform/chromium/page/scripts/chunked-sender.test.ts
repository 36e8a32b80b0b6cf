/*
 * Joins a sender directly to a reader and checks that messages arrive complete and in order,
 * whatever their size. The second test steps a patient sender by hand.
 */
import { expect, it, vi } from 'vitest';
import { createChunkedSender, createChunkReader } from './chunked-sender.ts';

// In the text of the last message, unit 262143 is the first half of a pair, so that piece ends one
// unit early.
it.each([
  { name: 'small messages', messages: ['one', 'two', 'three'] },
  {
    name: 'more than fit together',
    messages: Array.from({ length: 3_000 }, (_, i) => `item ${i}`),
  },
  { name: 'one that has to be cut', messages: ['before', 'x'.repeat(3_000_000), 'after'] },
  {
    name: 'pairs of code units at every cut',
    messages: ['😀'.repeat(300_000), 'a😀'.repeat(99_999)],
  },
])('brings $name over whole and in order', async ({ messages }) => {
  const arrived: string[] = [];
  const sizes: number[] = [];
  const read = createChunkReader((text) => arrived.push(...JSON.parse(text)));
  const sender = createChunkedSender(
    (piece) => {
      sizes.push(piece.length);
      // The protocol encodes each piece, which breaks half a character.
      read(new TextDecoder().decode(new TextEncoder().encode(piece)));
    },
    (next) => setImmediate(next),
  );
  for (const message of messages) sender.post(JSON.stringify(message));
  await vi.waitFor(() => expect(arrived.length).toBeGreaterThanOrEqual(messages.length));
  expect(arrived).toEqual(messages);
  // The one extra unit is the mark, "=" or "+", before each piece.
  expect(Math.max(...sizes)).toBeLessThanOrEqual(256 * 1024 + 1);
});

it('keeps what comes while the other side is busy, and sends it in one go', async () => {
  const texts: string[] = [];
  const read = createChunkReader((text) => texts.push(text));
  let take = () => {};
  // Holds the sender's next step until the test calls it, as a busy receiver would.
  const wait = (next: () => void) => {
    take = next;
  };
  const sender = createChunkedSender(read, wait, true);
  sender.post('1');
  await Promise.resolve();
  for (const message of ['2', '3', '4']) {
    sender.post(message);
    await Promise.resolve();
  }
  expect(texts).toEqual(['[1]']);
  take();
  expect(texts).toEqual(['[1]', '[2,3,4]']);
  // Finds nothing left and makes the sender idle; without this call, "5" would only be queued.
  take();
  sender.post('5');
  await Promise.resolve();
  expect(texts.at(-1)).toBe('[5]');
});
