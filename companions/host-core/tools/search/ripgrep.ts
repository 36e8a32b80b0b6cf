import { spawn } from 'node:child_process';
import { relative, resolve, sep } from 'node:path';
import process from 'node:process';
import { CodedError } from '#shared/errors';
import { readNdjsonLines } from '#shared/rpc';
import type { Place } from '../files/places.ts';
import type { ToolSession } from '../ports.ts';
import { findEndlessIgnoreFile } from './endless-files.ts';

/** A search that takes longer is no help to anyone. */
const SEARCH_TIMEOUT_MS = 30_000;

/** Most searches have ended by then. One that hasn't may be stuck, and take ever more memory. */
const SUSPICIOUS_MS = 1000;

const MAX_ERROR_CHARS = 2000;

/** More files than any project has: somebody searches a whole disk. */
const MAX_LISTED_FILES = 500_000;

/** All files of a project but those that its .gitignore names and the version control's own. */
const SCOPE = ['--hidden', '--no-require-git', '--path-separator=/', '--glob=!.git'];

/** A folder to search, and the folders below it that stay out of it. */
type Searched = Pick<Place, 'path' | 'hidden'>;

const scopeIn = ({ path, hidden }: Searched) => [
  ...SCOPE,
  ...hidden.map((folder) => {
    const below = relative(path, folder).split(sep).join('/');
    return `--glob=!/${below.replace(/[\\*?[\]{}]/g, '\\$&')}`;
  }),
];

/** The program comes in a package for each system; on a system without one there is no search. */
async function findProgram(): Promise<string> {
  try {
    return (await import('@vscode/ripgrep')).rgPath;
  } catch {
    throw new CodedError('UNSUPPORTED', 'Searching files is not available on this system.');
  }
}

/**
 * Runs a search in a process of its own, so that no pattern and no folder can hold up this one.
 * `onLine` takes the output line by line and ends the search by answering false. What can't be
 * read on the way is left out; the search fails only when it has found nothing at all.
 */
export async function search(
  folder: string,
  args: readonly string[],
  onLine: (line: string) => boolean,
  signal: AbortSignal,
): Promise<void> {
  const program = await findProgram();
  signal.throwIfAborted();
  const child = spawn(program, ['--no-config', '--color=never', ...args], {
    cwd: folder,
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
  });
  const stop = () => child.kill('SIGKILL');
  const timeout = setTimeout(stop, SEARCH_TIMEOUT_MS);
  signal.addEventListener('abort', stop);
  const ended = new AbortController();
  let endless: string | undefined;
  const suspicion = setTimeout(async () => {
    endless = await findEndlessIgnoreFile(folder, ended.signal);
    if (endless) stop();
  }, SUSPICIOUS_MS);

  let errors = '';
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    if (errors.length < MAX_ERROR_CHARS) errors += text;
  });
  let found = false;
  let enough = false;
  const lines = readNdjsonLines(
    child.stdout,
    (line) => {
      found = true;
      if (onLine(line)) return;
      enough = true;
      lines.close();
      child.stdout.resume();
      stop();
    },
    { onError: stop },
  );

  try {
    const { code, killed } = await new Promise<{ code: number | null; killed: boolean }>(
      (resolve, reject) => {
        child.once('error', reject);
        child.once('close', (exitCode, name) => resolve({ code: exitCode, killed: name !== null }));
      },
    );
    signal.throwIfAborted();
    if (killed && endless) {
      throw new CodedError(
        'UNSUPPORTED',
        `Nothing can be searched here as long as ${endless} is no regular file.`,
      );
    }
    if (killed && !enough) {
      throw new CodedError(
        'TOOL_TIMEOUT',
        `The search was ended after ${SEARCH_TIMEOUT_MS / 1000} seconds. Search a smaller folder.`,
      );
    }
    if (code === 2 && !found) {
      // The program recommends options that the tool does not have.
      const reason = errors.replace(/^Consider enabling .*/ms, '').trim();
      throw new CodedError('INVALID_ARGUMENT', reason || 'The search failed.');
    }
    if (Number(code) > 2) {
      throw new CodedError('TOOL_FAILED', `The search program does not work here (${code}).`);
    }
  } finally {
    clearTimeout(timeout);
    clearTimeout(suspicion);
    ended.abort();
    signal.removeEventListener('abort', stop);
  }
}

/** Every file below a folder that is not ignored, by its path from there. */
async function listFiles(folder: Searched, args: readonly string[], signal: AbortSignal) {
  const files = new Set<string>();
  const add = (line: string) => files.add(line).size <= MAX_LISTED_FILES;
  await search(folder.path, ['--files', ...args, ...scopeIn(folder)], add, signal);
  if (files.size <= MAX_LISTED_FILES) return files;
  throw new CodedError('LIMIT_EXCEEDED', 'There are too many files. Search a smaller folder.');
}

/** Paths as they are compared: Windows knows two slashes, macOS two ways to write letters such as "ü". */
function comparable(path: string): string {
  if (process.platform === 'win32') return path.replaceAll('\\', '/');
  return process.platform === 'darwin' ? path.normalize() : path;
}

/** The search compares letter by letter, so it gets a pattern in each way in which names are written. */
function globArguments(glob: string): string[] {
  const isMac = process.platform === 'darwin';
  const patterns = isMac ? new Set([glob.normalize('NFC'), glob.normalize('NFD')]) : [glob];
  return [...patterns].map((pattern) => `--glob=${pattern}`);
}

/** Models also write patterns with the path of the folder before them. */
export function patternWithin(
  { path, label }: Pick<Place, 'path' | 'label'>,
  { projectPath }: Pick<ToolSession, 'projectPath'>,
  glob: string,
): string {
  const pattern = comparable(glob);
  // The user may know the project by the path of a link.
  const folders = [path, ...(projectPath ? [resolve(projectPath, label)] : [])];
  for (const folder of folders) {
    const start = comparable(folder);
    if (pattern.startsWith(`${start}/`)) return pattern.slice(start.length);
  }
  return pattern;
}

/**
 * The arguments that narrow a search to a pattern of file names, and the test that its results
 * must pass: named by a pattern, a file counts even when .gitignore names it too.
 */
export async function scopeOf(
  folder: Searched,
  glob: string | undefined,
  signal: AbortSignal,
): Promise<{ args: string[]; includes(file: string): boolean }> {
  const scope = scopeIn(folder);
  if (!glob) return { args: scope, includes: () => true };
  const files = await listFiles(folder, [], signal);
  return { args: [...globArguments(glob), ...scope], includes: (file) => files.has(file) };
}

/** The files below a folder whose paths fit a pattern, in order. */
export async function findFiles(folder: Searched, glob: string, signal: AbortSignal) {
  const [fitting, all] = await Promise.all([
    listFiles(folder, globArguments(glob), signal),
    listFiles(folder, [], signal),
  ]);
  return [...fitting].filter((file) => all.has(file)).sort();
}
