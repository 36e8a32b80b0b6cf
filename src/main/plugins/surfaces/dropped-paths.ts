import { resolve } from 'node:path';

const DROPPED_PATH_TTL_MS = 30_000;
const MAX_PATHS_AT_ONCE = 32;

/** The files that were dropped onto one page, each of which it may register once. */
export function createDroppedPaths(now: () => number = Date.now) {
  const expiry = new Map<string, number>();
  return {
    add(paths: readonly string[]): void {
      for (const path of paths.slice(0, MAX_PATHS_AT_ONCE)) {
        if (path) expiry.set(resolve(path), now() + DROPPED_PATH_TTL_MS);
      }
    },
    /** The path when it was dropped a moment ago. It is not the next time. */
    take(path: unknown): string | undefined {
      for (const [known, end] of expiry) if (end <= now()) expiry.delete(known);
      if (typeof path !== 'string' || path === '') return undefined;
      const wanted = resolve(path);
      return expiry.delete(wanted) ? wanted : undefined;
    },
  };
}
