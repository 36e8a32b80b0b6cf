import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import process from 'node:process';
import type { Rectangle } from '#platform';

const CACHE_MS = 700;
const TIMEOUT_MS = 800;

/** "x,y,width,height" as a rectangle. */
function parseBounds(text: string): Rectangle | undefined {
  const [x = Number.NaN, y = Number.NaN, width = Number.NaN, height = Number.NaN, ...more] = text
    .trim()
    .split(',')
    .map(Number);
  const bounds = { x, y, width, height };
  return more.length === 0 && Object.values(bounds).every(Number.isFinite) ? bounds : undefined;
}

/** Tells where the system really shows the main window. */
export interface BoundsProbe {
  /** Nothing when the program found no window, or failed. */
  read(): Rectangle | undefined;
  /** The next read asks the program again. */
  forget(): void;
}

/**
 * An outside program that is given this process's id and prints the bounds of its window. Nothing
 * where none is installed, which is the rule.
 */
export function createBoundsProbe(program: string | undefined): BoundsProbe | undefined {
  if (!program || !existsSync(program)) return undefined;
  let last: { at: number; bounds: Rectangle | undefined } | undefined;
  const ask = () => {
    try {
      const options = { encoding: 'utf8', timeout: TIMEOUT_MS } as const;
      return parseBounds(execFileSync(program, [String(process.pid)], options));
    } catch {
      return undefined;
    }
  };
  return {
    read() {
      if (!last || Date.now() - last.at >= CACHE_MS) last = { at: Date.now(), bounds: ask() };
      return last.bounds;
    },
    forget() {
      last = undefined;
    },
  };
}
