import { PNG } from 'pngjs';
import type { Rectangle } from '../../../contract/geometry.ts';

const HALF = 128;

/** The rectangles, from top to bottom, that together cover what is not see-through in a picture. */
export function opaqueParts(picture: Buffer): Rectangle[] {
  const { width, height, data } = PNG.sync.read(picture);
  const parts: Rectangle[] = [];
  /** Those that reach down to the row above. */
  let open = new Map<string, Rectangle>();
  for (let y = 0; y < height; y += 1) {
    const next = new Map<string, Rectangle>();
    for (let x = 0; x < width; x += 1) {
      const alphaAt = (column: number) => data[(y * width + column) * 4 + 3] ?? 0;
      if (alphaAt(x) < HALF) continue;
      const start = x;
      while (x < width && alphaAt(x) >= HALF) x += 1;
      const run = `${start}-${x}`;
      const part = open.get(run) ?? { x: start, y, width: x - start, height: 0 };
      if (part.height === 0) parts.push(part);
      part.height += 1;
      next.set(run, part);
    }
    open = next;
  }
  return parts;
}
