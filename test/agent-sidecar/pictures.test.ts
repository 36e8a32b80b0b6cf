/*
 * Attaches a large PNG, a turned photo, a bitmap and a broken picture to a prompt, and examines
 * the image URLs that reach the scripted model. A second prompt without attachments shows whether
 * the earlier pictures go out again unchanged. Those that can be read are then decoded and judged
 * by their size and two corner pixels.
 */
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { record, recordsOf } from '#shared/values';
import { says } from '#test/scripted-model';
import { type SidecarUnderTest, startSidecar } from '#test/sidecar';

let sidecar: SidecarUnderTest;
beforeAll(async () => {
  sidecar = await startSidecar();
});
afterAll(() => sidecar.stop());

/** How a camera that was turned clockwise marks its pictures. */
const TURNED = Buffer.from(
  'ffe10022457869660000' + '4d4d002a00000008' + '0001' + '011200030000000100060000' + '00000000',
  'hex',
);

/** A green pixel, of a type that no model knows. */
const BITMAP = Buffer.from(
  '424d3a000000000000003600000028000000010000000100000001001800000000000400000000000000000000000000000000000000' +
    '00ff0000',
  'hex',
);

it('shows large and strange pictures in a form that models take, upright and on white, which stays the same', async () => {
  const canvas = createCanvas(3000, 1000);
  const drawing = canvas.getContext('2d');
  // Only the left tenth is painted. The rest stays transparent in the PNG, which is how the white
  // ground can be told, and turns black in the JPEG.
  drawing.fillStyle = 'red';
  drawing.fillRect(0, 0, 300, 1000);
  const png = await canvas.encode('png');
  const jpeg = await canvas.encode('jpeg');
  // A JPEG begins with a marker of two bytes; the note about the turn has to come right after it.
  const photo = Buffer.concat([jpeg.subarray(0, 2), TURNED, jpeg.subarray(2)]);
  const image = (mimeType: string, bytes: Buffer) => ({
    kind: 'image' as const,
    name: 'a',
    path: 'a',
    size: bytes.length,
    mimeType,
    data: bytes.toString('base64'),
  });
  // Nothing but zeros, so no picture can be read from it; it is expected to go out just as it
  // came.
  const broken = Buffer.alloc(400_000);
  const attachments = [
    image('image/png', png),
    image('image/jpeg', photo),
    image('image/bmp', BITMAP),
    image('image/png', broken),
  ];
  sidecar.model.script(says('Seen.'), says('Still there.'));
  for (const turnId of ['first', 'second']) {
    const more = { content: 'Look', turnId, userMessageId: turnId };
    const shown = turnId === 'first' ? attachments : [];
    await sidecar.call('agent.prompt', { ...sidecar.launch(), ...more, attachments: shown });
    await sidecar.ended(turnId);
  }
  const [first = [], second] = sidecar.model.calls.map(({ body }) => {
    const [, prompt] = recordsOf(body.messages);
    return recordsOf(prompt?.content).map((part) => String(record(part.image_url)?.url));
  });
  expect(second).toEqual(first);
  // The first part is the text of the prompt, which has no image URL.
  const urls = first.slice(1);
  expect(urls[3]).toBe(`data:image/png;base64,${broken.toString('base64')}`);
  const seen = await Promise.all(
    urls.slice(0, 3).map(async (url) => {
      const picture = await loadImage(url);
      const { width, height } = picture;
      const context = createCanvas(width, height).getContext('2d');
      context.drawImage(picture, 0, 0);
      // Reduces each colour to on or off, so that small losses from compression don't matter.
      const at = (x: number, y: number) =>
        [...context.getImageData(x, y, 1, 1).data.subarray(0, 3)].map((value) => value > 128);
      return { width, height, first: at(0, 0), last: at(width - 1, height - 1) };
    }),
  );
  const [red, white, black] = [
    [true, false, false],
    [true, true, true],
    [false, false, false],
  ];
  const green = [false, true, false];
  // 3000 × 1000 shrinks to 1600 × 533. The photo comes out upright as 533 × 1600, its red left
  // edge now on top, so the first pixel is red in both.
  expect(seen).toEqual([
    { width: 1600, height: 533, first: red, last: white },
    { width: 533, height: 1600, first: red, last: black },
    { width: 1, height: 1, first: green, last: green },
  ]);
});
