import { PNG } from 'pngjs';
import { formatTaskbarUnreadOverlayLabel } from './label.ts';

export const TASKBAR_UNREAD_OVERLAY_SIZE = 64;
const SIZE = TASKBAR_UNREAD_OVERLAY_SIZE;

interface Glyphs {
  width: number;
  height: number;
  /** Rows from the top; the highest bit is the leftmost pixel. */
  rows: Record<string, number[]>;
}

const SINGLE_GLYPHS: Glyphs = {
  width: 7,
  height: 9,
  rows: {
    0: [62, 99, 99, 99, 99, 99, 99, 99, 62],
    1: [56, 124, 24, 24, 24, 24, 24, 24, 127],
    2: [62, 99, 3, 6, 12, 24, 48, 96, 127],
    3: [62, 99, 3, 3, 30, 3, 3, 99, 62],
    4: [6, 14, 26, 50, 98, 127, 2, 2, 2],
    5: [127, 96, 96, 126, 3, 3, 3, 99, 62],
    6: [62, 99, 96, 96, 126, 99, 99, 99, 62],
    7: [127, 3, 2, 6, 12, 24, 24, 48, 48],
    8: [62, 99, 99, 99, 62, 99, 99, 99, 62],
    9: [62, 99, 99, 99, 63, 3, 3, 99, 62],
  },
};

const MULTI_GLYPHS: Glyphs = {
  width: 5,
  height: 7,
  rows: {
    0: [14, 17, 17, 17, 17, 17, 14],
    1: [4, 12, 4, 4, 4, 4, 14],
    2: [14, 17, 1, 6, 8, 16, 31],
    3: [14, 17, 1, 6, 1, 17, 14],
    4: [2, 6, 10, 18, 31, 2, 2],
    5: [31, 16, 30, 1, 1, 17, 14],
    6: [14, 16, 16, 30, 17, 17, 14],
    7: [31, 1, 2, 4, 8, 8, 8],
    8: [14, 17, 17, 14, 17, 17, 14],
    9: [14, 17, 17, 15, 1, 1, 14],
    '+': [0, 4, 4, 31, 4, 4, 0],
  },
};

interface Layout {
  glyphs: Glyphs;
  /** Side of one glyph pixel, in pixels of the badge. */
  scale: number;
  gap: number;
}

const widthOf = (label: string, { glyphs, scale, gap }: Layout) =>
  label.length * glyphs.width * scale + (label.length - 1) * gap;

/** The largest letters that fit. */
function layoutForLabel(label: string): Layout {
  if (label.length === 1) return { glyphs: SINGLE_GLYPHS, scale: 46 / 9, gap: 0 };
  for (let tenths = label.length === 2 ? 42 : 28; tenths >= 15; tenths -= 1) {
    const scale = tenths / 10;
    const gap = scale >= 3 ? 3 : Math.max(1, Math.floor(scale / 2));
    const layout = { glyphs: MULTI_GLYPHS, scale, gap };
    if (widthOf(label, layout) <= 0.82 * SIZE) return layout;
  }
  return { glyphs: MULTI_GLYPHS, scale: 1.5, gap: 1 };
}

/** How much of a pixel lies inside a shape whose edge is that far away: a soft edge of one pixel. */
const coverageFromSdf = (distance: number) => Math.min(1, Math.max(0, 0.5 + distance));

function paintBadgeShape(bitmap: Buffer): void {
  const radius = SIZE / 2;
  for (let y = 0; y < SIZE; y += 1) {
    for (let x = 0; x < SIZE; x += 1) {
      const distance = radius - Math.hypot(x + 0.5 - radius, y + 0.5 - radius);
      bitmap[(y * SIZE + x) * 4 + 3] = Math.round(coverageFromSdf(distance) * 255);
    }
  }
}

/** One pixel of a glyph, as a white square with soft edges. It never leaves the disc. */
function paintSoftBlock(bitmap: Buffer, left: number, top: number, cell: number): void {
  const inset = Math.min(0.35, 0.06 * cell);
  const half = cell / 2 - inset;
  const [middleX, middleY] = [left + cell / 2, top + cell / 2];
  const first = (middle: number) => Math.max(0, Math.floor(middle - half) - 1);
  const last = (middle: number) => Math.min(SIZE - 1, Math.ceil(middle + half) + 1);
  for (let y = first(middleY); y <= last(middleY); y += 1) {
    for (let x = first(middleX); x <= last(middleX); x += 1) {
      const outX = Math.abs(x + 0.5 - middleX) - half;
      const outY = Math.abs(y + 0.5 - middleY) - half;
      const distance =
        outX > 0 || outY > 0
          ? -Math.hypot(Math.max(0, outX), Math.max(0, outY))
          : -Math.max(outX, outY);
      const coverage = coverageFromSdf(distance);
      const at = (y * SIZE + x) * 4;
      if (coverage > 0 && bitmap[at + 3] !== 0) {
        bitmap.fill(Math.round(coverage * 255), at, at + 3);
      }
    }
  }
}

function paintLabel(bitmap: Buffer, label: string): void {
  const layout = layoutForLabel(label);
  const { glyphs, scale, gap } = layout;
  const top = (SIZE - glyphs.height * scale) / 2;
  let left = (SIZE - widthOf(label, layout)) / 2;
  for (const character of label) {
    for (const [y, row] of (glyphs.rows[character] ?? []).entries()) {
      for (let x = 0; x < glyphs.width; x += 1) {
        const isSet = (row >> (glyphs.width - 1 - x)) & 1;
        if (isSet) paintSoftBlock(bitmap, left + x * scale, top + y * scale, scale);
      }
    }
    left += glyphs.width * scale + gap;
  }
}

/** The badge as a PNG file, drawn without a page; nothing when there is nothing to show. */
export function buildTaskbarUnreadOverlayPng(count: number): Buffer | undefined {
  const label = formatTaskbarUnreadOverlayLabel(count);
  if (!label) return undefined;
  const png = new PNG({ width: SIZE, height: SIZE });
  png.data.fill(0);
  paintBadgeShape(png.data);
  paintLabel(png.data, label);
  return PNG.sync.write(png, { filterType: 0, deflateLevel: 9 });
}
