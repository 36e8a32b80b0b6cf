/*
 * Finds the skill documents that an imported package declares under wexa.skills and returns them
 * as sorted paths below the package. Each entry is first checked as text, then resolved and passed
 * to assertImportedPackagePath before it is read. Files are taken as they are, while folders are
 * searched recursively. All entries share one set of results and one count of folders, so the
 * limits hold for the whole package.
 */
import { existsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join, posix, relative, resolve, sep, win32 } from 'node:path';
import { fileExists } from '../packages/files.ts';
import { readPackage } from './entries.ts';
import { assertImportedPackagePath, refuse } from './package-paths.ts';

const MAX_SKILLS = 32;
const MAX_FOLDERS = 256;
const DOCUMENT = 'SKILL.md';

export interface ImportedPackageSkills {
  /** Their documents below the package, with "/" between the names. */
  skills: string[];
  /** True when the package declares no extensions: its index is something else then. */
  skillsOnly: boolean;
}

function requireRelative(path: unknown): string {
  if (typeof path !== 'string' || !path.trim()) {
    throw refuse('wexa.skills entries must be nonempty paths');
  }
  const isOutside = posix.isAbsolute(path) || win32.isAbsolute(path);
  // Both path styles are checked on each platform, so C:\x is refused on Linux as well. Only a
  // whole .. segment counts: a/../b is refused, a..b is not.
  if (isOutside || path.split(/[\\/]/).includes('..')) {
    throw refuse('wexa.skills paths must be relative to the selected package');
  }
  return path.replaceAll('\\', '/');
}

/** The skills that a package declares: documents, or folders with some. */
export async function discoverImportedPackageSkills(
  folder: string,
): Promise<ImportedPackageSkills> {
  const { skills: declared, extensions } = (await readPackage(folder)).wexa;
  if (declared === undefined) return { skills: [], skillsOnly: false };
  if (!Array.isArray(declared) || declared.length > MAX_SKILLS) {
    throw refuse(
      `wexa.skills must be an array of at most ${MAX_SKILLS} relative files or directories`,
    );
  }
  if (extensions !== undefined && !Array.isArray(extensions)) {
    throw refuse('wexa.extensions must be an array when importing a skill package');
  }

  // A set, so a document reached through two entries, such as docs and docs/a.md, is listed and
  // counted once.
  const found = new Set<string>();
  let folders = 0;
  const add = (path: string) => {
    found.add(relative(folder, path).split(sep).join('/'));
    if (found.size > MAX_SKILLS) {
      throw refuse(`a package can import at most ${MAX_SKILLS} skills`);
    }
  };

  /** Documents count in the folder that was declared; below it, only folders that are a skill. */
  async function look(path: string, isDeclared: boolean): Promise<void> {
    folders += 1;
    if (folders > MAX_FOLDERS) {
      throw refuse(`wexa.skills directory scan exceeds ${MAX_FOLDERS} directories`);
    }
    const document = join(path, DOCUMENT);
    if (await fileExists(document)) {
      await assertImportedPackagePath(folder, document);
      // A folder with its own SKILL.md is one skill, and nothing below it is searched.
      return add(document);
    }
    for (const name of (await readdir(path)).sort()) {
      if (name.startsWith('.') || name === 'node_modules') continue;
      const inner = join(path, name);
      await assertImportedPackagePath(folder, inner);
      // With docs declared and no SKILL.md in it, docs/a.md counts, but docs/more/a.md does not;
      // docs/more counts only through a SKILL.md in it or further down.
      if ((await stat(inner)).isDirectory()) await look(inner, false);
      else if (isDeclared && name.endsWith('.md')) add(inner);
    }
  }

  for (const entry of declared) {
    const path = resolve(folder, requireRelative(entry));
    if (!existsSync(path)) throw refuse(`wexa.skills path does not exist: ${entry}`);
    await assertImportedPackagePath(folder, path);
    if ((await stat(path)).isDirectory()) await look(path, true);
    else if (path.endsWith('.md')) add(path);
    else throw refuse(`wexa.skills path must be a Markdown file or directory: ${entry}`);
  }
  // An empty extensions array counts as none, and a package in which no skill was found is never
  // skillsOnly.
  const skillsOnly = found.size > 0 && !extensions?.length;
  return { skills: [...found].sort(), skillsOnly };
}
