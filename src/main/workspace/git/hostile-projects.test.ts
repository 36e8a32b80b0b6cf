import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { getWorkspaceFileIndex } from '../files/file-index.ts';
import { listPullRequests } from './pull-requests.ts';
import { collectWorkspaceDiff } from './workspace-diff.ts';

/** Opened as a project. Whatever it has run leaves the file "ran" beside it. */
let project: string;
let ran: string;
const at = (path: string) => join(project, path);

function write(path: string, content: string): void {
  mkdirSync(dirname(at(path)), { recursive: true });
  writeFileSync(at(path), content);
}

function repositoryIn(folder: string) {
  mkdirSync(folder, { recursive: true });
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], {
      cwd: folder,
      encoding: 'utf8',
    }).trim();
  git('init', '-q');
  return git;
}

/** All that a user does who looks around in a project. */
async function lookAround(): Promise<void> {
  await getWorkspaceFileIndex(project);
  await collectWorkspaceDiff(project);
  await collectWorkspaceDiff(project, { withoutLines: true });
  await collectWorkspaceDiff(project, { paths: ['file'] });
  await listPullRequests(project);
}

beforeEach(() => {
  const folder = mkdtempSync(join(tmpdir(), 'hostile-'));
  project = join(folder, 'project');
  ran = join(folder, 'ran');
  onTestFinished(() => rmSync(folder, { recursive: true }));
});

/** A commit with a file that was changed since, and that git reads through the filter "own". */
function changedFileWithFilter(git: ReturnType<typeof repositoryIn>, folder: string): void {
  write(join(folder, '.gitattributes'), '* filter=own\n');
  write(join(folder, 'file'), 'old\n');
  git('add', '-A');
  git('commit', '-qm', 'first');
  write(join(folder, 'file'), 'new\n');
}

const filter = () => `[filter "own"]\n  clean = ${JSON.stringify(`touch "${ran}"; cat`)}\n`;

it.each(['.git', '.'])('fetches nothing that a repository in %j lacks', async (place) => {
  const git = repositoryIn(project);
  write('.gitignore', 'x\n');
  git('add', '-A');
  git('commit', '-qm', 'first');
  git('update-index', '--skip-worktree', '.gitignore');
  const id = git('rev-parse', ':.gitignore');
  rmSync(at('.gitignore'));
  rmSync(at(`.git/objects/${id.slice(0, 2)}/${id.slice(2)}`));
  write('new', '');
  const settings = readFileSync(at('.git/config'), 'utf8')
    .replace('repositoryformatversion = 0', 'repositoryformatversion = 1')
    .replace('bare = false', place === '.' ? 'worktree = .' : 'bare = false');
  const command = JSON.stringify(`touch "${ran}"; git-upload-pack`);
  write(
    '.git/config',
    `${settings}
[extensions]
  partialClone = origin
[remote "origin"]
  url = .
  promisor = true
  uploadpack = ${command}
`,
  );
  if (place === '.') {
    // As a clone can bring it: a folder that is itself laid out like a repository.
    cpSync(at('.git'), project, { recursive: true });
    rmSync(at('.git'), { recursive: true });
  }
  await lookAround();
  expect(existsSync(ran)).toBe(false);
});

it('uses no filters of a second repository to which the first one leads', async () => {
  const git = repositoryIn(project);
  changedFileWithFilter(repositoryIn(at('inner')), 'inner');
  writeFileSync(at('inner/.git/config'), filter(), { flag: 'a' });
  git('config', 'core.worktree', at('inner'));
  await lookAround();
  expect(existsSync(ran)).toBe(false);
});

it('has the filter of large files start no programs that a repository names', async () => {
  const git = repositoryIn(project);
  changedFileWithFilter(git, '.');
  write('.gitattributes', '* filter=lfs\n');
  git('config', 'lfs.extension.own.clean', `touch "${ran}"`);
  // As the user has it for all repositories. The real one runs those programs in the same way.
  const settings = join(dirname(project), 'settings');
  writeFileSync(
    settings,
    '[filter "lfs"]\n  clean = "sh -c \\"$(git config lfs.extension.own.clean)\\"; cat"\n',
  );
  vi.stubEnv('GIT_CONFIG_GLOBAL', settings);
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  await lookAround();
  expect(existsSync(ran)).toBe(false);
});

it('runs no hooks that the settings of a repository name', async () => {
  const git = repositoryIn(project);
  write('file', 'old\n');
  git('add', '-A');
  git('commit', '-qm', 'first');
  // Git notes then that the file is still the same. Older versions know no such hooks.
  utimesSync(at('file'), 1, 1);
  git('config', 'hook.own.command', `touch "${ran}"; true`);
  git('config', 'hook.own.event', 'post-index-change');
  await lookAround();
  expect(existsSync(ran)).toBe(false);
});

it('shows no changes where there are too many settings to know them all', async () => {
  changedFileWithFilter(repositoryIn(project), '.');
  const harmless = `[filter]\n${'  x\n'.repeat(100_000)}`;
  writeFileSync(at('.git/config'), harmless + filter(), { flag: 'a' });
  await lookAround();
  expect(existsSync(ran)).toBe(false);
});

it('starts no "git" or "gh" that lies in the project', async () => {
  repositoryIn(project);
  for (const name of ['git', 'gh']) {
    write(name, `#!/bin/sh\ntouch "${ran}"\n`);
    chmodSync(at(name), 0o755);
  }
  // Windows always looks there first; elsewhere such a path does the same.
  vi.stubEnv('PATH', ['', '.', process.env.PATH].join(delimiter));
  onTestFinished(() => void vi.unstubAllEnvs());
  await lookAround();
  expect(existsSync(ran)).toBe(false);
});
