// The contents of dist/: the sources that they were built from, and the time for which replaced
// pieces stay.
import { createHash, randomUUID } from 'node:crypto';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { mkdir, readdir, rename, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { projectRoot } from './runtime.mjs';

const DIST = join(projectRoot, 'dist');
const STAMP = 'built.json';
const DRAFT = '.draft';

const SOURCES = ['src', 'companions', 'resources', 'scripts'];
const KEPT_MS = 3 * 24 * 60 * 60 * 1000;

/**
 * Changes with every source and with the kind of build. Names, sizes and times tell: to read all
 * sources would take as long as the start.
 */
export function fingerprint(kind) {
  const hash = createHash('sha256').update(kind);
  for (const file of ['package.json', 'package-lock.json']) {
    hash.update(readFileSync(join(projectRoot, file)));
  }
  for (const folder of SOURCES) {
    const entries = readdirSync(join(projectRoot, folder), {
      recursive: true,
      withFileTypes: true,
    });
    for (const entry of entries) {
      if (!entry.isFile() || /\.test\.tsx?$/.test(entry.name)) continue;
      const path = join(entry.parentPath, entry.name);
      const { size, mtimeMs } = statSync(path);
      hash.update(`${path} ${size} ${mtimeMs}\n`);
    }
  }
  return hash.digest('hex');
}

function lastBuild(folder) {
  try {
    return JSON.parse(readFileSync(join(folder, STAMP), 'utf8'));
  } catch (error) {
    if (error.code !== 'ENOENT') throw error;
    return { began: 0 };
  }
}

/** True when dist/ is made of these sources. */
export const isBuilt = (sources) => lastBuild(DIST).sources === sources;

/**
 * Lays the files of a build into dist/. Windows and programs may be running, and still fetch pieces
 * of the build that they began with: so each file changes at once, and replaced pieces stay a while.
 * Others may build at the same time.
 */
export async function save(sources, build, folder = DIST) {
  const began = Date.now();
  const files = await build();
  const former = lastBuild(folder);
  await rm(join(folder, STAMP), { force: true });
  await Promise.all(files.map(replace));
  await tidy(folder, new Set(files.map(({ path }) => path)), { began, formerBegan: former.began });
  await replace({ path: join(folder, STAMP), contents: JSON.stringify({ sources, began }) });
}

async function replace({ path, contents }) {
  await mkdir(dirname(path), { recursive: true });
  const draft = `${path}.${randomUUID()}${DRAFT}`;
  await writeFile(draft, contents);
  await rename(draft, path);
}

/** From this build on, the time of a piece that it has replaced tells since when it is one. */
async function tidy(folder, current, { began, formerBegan }) {
  const replaced = new Date(began - 1000);
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    if (!entry.isFile() || current.has(path)) continue;
    await tidyFile(path).catch((error) => {
      // Others have moved or deleted it.
      if (error.code !== 'ENOENT') throw error;
    });
  }

  async function tidyFile(path) {
    const { mtimeMs } = await stat(path);
    const isPiece = !path.endsWith(DRAFT);
    // Only who develops looks at source maps, and they are the largest.
    if (path.endsWith('.map')) await rm(path);
    else if (isPiece && mtimeMs >= formerBegan) await utimes(path, replaced, replaced);
    else if (mtimeMs < began - KEPT_MS) await rm(path);
  }
}
