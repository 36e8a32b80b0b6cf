import { existsSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { performance } from 'node:perf_hooks';
import { readRegularFile } from '#node/files';
import { type IgnoreRule, ignoreRules } from './ignore-rules.ts';

/** Largest size of all ignore files that count for one folder. */
const MAX_BYTES = 128 * 1024;

/** A folder may have any number of entries, and everybody waits for this. */
const MATCH_TIMEOUT_MS = 500;

interface Level {
  base: string;
  rules: IgnoreRule[];
}

/** The rules of the folder first, then those above it, up to the top of the repository. */
async function rulesFor(folder: string): Promise<Level[]> {
  const levels: Level[] = [];
  let left = MAX_BYTES;
  for (let base = folder; ; base = dirname(base)) {
    const file = await readRegularFile(join(base, '.gitignore'), left).catch(() => undefined);
    if (file) {
      left -= file.bytes.length;
      levels.push({ base, rules: ignoreRules(file.bytes.toString()) });
    }
    if (base === dirname(base) || existsSync(join(base, '.git'))) return levels;
  }
}

function isIgnored(path: string, isFolder: boolean, levels: readonly Level[]): boolean {
  for (const { base, rules } of levels) {
    const way = relative(base, path).split(sep);
    if (way[0] === '' || way[0] === '..') continue;
    const rule = rules.findLast((each) => each.fits(way, isFolder));
    // The nearest file that speaks of the path decides.
    if (rule) return rule.ignores;
  }
  return false;
}

/**
 * A test for the entries of one folder (folders end in a slash) against the .gitignore files there
 * and above. In a folder that is ignored itself, nothing is. What would take too long counts as not
 * ignored.
 */
export async function ignoredIn(folder: string): Promise<(entry: string) => boolean> {
  const levels = await rulesFor(folder);
  const end = performance.now() + MATCH_TIMEOUT_MS;
  const isIgnoredInTime = (path: string, isFolder: boolean) =>
    performance.now() < end && isIgnored(path, isFolder, levels);

  const top = levels.at(-1)?.base ?? folder;
  for (let above = folder; above !== top; above = dirname(above)) {
    if (isIgnoredInTime(above, true)) return () => false;
  }
  return (entry) => isIgnoredInTime(join(folder, entry), entry.endsWith('/'));
}
