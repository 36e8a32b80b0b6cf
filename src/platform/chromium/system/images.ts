import { readFileSync } from 'node:fs';
import { PNG } from 'pngjs';
import type { Images, ShellImage, Size } from '#platform';

/** Red, green, blue and alpha, a byte each, row by row from the top. */
export interface Pixels extends Size {
  data: Buffer;
}

export interface DecodedImage extends ShellImage {
  readonly pixels: Pixels;
  /** Pixels of the picture for one of the screen. */
  readonly scaleFactor: number;
  readonly isTemplate: boolean;
  resize(size: Size): DecodedImage;
  asTemplate(): DecodedImage;
}

const NOTHING: Pixels = { width: 0, height: 0, data: Buffer.alloc(0) };

/**
 * Each new pixel is the mean of the area that it covers, weighted by opacity: transparent pixels
 * lend no colour to the edge of a picture.
 */
function scaled(source: Pixels, width: number, height: number): Pixels {
  const data = Buffer.alloc(width * height * 4);
  for (let y = 0; y < height; y++) {
    const rows = covered(y, height, source.height);
    for (let x = 0; x < width; x++) {
      const columns = covered(x, width, source.width);
      let [red, green, blue, opacity, area] = [0, 0, 0, 0, 0];
      for (const [row, tall] of rows) {
        for (const [column, wide] of columns) {
          const at = (row * source.width + column) * 4;
          const weight = tall * wide;
          const part = weight * source.data.readUInt8(at + 3);
          red += part * source.data.readUInt8(at);
          green += part * source.data.readUInt8(at + 1);
          blue += part * source.data.readUInt8(at + 2);
          opacity += part;
          area += weight;
        }
      }
      const divisor = opacity || 1;
      const pixel = [red / divisor, green / divisor, blue / divisor, opacity / area];
      data.set(pixel.map(Math.round), (y * width + x) * 4);
    }
  }
  return { width, height, data };
}

/** The source pixels under one target pixel, with the part of each that it covers. */
function covered(index: number, target: number, source: number): [number, number][] {
  const from = (index * source) / target;
  const to = ((index + 1) * source) / target;
  const pixels: [number, number][] = [];
  for (let at = Math.floor(from); at < to && at < source; at++) {
    pixels.push([at, Math.min(at + 1, to) - Math.max(at, from)]);
  }
  return pixels;
}

function image(pixels: Pixels, scaleFactor = 1, isTemplate = false): DecodedImage {
  const isEmpty = pixels.width === 0 || pixels.height === 0;
  return {
    pixels,
    scaleFactor,
    isTemplate,
    isEmpty,
    size: {
      width: Math.round(pixels.width / scaleFactor),
      height: Math.round(pixels.height / scaleFactor),
    },
    resize({ width, height }) {
      const columns = Math.round(width * scaleFactor);
      const rows = Math.round(height * scaleFactor);
      if (isEmpty || columns <= 0 || rows <= 0) return image(NOTHING, scaleFactor, isTemplate);
      return image(scaled(pixels, columns, rows), scaleFactor, isTemplate);
    },
    asTemplate: () => image(pixels, scaleFactor, true),
    toPng() {
      if (isEmpty) return Buffer.alloc(0);
      const png = new PNG({ width: pixels.width, height: pixels.height });
      png.data = pixels.data;
      return PNG.sync.write(png);
    },
  };
}

function decode(bytes: Buffer): Pixels {
  try {
    const { width, height, data } = PNG.sync.read(bytes);
    return { width, height, data };
  } catch {
    return NOTHING;
  }
}

/** The picture behind an image of this layer. */
export function decoded(shown: ShellImage): DecodedImage {
  return 'pixels' in shown ? (shown as DecodedImage) : image(decode(shown.toPng()));
}

export function createImages(): Images {
  return {
    fromFile(path, scaleFactor) {
      try {
        return image(decode(readFileSync(path)), scaleFactor);
      } catch {
        return image(NOTHING);
      }
    },
    fromPng: (bytes, scaleFactor) => image(decode(bytes), scaleFactor),
  };
}
