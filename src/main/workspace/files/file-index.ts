import type { Dirent, Stats } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { dirname } from 'node:path/posix';
import type { WorkspaceFileIndex } from '#shared/ipc';
import { runGit } from '../git/run-git.ts';
import { isIgnoredName } from './ignored-names.ts';

type Entry = WorkspaceFileIndex['entries'][number];

const FS_INDEX_MAX_ENTRIES = 8000;
const CACHE_TTL_MS = 15_000;
/** An index is used for so many times as long as it took to read. */
const FRESH_PER_READING = 20;
const GIT_TIMEOUT_MS = 4000;
const MAX_GIT_BUFFER = 32 * 1024 * 1024;

/** The direct contents of one folder. */
interface Folder {
  /** With the slash behind it; empty for the project itself. */
  prefix: string;
  folders: string[];
  files: string[];
}

/** Gathers the files of a project, and with them the folders that lead to them. */
class Collector {
  /** By how deep they lie. */
  readonly #levels: Folder[][] = [];
  /** Nothing for a folder that nobody looks into. */
  readonly #known = new Map<string, Folder | undefined>();
  /** Files come folder by folder. */
  #latest: Folder | undefined = this.#open('', 0);
  count = 0;

  #open(prefix: string, depth: number): Folder {
    const folder = { prefix, folders: [], files: [] };
    this.#levels[depth] ??= [];
    this.#levels[depth].push(folder);
    this.#known.set(prefix, folder);
    return folder;
  }

  #folderOf(prefix: string): Folder | undefined {
    if (this.#known.has(prefix)) return this.#known.get(prefix);
    const path = prefix.slice(0, -1);
    const nameStart = path.lastIndexOf('/') + 1;
    const parent = this.#folderOf(path.slice(0, nameStart));
    if (!parent || isIgnoredName(path.slice(nameStart))) {
      this.#known.set(prefix, undefined);
      return undefined;
    }
    parent.folders.push(path);
    this.count += 1;
    return this.#open(prefix, path.split('/').length);
  }

  /** False for a folder that nobody looks into. */
  addFolder(path: string): boolean {
    return this.#folderOf(`${path}/`) !== undefined;
  }

  addFile(path: string): void {
    // A repository of its own, which git does not look into.
    if (path.endsWith('/')) {
      this.#folderOf(path);
      return;
    }
    const nameStart = path.lastIndexOf('/') + 1;
    const isBeside =
      this.#latest?.prefix.length === nameStart && path.startsWith(this.#latest.prefix);
    if (!isBeside) this.#latest = this.#folderOf(path.slice(0, nameStart));
    if (!this.#latest || isIgnoredName(path.slice(nameStart))) return;
    this.#latest.files.push(path);
    this.count += 1;
  }

  /** Builds the index with the topmost entries first; those that no longer fit lie deepest. */
  index(): WorkspaceFileIndex {
    const { compare } = new Intl.Collator();
    const entries: Entry[] = [];
    for (const level of this.#levels) {
      const room = FS_INDEX_MAX_ENTRIES - entries.length;
      const found: Entry[] = [];
      // Of too many, only the first folders are looked at more closely.
      for (const { folders, files } of level.sort((a, b) => compare(a.prefix, b.prefix))) {
        if (found.length >= room) break;
        for (const path of folders) found.push({ path, kind: 'dir' });
        for (const path of files) found.push({ path, kind: 'file' });
      }
      found.sort((left, right) => compare(left.path, right.path));
      entries.push(...found.slice(0, room));
    }
    return { entries, truncated: this.count > FS_INDEX_MAX_ENTRIES };
  }
}

