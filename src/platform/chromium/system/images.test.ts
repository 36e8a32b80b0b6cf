/*
 * Checks decoding, scaling and sizes of images by building small PNG files in memory and reading
 * the results back with pngjs.
 */
import { PNG } from 'pngjs';
import { expect, it } from 'vitest';
import { createImages } from './images.ts';

const images = createImages();

/**
 * Takes one [red, green, blue, alpha] list per pixel, row by row from the top; there must be width
 * × height of them.
 */
function png(width: number, height: number, pixels: number[][]): Buffer {
  const picture = new PNG({ width, height });
  picture.data = Buffer.from(pixels.flat());
  return PNG.sync.write(picture);
}

// The four cases are a missing file, a file that is no PNG, no bytes, and a PNG cut off after its
// header.
it('answers an empty image for what it cannot read', () => {
  for (const image of [
    images.fromFile('/no/such/file.png'),
    images.fromFile(import.meta.filename),
    images.fromPng(Buffer.alloc(0)),
    images.fromPng(png(2, 2, Array(4).fill([1, 2, 3, 255])).subarray(0, 40)),
  ]) {
    expect(image.isEmpty).toBe(true);
    expect(image.resize({ width: 16, height: 16 }).isEmpty).toBe(true);
    expect(image.toPng()).toHaveLength(0);
  }
});

it('scales without borrowing colour from transparent pixels', () => {
  const red = [255, 0, 0, 255];
  const hiddenGreen = [0, 255, 0, 0];
  const small = images
    .fromPng(png(2, 2, [red, hiddenGreen, red, hiddenGreen]))
    .resize({ width: 1, height: 1 });
  // Two opaque and two transparent pixels have a mean alpha of 510 / 4 = 127.5, rounded to 128.
  // Green has weight 0, so red stays 255.
  expect([...PNG.sync.read(small.toPng()).data]).toEqual([255, 0, 0, 128]);
  const large = images.fromPng(png(1, 1, [red])).resize({ width: 3, height: 2 });
  expect([...PNG.sync.read(large.toPng()).data]).toEqual(Array(6).fill(red).flat());
});

it('counts its size in points of the screen', () => {
  const sharp = images.fromPng(png(4, 4, Array(16).fill([9, 9, 9, 255])), 2);
  expect(sharp.size).toEqual({ width: 2, height: 2 });
  // One point at scale factor 2 is two pixels wide.
  expect(PNG.sync.read(sharp.resize({ width: 1, height: 1 }).toPng()).width).toBe(2);
});
