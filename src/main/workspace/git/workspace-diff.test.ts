/*
 * Runs collectWorkspaceDiff on real repositories in temporary folders and compares what it returns
 * with what was done to the files. The helpers share one variable for the current folder, which is
 * set anew before each test, so they can't be used earlier. Most tests write files, commit them as
 * the base, change the working tree without a second commit, and then collect.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { collectWorkspaceDiff } from './workspace-diff.ts';

let folder: string;
const at = (path: string) => join(folder, path);
/**
 * The name and address are given with each call, so commits work on a machine where git has no
 * user set up.
 */
const git = (...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd: folder });
function write(path: string, content: string): void {
  mkdirSync(dirname(at(path)), { recursive: true });
  writeFileSync(at(path), content);
}
function commit(): void {
  git('add', '-A');
  git('commit', '-qm', 'first');
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'diff-'));
  git('init', '-q');
  onTestFinished(() => rmSync(folder, { recursive: true }));
});

it('tells what became of every file, also for a project in a folder of the repository', async () => {
  // Behind the marks of a patch these lines read "--- old" and "+++ new", just like the headers of
  // a file. A parser that goes by the start of a line alone would lose them.
  write('changed', '-- old\nsame\n');
  write('old name', 'a\nb\nc\nd\n');
  write('gone', 'x\n');
  // The zero byte makes git treat the file as binary. The " b/" in its name makes the line "diff
  // --git a/image b/x b/image b/x" ambiguous to split.
  write('image b/x', 'a\0b');
  commit();
  write('changed', '++ new\nsame\n');
  git('mv', 'old name', '新 名\t"1"');
  rmSync(at('gone'));
  write('image b/x', 'b\0a');
  write('project/née.txt', 'one\ntwo\n');
  write('project/empty', '');
  // One line without a break: additions is 1, but the text exceeds MAX_PATCH_LENGTH, so the hunks
  // stay empty and tooLarge is set.
  write('big', 'x'.repeat(300_000));
  // lstat sees the link itself, which is no regular file, so the entry stays bare and nothing of
  // the target is read.
  symlinkSync('/etc/passwd', at('link'));

  // The project is a subfolder, yet paths come back relative to the top of the repository, and
  // changes outside the subfolder are listed too.
  const { files, ...rest } = await collectWorkspaceDiff(at('project'));
  expect(rest).toEqual({ repo: true, clean: false });
  const found = Object.fromEntries(files.map(({ path, ...file }) => [path, file]));
  const counts = { additions: 0, deletions: 0, hunks: [] };
  expect(found).toEqual({
    changed: {
      status: 'modified',
      additions: 1,
      deletions: 1,
      hunks: [
        {
          header: '@@ -1,2 +1,2 @@',
          lines: [
            { type: 'del', text: '-- old' },
            { type: 'add', text: '++ new' },
            { type: 'context', text: 'same' },
          ],
        },
      ],
    },
    '新 名\t"1"': { ...counts, status: 'renamed', oldPath: 'old name' },
    gone: expect.objectContaining({ status: 'deleted', deletions: 1 }),
    'image b/x': { ...counts, status: 'modified', binary: true },
    'project/née.txt': expect.objectContaining({ status: 'untracked', additions: 2 }),
    'project/empty': { ...counts, status: 'untracked' },
    big: { ...counts, status: 'untracked', additions: 1, tooLarge: true },
    link: { ...counts, status: 'untracked' },
  });
});

it('compares with nothing before the first commit, and lists a hundred new files', async () => {
  write('staged', 'x\n');
  git('add', 'staged');
  // Without a HEAD, the base is the id of an empty tree, so the staged file counts as added in
  // full.
  expect((await collectWorkspaceDiff(folder)).files).toMatchObject([
    { path: 'staged', status: 'added', additions: 1 },
  ]);
  for (let index = 0; index < 150; index++) write(`many/${index}`, 'x');
  const { files, truncated } = await collectWorkspaceDiff(folder);
  expect(truncated).toBe(true);
  // Of the 150 new files the first 100 are read and the rest dropped; with the staged one that
  // makes 101.
  expect(files).toHaveLength(101);
});

