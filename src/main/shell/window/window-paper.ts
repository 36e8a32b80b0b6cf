import { join } from 'node:path';
import { readSmallFile, writeSmallFile } from '../small-file.ts';

const WINDOW_COLOR = /^#(?:[\da-f]{6}|[\da-f]{8})$/i;

export const isWindowColor = (color: unknown): color is string =>
  typeof color === 'string' && WINDOW_COLOR.test(color);

export interface WindowPaper {
  /** The colour behind the page, when the application was last used. */
  last(): string | undefined;
  keep(color: string): void;
}

/**
 * Remembers what stands behind the main window's page: the next window shows it from its first frame
 * on, long before the page can tell which theme the user has chosen.
 */
export function createWindowPaper(dataDir: string): WindowPaper {
  const path = join(dataDir, 'window-paper.json');
  const stored = readSmallFile(path);
  let last = isWindowColor(stored) ? stored : undefined;
  return {
    last: () => last,
    keep(color) {
      if (color === last) return;
      last = color;
      writeSmallFile(path, color);
    },
  };
}
