/*
 * Checks the clipboard history over a clock moved by hand: folding, age, length and which pasted
 * files it takes. The newest entry comes first, so the expectations read backwards.
 */
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { createClipboardHistory } from './history.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

function bench() {
  const clock = { now: 0 };
  const history = createClipboardHistory(() => clock.now);
  const texts = () =>
    history.getHistory().map((entry) => (entry.type === 'text' ? entry.text : ''));
  return { ...history, clock, texts };
}

it('folds what comes twice in a row into one, and forgets in time', () => {
  const { recordText, texts, clock, getHistory } = bench();
  for (const text of ['a', 'b', 'b', 'a', '', 'a', 'x'.repeat(102_401)]) {
    clock.now += DAY_MS;
    recordText(text);
  }
  // The empty text and the one of 102401 characters are not listed, yet the empty one still parts
  // the two `a` around it.
  expect(texts()).toEqual(['a', 'a', 'b', 'a']);
  // The folded `b` has the time of its second coming, day 3.
  expect(getHistory()[2]?.capturedAt).toBe(new Date(3 * DAY_MS).toISOString());
  // Now day 32: the `a` of day 1 is 31 days old and gone, the `b` of day 3 is 29 days old and
  // stays.
  clock.now += 25 * DAY_MS;
  expect(texts()).toEqual(['a', 'a', 'b']);
  for (let count = 0; count <= 500; count++) recordText(`${count}`);
  expect(texts()).toHaveLength(500);
  // 501 texts were added, so `0` has dropped out.
  expect(texts()[499]).toBe('1');
});

it('keeps the pictures of a paste that can be shown', () => {
  const { recordPastedClipboardFiles, getHistory } = bench();
  const icon = readFileSync('resources/icons/icon_1024.png');
  const huge = Uint8Array.from(icon);
  // Bytes 16 to 19 of a PNG hold its width. `huge` is a copy, so `icon` stays as it was.
  new DataView(huge.buffer).setUint32(16, 100_000);
  recordPastedClipboardFiles([
    { name: 'a.PNG', data: icon },
    { name: 'b.png', data: huge },
    { mimeType: 'image/png', data: Buffer.from('no picture') },
    { name: 'c.pdf', mimeType: 'application/pdf', data: icon },
    { name: 'd.txt', mimeType: 'text/plain', data: Buffer.from('long text'), recordHistory: true },
  ]);
  expect(getHistory()).toMatchObject([
    { type: 'text', text: 'long text' },
    { type: 'image', format: 'png', width: 1024, height: 1024 },
  ]);
});