it('lists all new files by name, behind however many changed ones', async () => {
  for (let index = 0; index < 120; index++) write(`old/${index}`, 'x\n');
  commit();
  for (let index = 0; index < 120; index++) write(`old/${index}`, 'y\n');
  for (let index = 0; index < 120; index++) write(`new/${index}`, 'x\n');
  const { files, truncated } = await collectWorkspaceDiff(folder, { withoutLines: true });
  // Without lines, the 20 new files past the first hundred are still listed by name. Nothing is
  // left out, so truncated stays unset.
  expect(truncated).toBeUndefined();
  expect(files.filter(({ status }) => status === 'untracked')).toHaveLength(120);
  expect(files).toHaveLength(240);
  // Git lists this one last of the 120, past the hundred that are read. Asked for by path it is
  // the only entry, and so gets its lines.
  const { files: read } = await collectWorkspaceDiff(folder, { paths: ['new/99'] });
  expect(read).toMatchObject([{ path: 'new/99', additions: 1 }]);
});

it('reads the lines of a file in its own encoding', async () => {
  // Latin-1 bytes such as a lone 0xfc are not valid UTF-8. The encoding is detected only when
  // paths are given; otherwise the output is read as UTF-8.
  const latin = (text: string) => writeFileSync(at('old.txt'), Buffer.from(text, 'latin1'));
  latin('F\xfcnf gr\xfcne \xc4pfel und B\xe4ume\n');
  commit();
  latin('F\xfcnf gr\xfcne \xc4pfel und B\xfcsche\n');
  const { files } = await collectWorkspaceDiff(folder, { paths: ['old.txt'] });
  expect(files[0]?.hunks[0]?.lines.map(({ text }) => text)).toEqual([
    'Fünf grüne Äpfel und Bäume',
    'Fünf grüne Äpfel und Büsche',
  ]);
});

it('starts no program that a repository names', async () => {
  write('.gitattributes', '* filter=a=b diff=own\n');
  write('file', 'old\n');
  commit();
  // It leaves a file as a trace and then passes its input on, so as a filter it would work
  // unnoticed.
  const trap = `touch "${at('caught')}"; cat`;
  git('config', 'core.fsmonitor', trap);
  git('config', 'diff.external', trap);
  git('config', 'diff.own.textconv', trap);
  git('config', 'diff.own.command', trap);
  // The filter sits in an included file, so it is found only if includes are followed. A bare
  // "required" means true: git would then fail once the filter is emptied, unless that is set to
  // false as well.
  write('.git/more', `[filter "a=b"]\n  clean = ${JSON.stringify(trap)}\n  required\n`);
  git('config', 'include.path', 'more');
  write('file', 'new\n');
  // The new time no longer fits the index, so git has to read the unchanged file again, which is
  // when a filter would run.
  utimesSync(at('.gitattributes'), 1, 1);
  const { files } = await collectWorkspaceDiff(folder);
  expect(files).toMatchObject([{ path: 'file', status: 'modified' }]);
  expect(existsSync(at('caught'))).toBe(false);
});

it('knows no changes where there is no repository', async () => {
  const answer = { repo: false, clean: true, files: [] };
  expect(await collectWorkspaceDiff(tmpdir())).toEqual(answer);
  expect(await collectWorkspaceDiff(at('nowhere'))).toEqual(answer);
});

it('tells without their lines what became of files, and reads these for one of them', async () => {
  // As a pattern, "c*" would also match "changed" and "cd"; paths have to be taken literally.
  for (const name of ['changed', 'gone', 'c*']) write(name, `${name}\n1\n2\n3\n`);
  write('image', 'a\0b');
  commit();
  write('changed', 'x\n1\n2\n3\n');
  rmSync(at('gone'));
  git('mv', 'c*', 'new\t"name"');
  write('new\t"name"', 'c*\n1\n2\n3\n4\n');
  write('cd', 'new\n');
  write('image', 'b\0a');

  const whole = await collectWorkspaceDiff(folder);
  const { files } = await collectWorkspaceDiff(folder, { withoutLines: true });
  // The expected summary is derived from the full result: same counts and states, no hunks, and
  // lacksLines just where there were some. The binary image had none, so it isn't marked.
  const bare = whole.files.map(({ hunks, ...file }) => ({
    ...file,
    hunks: [],
    ...(hunks.length > 0 && { lacksLines: true }),
  }));
  expect(bare).toHaveLength(5);
  expect(files).toEqual(bare);
  const renamed = whole.files.find(({ status }) => status === 'renamed');
  // Git pairs a rename only when both names are within the paths asked for; with the new name
  // alone, the file would appear as added.
  const read = await collectWorkspaceDiff(folder, { paths: ['new\t"name"', 'c*'] });
  expect(read.files).toEqual([renamed]);
});
