import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { readProjectFile } from '#node/files';
import type { FileDiff, WorkspaceDiff, WorkspaceDiffRequest } from '#shared/ipc';
import {
  linesOf,
  MAX_PATCH_LENGTH,
  parseDiff,
  parseDiffSummary,
  parseStatusZ,
} from './file-patches.ts';
import { findRepository, type GitRunOptions, type Repository, runGit } from './run-git.ts';

/** Of more new files, a list has the names alone. */
const MAX_DIFF_FILES = 100;
/** The names of some ten thousand files, or settings. */
const MAX_LIST_BYTES = 1024 * 1024;
const MAX_DIFF_BYTES = 64 * 1024 * 1024;
const MAX_UNTRACKED_BYTES = 4 * 1024 * 1024;

const NO_REPOSITORY: WorkspaceDiff = { repo: false, clean: true, files: [] };

/** Inside of submodules other settings hold, which could start programs as well. */
const SUBMODULES = '--ignore-submodules=dirty';
const DIFF_ARGS = [
  '--no-color',
  '--no-ext-diff',
  '--no-textconv',
  '--submodule=short',
  '--src-prefix=a/',
  '--dst-prefix=b/',
  '-M',
  SUBMODULES,
];
const LINES = ['--unified=3'];
/** Much sooner read than thousands of patches. */
const SUMMARY = ['--raw', '--numstat', '-z'];

/**
 * The filter or hook to which a setting of a repository belongs. Large File Storage, which users
 * install for all repositories, has each name further programs.
 */
const ownerOf = (setting = '') =>
  setting.startsWith('lfs.extension.')
    ? 'filter.lfs'
    : /^((?:filter|hook)\..*)\.[^.]+$/s.exec(setting)?.[1];

/**
 * Settings that switch off the programs of a repository: git could read its files through them, or
 * start them when it has noted that the files are still the same. Those of the user's own settings
 * stay. Nothing where not all of them are known.
 */
async function withoutOwnPrograms(repository: Repository): Promise<GitRunOptions['config']> {
  const args = ['config', '--list', '-z', '--includes', '--show-scope', '--name-only'];
  const { code, isCut, stdout } = await runGit(repository, args, { maxBytes: MAX_LIST_BYTES });
  if (code !== 0 || isCut) return undefined;
  const pieces = stdout.split('\0');
  return pieces.flatMap((scope, index): [string, string][] => {
    const name = ownerOf(pieces[index + 1]);
    if (index % 2 === 1 || !name || !['local', 'worktree'].includes(scope)) return [];
    if (name.startsWith('hook.')) return [[`${name}.enabled`, 'false']];
    return [
      [`${name}.clean`, ''],
      [`${name}.process`, ''],
      [`${name}.required`, 'false'],
    ];
  });
}

const newFile = (path: string): FileDiff => ({
  path,
  status: 'untracked',
  additions: 0,
  deletions: 0,
  hunks: [],
});

async function textIn(bytes: Buffer): Promise<string | undefined> {
  // Loaded with the first file: the application starts sooner without it.
  const { decodeText } = await import('#node/text-encodings');
  return decodeText(bytes)?.text;
}

/** A file that git does not know yet, as all of its lines. */
async function readNewFile(top: string, path: string): Promise<FileDiff> {
  const bare = newFile(path);
  const file = join(top, path);
  const found = await lstat(file).catch(() => undefined);
  if (!found?.isFile()) return bare;
  const start = await readProjectFile(top, file, MAX_UNTRACKED_BYTES).catch(() => undefined);
  if (!start || start.bytes.length === 0) return bare;
  const text = await textIn(start.bytes);
  if (text === undefined) return { ...bare, binary: true };
  const lines = linesOf(text);
  const additions = lines.length;
  if (!start.isWhole || text.length + additions > MAX_PATCH_LENGTH) {
    return { ...bare, additions, tooLarge: true };
  }
  const header = `@@ -0,0 +1${additions > 1 ? `,${additions}` : ''} @@`;
  const hunk = { header, lines: lines.map((line) => ({ type: 'add' as const, text: line })) };
  return { ...bare, additions, hunks: [hunk] };
}

/** The last commit, or nothing at all where there is none yet. */
async function baseOf(repository: Repository): Promise<string> {
  const { code } = await runGit(repository, ['rev-parse', '--verify', '--quiet', 'HEAD']);
  if (code === 0) return 'HEAD';
  const { stdout } = await runGit(repository, ['hash-object', '-t', 'tree', '--stdin']);
  return stdout.trim();
}

/** The changes in a folder's repository since its last commit. Never fails. */
export async function collectWorkspaceDiff(
  folder: string,
  { paths = [], withoutLines = false }: WorkspaceDiffRequest = {},
): Promise<WorkspaceDiff> {
  const repository = await findRepository(folder);
  if (!repository) return NO_REPOSITORY;
  const [config, base] = await Promise.all([withoutOwnPrograms(repository), baseOf(repository)]);
  if (!config) return NO_REPOSITORY;

  const files = ['--', ...paths.map((path) => `:(literal)${path}`)];
  const statusArgs = ['status', '--porcelain=v1', '-z', '--untracked-files=all', SUBMODULES];
  const diffArgs = ['diff', ...DIFF_ARGS, ...(withoutLines ? SUMMARY : LINES), base];
  const pieces: Buffer[] = [];
  const [status, diff] = await Promise.all([
    runGit(repository, [...statusArgs, ...files], { maxBytes: MAX_LIST_BYTES, config }),
    runGit(repository, [...diffArgs, ...files], {
      maxBytes: MAX_DIFF_BYTES,
      config,
      onOutput: (piece) => pieces.push(piece),
    }),
  ]);
  if (status.code !== 0 && !status.isCut) return NO_REPOSITORY;
  const entries = parseStatusZ(status.stdout.slice(0, status.stdout.lastIndexOf('\0') + 1));
  if (entries.length === 0) return { repo: true, clean: !status.isCut, files: [] };

  const output = Buffer.concat(pieces);
  // Many files may come in as many encodings; those that somebody looks at are asked for by name.
  const text = (paths.length > 0 && (await textIn(output))) || output.toString('utf8');
  const tracked = (withoutLines ? parseDiffSummary : parseDiff)(text);
  // The last file may have lost its end.
  if (diff.isCut) tracked.pop();

  const untracked = entries.flatMap((entry) => (entry.untracked ? entry.path : []));
  const unknown = new Set(untracked);
  const changed = tracked.filter(({ path }) => !unknown.has(path));
  for (const path of untracked.slice(0, MAX_DIFF_FILES)) {
    const file = await readNewFile(repository.top, path);
    const isShort = !withoutLines || file.hunks.length === 0;
    changed.push(isShort ? file : { ...file, hunks: [], lacksLines: true });
  }
  const unread = untracked.slice(MAX_DIFF_FILES);
  if (withoutLines) changed.push(...unread.map((path) => ({ ...newFile(path), lacksLines: true })));
  const { compare } = new Intl.Collator();
  changed.sort((left, right) => compare(left.path, right.path));
  const isLong = entries.length > MAX_DIFF_FILES && !withoutLines;
  const truncated = isLong || status.isCut || diff.isCut;
  return {
    repo: true,
    clean: changed.length === 0,
    files: changed,
    ...(truncated && { truncated }),
  };
}
