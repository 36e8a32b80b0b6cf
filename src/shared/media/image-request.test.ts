/*
 * Checks that a request becomes one entry per image with trimmed texts, and that requests outside
 * the limits are refused with INVALID_ARGUMENT and an exact message.
 */
import { expect, it } from 'vitest';
import { imageGenerationItems } from './index.ts';

it('makes one entry for every image', () => {
  // An item without a count makes one image, and null for images is read as no images.
  const items = [
    { prompt: ' a fox ', count: 2 },
    { prompt: 'an owl', images: [' ./owl.png '] },
    { prompt: 'a hare', images: null },
  ];
  expect(imageGenerationItems({ items })).toEqual([
    { prompt: 'a fox' },
    { prompt: 'a fox' },
    { prompt: 'an owl', images: ['./owl.png'] },
    { prompt: 'a hare' },
  ]);
});

const prompt = 'a fox';

// A bare array counts as a request without items, and a count in text form is not converted. In
// the last case each item is within its own limit; only the sum of 6 + 6 = 12 breaks the one for
// the batch.
it.each([
  [undefined, 'items are required'],
  [[{ prompt }], 'items are required'],
  [{ items: [] }, 'items must contain 1–10 entries'],
  [{ items: Array(11).fill({ prompt }) }, 'items must contain 1–10 entries'],
  [{ items: ['a fox'] }, 'invalid image item'],
  [{ items: [{ prompt: ' ' }] }, 'prompt must contain 1–32000 characters'],
  [{ items: [{ prompt: 'x'.repeat(32_001) }] }, 'prompt must contain 1–32000 characters'],
  [{ items: [{ prompt, count: 0 }] }, 'count must be an integer from 1 to 10'],
  [{ items: [{ prompt, count: '2' }] }, 'count must be an integer from 1 to 10'],
  [{ items: [{ prompt, images: [''] }] }, 'images must contain at most 4 local image paths'],
  [
    { items: [{ prompt, images: Array(5).fill('a.png') }] },
    'images must contain at most 4 local image paths',
  ],
  [{ items: Array(2).fill({ prompt, count: 6 }) }, 'at most 10 images may be generated per batch'],
])('refuses a request (%#): %2$s', (request, message) => {
  expect(() => imageGenerationItems(request)).toThrow(
    expect.objectContaining({ errorCode: 'INVALID_ARGUMENT', message }),
  );
});
