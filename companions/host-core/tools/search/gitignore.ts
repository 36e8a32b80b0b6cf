import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import ignore, { type Ignore } from 'ignore';

/**
 * A test for the entries of one folder (folders end in a slash) against the .gitignore files there
 * and above, up to the top of the repository. In a folder that is ignored itself, nothing is.
 */
export async function ignoredIn(folder: string): Promise<(entry: string) => boolean> {
  const levels: { base: string; rules: Ignore }[] = [];
  for (let base = folder; ; base = dirname(base)) {
    const text = await readFile(join(base, '.gitignore'), 'utf8').catch(() => '');
    levels.push({ base, rules: ignore().add(text) });
    if (base === dirname(base) || existsSync(join(base, '.git'))) break;
  }

  const isIgnored = (path: string, slash: string) => {
    for (const { base, rules } of levels) {
      const fromBase = relative(base, path).split(sep).join('/');
      if (!fromBase || fromBase.startsWith('../')) continue;
      const { ignored, unignored } = rules.test(fromBase + slash);
      // The nearest file that speaks of the path decides.
      if (ignored || unignored) return ignored;
    }
    return false;
  };

  if (isIgnored(folder, '/')) return () => false;
  return (entry) => isIgnored(join(folder, entry), entry.endsWith('/') ? '/' : '');
}
