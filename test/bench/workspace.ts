// How long the desktop takes to know the changes of 2,000 files, and the names of 200,000, beside
// git alone.
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { compare } from '#test/compare';
import { temporaryFolder } from '#test/host-core';
import { getWorkspaceFileIndex } from '../../src/main/workspace/files/file-index.ts';
import { collectWorkspaceDiff } from '../../src/main/workspace/git/workspace-diff.ts';

const CHANGED = 2_000;
const NAMED = 200_000;
const ROUNDS = 7;

const folder = temporaryFolder();

function repository(name: string) {
  const path = join(folder.path, name);
  mkdirSync(path);
  // The identity goes with each command, so that the commit succeeds on a machine without a git
  // configuration. Output is collected up to 1 GiB, as the default limit of 1 MiB would break off
  // the listing of 200,000 names.
  const git = (args: string[], input?: string) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], {
      cwd: path,
      maxBuffer: 1024 ** 3,
      ...(input !== undefined && { input }),
    }).toString();
  git(['init', '-q']);
  return { path, git };
}

const changed = repository('changed');
/**
 * Spread over 40 folders with 50 files in each: file 41 lands in folder1.
 */
const files = Array.from({ length: CHANGED }, (_, index) =>
  join(changed.path, `folder${index % 40}`, `file${index}.ts`),
);
for (const [index, file] of files.entries()) {
  mkdirSync(join(file, '..'), { recursive: true });
  const lines = Array.from({ length: 200 }, (_, line) => `const line${line} = ${index * line};`);
  writeFileSync(file, lines.join('\n'));
}
changed.git(['add', '-A']);
changed.git(['commit', '-qm', 'first']);
for (const file of files) {
  // Changes two lines that lie 100 apart, so that git has two separate places to show in each
  // file.
  writeFileSync(
    file,
    readFileSync(file, 'utf8').replace('line20 ', 'other ').replace('line120', 'x'),
  );
}
await compare(
  `the changes of ${CHANGED} files`,
  {
    'git status and git diff': () => {
      changed.git(['status', '--porcelain', '-z', '--untracked-files=all']);
      changed.git(['diff', 'HEAD', '-M']);
    },
    'the list for review': () => collectWorkspaceDiff(changed.path, { withoutLines: true }),
  },
  ROUNDS,
);

const named = repository('named');
// 500 and 7 have no common divisor, so 3500 rounds meet 3500 different pairs of folder and part.
// The count is ceil(200000 / 3500) = 58, which makes 203,000 files in fact, slightly more than the
// title says.
for (let folder = 0; folder < 3500; folder += 1) {
  const path = join(named.path, `folder${folder % 500}`, `part${folder % 7}`);
  mkdirSync(path, { recursive: true });
  const count = Math.ceil(NAMED / 3500);
  for (let file = 0; file < count; file += 1) writeFileSync(join(path, `file${file}.ts`), '');
}
named.git(['add', '-A']);
/**
 * Goes up with each call: the first asks for the path with '/.' after it, the second with '/./.',
 * and both lead to the same folder.
 */
let round = 0;
await compare(
  `the names of ${NAMED} files`,
  {
    'git ls-files': () => named.git(['ls-files', '-co', '--exclude-standard', '-z']),
    // By another name each time: what it has listed, it knows for a while.
    getWorkspaceFileIndex: () => getWorkspaceFileIndex(named.path + '/.'.repeat(++round)),
  },
  ROUNDS,
);
folder.remove();
