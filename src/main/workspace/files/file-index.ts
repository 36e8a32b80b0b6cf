import { spawn } from 'node:child_process';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { WorkspaceFileIndex } from '#shared/ipc';
import { isIgnoredName } from './ignored-names.ts';

type Entry = WorkspaceFileIndex['entries'][number];

const MAX_ENTRIES = 8000;
const FRESH_MS = 15_000;
const GIT_TIMEOUT_MS = 4000;
const MAX_GIT_OUTPUT = 32 * 1024 * 1024;

const depthOf = (path: string) => {
  let depth = 0;
  for (let at = path.indexOf('/'); at >= 0; at = path.indexOf('/', at + 1)) depth += 1;
  return depth;
};

/** The first of many texts, in the order of their language, without bringing all into order. */
function firstOf(entries: readonly Entry[], count: number): Entry[] {
  const { compare } = new Intl.Collator();
  const inOrder = (left: Entry, right: Entry) => compare(left.path, right.path);
  let first: Entry[] = [];
  for (let from = 0; from < entries.length; from += count) {
    const next = entries.slice(from, from + count);
    const last = first.length === count ? first.at(-1) : undefined;
    const better = last ? next.filter((entry) => inOrder(entry, last) < 0) : next;
    first = [...first, ...better].sort(inOrder).slice(0, count);
  }
  return first;
}

/** Gathers the files of a project, and with them the folders that lead to them. */
class Collector {
  /** By how deep they lie. */
  readonly #levels: Entry[][] = [];
  readonly #folders = new Map<string, boolean>();
  count = 0;

  #add(entry: Entry): void {
    const depth = depthOf(entry.path);
    while (this.#levels.length <= depth) this.#levels.push([]);
    this.#levels[depth]?.push(entry);
    this.count += 1;
  }

  /** False for a folder that nobody looks into. */
  addFolder(path: string): boolean {
    const known = this.#folders.get(path);
    if (known !== undefined) return known;
    const nameStart = path.lastIndexOf('/') + 1;
    const isShown =
      !isIgnoredName(path.slice(nameStart)) &&
      (nameStart === 0 || this.addFolder(path.slice(0, nameStart - 1)));
    this.#folders.set(path, isShown);
    if (isShown) this.#add({ path, kind: 'dir' });
    return isShown;
  }

  addFile(path: string): void {
    const nameStart = path.lastIndexOf('/') + 1;
    if (isIgnoredName(path.slice(nameStart))) return;
    if (nameStart > 0 && !this.addFolder(path.slice(0, nameStart - 1))) return;
    this.#add({ path, kind: 'file' });
  }

  /** What lies on top comes first, and whatever is left out lies deepest. */
  index(): WorkspaceFileIndex {
    const entries: Entry[] = [];
    for (const level of this.#levels) {
      const room = MAX_ENTRIES - entries.length;
      if (room > 0) entries.push(...firstOf(level, Math.min(room, level.length || 1)));
    }
    return { entries, truncated: this.count > MAX_ENTRIES };
  }
}

/** The files that git tracks or would track; nothing where it can't tell. */
function collectFromGit(root: string): Promise<Collector | undefined> {
  // A project's own settings could name a program to run there.
  const args = ['-c', 'core.fsmonitor=false', 'ls-files', '-co', '--exclude-standard', '-z'];
  return new Promise((resolve) => {
    const git = spawn('git', args, {
      cwd: root,
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: GIT_TIMEOUT_MS,
      windowsHide: true,
    });
    const collector = new Collector();
    let size = 0;
    let rest = '';
    git.stdout.setEncoding('utf8');
    // Read while git is still looking, so that hardly anything is left to do afterwards.
    git.stdout.on('data', (text: string) => {
      size += text.length;
      if (size > MAX_GIT_OUTPUT) git.kill();
      const paths = (rest + text).split('\0');
      rest = paths.pop() ?? '';
      for (const path of paths) collector.addFile(path);
    });
    git.on('error', () => resolve(undefined));
    git.on('close', (code) => resolve(code === 0 ? collector : undefined));
  });
}

/** Walks through a folder from the top down, until `budget` things were found. */
async function collectByWalking(root: string, budget: number): Promise<Collector> {
  const collector = new Collector();
  const waiting = [''];
  for (const folder of waiting) {
    const found = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
    for (const entry of found) {
      const path = folder ? `${folder}/${entry.name}` : entry.name;
      if (entry.isDirectory() && collector.addFolder(path)) waiting.push(path);
      else if (entry.isFile()) collector.addFile(path);
      if (collector.count >= budget) return collector;
    }
  }
  return collector;
}

/** The files below a folder that is no project, such as a session's own. */
export async function walkRootFiles(root: string, budget: number): Promise<string[]> {
  const { entries } = (await collectByWalking(root, budget)).index();
  return entries.flatMap(({ path, kind }) => (kind === 'file' ? path : []));
}

async function buildIndex(root: string): Promise<WorkspaceFileIndex> {
  const collector = (await collectFromGit(root)) ?? (await collectByWalking(root, MAX_ENTRIES + 1));
  return collector.index();
}

const known = new Map<string, { at: number; index: WorkspaceFileIndex }>();
const underWay = new Map<string, Promise<WorkspaceFileIndex>>();

/** What of a folder can be mentioned in a prompt. It may be a quarter of a minute old. */
export function getWorkspaceFileIndex(root: string): Promise<WorkspaceFileIndex> {
  const latest = known.get(root);
  if (latest && Date.now() - latest.at < FRESH_MS) return Promise.resolve(latest.index);
  const building =
    underWay.get(root) ??
    buildIndex(root)
      .then((index) => {
        known.set(root, { at: Date.now(), index });
        return index;
      })
      .finally(() => underWay.delete(root));
  underWay.set(root, building);
  return building;
}
