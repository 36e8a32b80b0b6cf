import type { Dirent } from 'node:fs';
import { opendir, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import process from 'node:process';
import { setImmediate as nextTask } from 'node:timers/promises';
import { pathIsWithin } from '#node/files';
import { fsGlobTest, isDeniedFsPath, normalizeFsPath, type PluginFsRule } from '#shared/plugins';
import { withoutEnd } from '#shared/values';
import { denied, invalid, notFound } from '../api-error.ts';
import { placeIn } from './roots.ts';

/** One row of a listing. Folders have neither size nor time. */
export interface FsListEntry {
  name: string;
  /** Below the root, with "/" between the names. */
  path: string;
  isDirectory: boolean;
  size?: number;
  mtimeMs?: number;
}

/** A folder that a plugin looks through, with the rule for what it may see. */
export interface VisibleFolder {
  root: string;
  rule: PluginFsRule;
  isProtected(place: string): boolean;
  signal: AbortSignal;
}

const MAX_LIST_ENTRIES = 1000;
const MAX_GLOB_MATCHES = 500;
const MAX_PATTERN_LENGTH = 1024;

/** Large, and of no interest to anybody. */
const GLOB_SKIP_DIRS: ReadonlySet<string> = new Set([
  '.git',
  'node_modules',
  '.venv',
  '__pycache__',
]);

const SLICE_MS = 8;

/** Lets the process see to everything else, when it has gone without that for a while. */
function createBreath(signal: AbortSignal): () => Promise<void> {
  let start = performance.now();
  return async () => {
    signal.throwIfAborted();
    if (performance.now() - start < SLICE_MS) return;
    await nextTask();
    start = performance.now();
  };
}

/** The entries of a folder, of which there can be millions. None for one that can't be read. */
async function* entriesOf(folder: string): AsyncGenerator<Dirent> {
  try {
    yield* await opendir(folder, { bufferSize: 256 });
  } catch {
    // Gone, or closed to this user.
  }
}

/** Whether a file may be seen: by its path as it is reached, and as it is behind all links. */
function createSight({ root, rule, isProtected }: VisibleFolder) {
  const scope = rule.scope.map((glob) => fsGlobTest(glob, process.platform));
  return {
    isHidden: (path: string, full: string) =>
      isDeniedFsPath(path) || isDeniedFsPath(placeIn(root, full).rel) || isProtected(full),
    isInScope: (path: string) =>
      rule.root === 'userSelected' || scope.some((isMatch) => isMatch(path)),
  };
}

const below = (folder: string, name: string) => (folder ? `${folder}/${name}` : name);

/**
 * The first names of a folder in their order. Of a folder with very many, only as many are kept as
 * anybody will see.
 */
async function firstNames(
  folder: string,
  isOfInterest: (entry: Dirent) => boolean,
  signal: AbortSignal,
): Promise<string[]> {
  const breathe = createBreath(signal);
  const names: string[] = [];
  for await (const entry of entriesOf(folder)) {
    await breathe();
    if (!isOfInterest(entry)) continue;
    names.push(entry.name);
    if (names.length >= 8 * MAX_LIST_ENTRIES) names.sort().splice(2 * MAX_LIST_ENTRIES);
  }
  return names.sort();
}

/** Lists a folder, as far as the plugin may know it. Never asks the user. */
export async function listFolder(visible: VisibleFolder, given: string): Promise<FsListEntry[]> {
  const { isProtected, signal } = visible;
  const path = withoutEnd(normalizeFsPath(given), '/');
  if (path.split('/').includes('..')) throw invalid('path must stay inside the root');

  const cannotList = () => notFound(`cannot list ${path || '.'}`);
  const root = await realpath(visible.root).catch(() => undefined);
  const folder = root && (await realpath(join(root, path)).catch(() => undefined));
  if (!root || !folder) throw cannotList();
  if (isProtected(folder)) throw denied('path is protected');
  if (!pathIsWithin(root, folder)) throw invalid('path must stay inside the root');
  if (!(await stat(folder)).isDirectory()) throw cannotList();
  await (await opendir(folder).catch(() => Promise.reject(cannotList()))).close();

  const { isHidden, isInScope } = createSight({ ...visible, root });
  const names = await firstNames(
    folder,
    (entry) => {
      const entryPath = below(path, entry.name);
      if (isDeniedFsPath(entryPath)) return false;
      return entry.isFile() ? isInScope(entryPath) : !GLOB_SKIP_DIRS.has(entry.name);
    },
    signal,
  );

  const rows: FsListEntry[] = [];
  for (const name of names) {
    if (rows.length === MAX_LIST_ENTRIES) break;
    signal.throwIfAborted();
    const entryPath = below(path, name);
    const full = await realpath(join(folder, name)).catch(() => undefined);
    if (!full || !pathIsWithin(root, full) || isHidden(entryPath, full)) continue;
    const found = await stat(full).catch(() => undefined);
    if (found?.isDirectory()) rows.push({ name, path: entryPath, isDirectory: true });
    else if (found?.isFile() && isInScope(entryPath)) {
      const { size, mtimeMs } = found;
      rows.push({ name, path: entryPath, isDirectory: false, size, mtimeMs });
    }
  }
  return rows;
}

interface Folder {
  /** As it is reached from the root. */
  path: string;
  /** The real path, with all links followed. */
  full: string;
  isBehindLink: boolean;
}

/**
 * The files below the root whose path matches. Never asks the user. Each folder is walked once by
 * itself, and once more behind the first link to it, so links can't make the way endless.
 */
export async function findFiles(visible: VisibleFolder, pattern: string): Promise<string[]> {
  if (pattern.length > MAX_PATTERN_LENGTH) throw invalid('the pattern is too long');
  const { isProtected, signal } = visible;
  const root = await realpath(visible.root).catch(() => undefined);
  if (!root || isProtected(root)) return [];

  const { isHidden, isInScope } = createSight({ ...visible, root });
  const isMatch = fsGlobTest(pattern, process.platform);
  const breathe = createBreath(signal);
  const matches: string[] = [];
  const reachedByLink = new Set<string>();
  const ahead: Folder[] = [{ path: '', full: root, isBehindLink: false }];

  /** The target of a link, unless that lies outside. */
  async function follow(full: string) {
    const target = await realpath(full).catch(() => undefined);
    if (!target || !pathIsWithin(root as string, target)) return undefined;
    const found = await stat(target).catch(() => undefined);
    return found && { target, isFolder: found.isDirectory(), isFile: found.isFile() };
  }

  for (let folder = ahead.pop(); folder; folder = ahead.pop()) {
    const { isBehindLink } = folder;
    if (isBehindLink && reachedByLink.has(folder.full)) continue;
    if (isBehindLink) reachedByLink.add(folder.full);
    const inside: Folder[] = [];

    for await (const entry of entriesOf(folder.full)) {
      await breathe();
      const path = below(folder.path, entry.name);
      const full = join(folder.full, entry.name);
      const isPlain = entry.isFile() || entry.isDirectory();
      const link = isPlain ? undefined : await follow(full);
      const place = link?.target ?? full;

      if (entry.isDirectory() || link?.isFolder) {
        if (GLOB_SKIP_DIRS.has(entry.name) || isProtected(place)) continue;
        inside.push({ path, full: place, isBehindLink: isBehindLink || link !== undefined });
      } else if (entry.isFile() || link?.isFile) {
        if (!isMatch(path) || isHidden(path, place) || !isInScope(path)) continue;
        matches.push(path);
        if (matches.length === MAX_GLOB_MATCHES) return matches;
      }
    }
    // In the order in which they were met.
    for (const next of inside.reverse()) ahead.push(next);
  }
  return matches;
}