/** The files that git tracks or would track; nothing where it can't tell. */
async function gitListFiles(root: string): Promise<Collector | undefined> {
  const collector = new Collector();
  let unfinished: Buffer[] = [];
  const { code, isCut } = await runGit(root, ['ls-files', '-co', '--exclude-standard', '-z'], {
    timeoutMs: GIT_TIMEOUT_MS,
    maxBytes: MAX_GIT_BUFFER,
    // Read while git is still looking, so that hardly anything is left to do afterwards.
    onOutput(piece) {
      const end = piece.lastIndexOf(0);
      if (end < 0) {
        unfinished.push(piece);
        return;
      }
      const paths = Buffer.concat([...unfinished, piece.subarray(0, end)]).toString('utf8');
      unfinished = [piece.subarray(end + 1)];
      for (const path of paths.split('\0')) collector.addFile(path);
    },
  });
  return code === 0 && !isCut ? collector : undefined;
}

/**
 * The name of a file as people and models write it. macOS keeps letters and their marks apart in many
 * names, and finds the file by both.
 */
const writtenName = ({ name }: Dirent) => (process.platform === 'darwin' ? name.normalize() : name);

/** Walks through a folder from the top down, until `budget` things were found. */
async function walkFiles(root: string, budget: number): Promise<Collector> {
  const collector = new Collector();
  const waiting = [''];
  for (const folder of waiting) {
    const found = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
    for (const entry of found) {
      const name = writtenName(entry);
      const path = folder ? `${folder}/${name}` : name;
      if (entry.isDirectory() && collector.addFolder(path)) waiting.push(path);
      else if (entry.isFile()) collector.addFile(path);
      if (collector.count >= budget) return collector;
    }
  }
  return collector;
}

/** The files below a folder that is no project, such as a session's own. */
export async function walkRootFiles(root: string, budget: number): Promise<string[]> {
  const { entries } = (await walkFiles(root, budget)).index();
  return entries.flatMap(({ path, kind }) => (kind === 'file' ? path : []));
}

/**
 * Git goes on listing files that were deleted, until that is committed, and lists a repository within
 * the project like a file.
 */
async function asOnDisk(
  root: string,
  { entries, truncated }: WorkspaceFileIndex,
): Promise<WorkspaceFileIndex> {
  const parents = new Set(entries.map(({ path }) => dirname(path)));
  const found = new Map<string, Dirent | Stats>();
  const look = async (parent: string) => {
    const there = await readdir(join(root, parent), { withFileTypes: true }).catch(() => []);
    for (const one of there) found.set(parent === '.' ? one.name : `${parent}/${one.name}`, one);
  };
  await Promise.all([...parents].map(look));
  const asItIs = async ({ path }: Entry): Promise<Entry[]> => {
    // Some systems know a file by other letters as well.
    const there = found.get(path) ?? (await lstat(join(root, path)).catch(() => undefined));
    return there ? [{ path, kind: there.isDirectory() ? 'dir' : 'file' }] : [];
  };
  return { entries: (await Promise.all(entries.map(asItIs))).flat(), truncated };
}

async function buildIndex(root: string): Promise<WorkspaceFileIndex> {
  const known = await gitListFiles(root);
  if (known) return asOnDisk(root, known.index());
  return (await walkFiles(root, FS_INDEX_MAX_ENTRIES + 1)).index();
}

const known = new Map<string, { until: number; index: WorkspaceFileIndex }>();
const underWay = new Map<string, Promise<WorkspaceFileIndex>>();

/**
 * The files and folders that a prompt can mention. The list of a large project may be a quarter of
 * a minute old; in a small one, files that the agent has just written are found at once.
 */
export function getWorkspaceFileIndex(root: string): Promise<WorkspaceFileIndex> {
  const latest = known.get(root);
  if (latest && performance.now() < latest.until) return Promise.resolve(latest.index);
  const begin = performance.now();
  const building =
    underWay.get(root) ??
    buildIndex(root)
      .then((index) => {
        const end = performance.now();
        const freshMs = Math.min(CACHE_TTL_MS, (end - begin) * FRESH_PER_READING);
        known.set(root, { until: end + freshMs, index });
        return index;
      })
      .finally(() => underWay.delete(root));
  underWay.set(root, building);
  return building;
}
