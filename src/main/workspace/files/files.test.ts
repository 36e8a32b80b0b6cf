/*
 * Runs the file modules of the workspace against real files, links and repositories in one
 * temporary folder, which is filled before the first test and deleted after the last. Each group
 * follows one use: the index, references from a chat, previews, folder lists, write targets,
 * opening, and files for a prompt. The tests share that tree and some leave files in it, so the
 * exact list of `project` is compared before later tests add to it. Where an index is asked for in
 * a new situation, the test takes a root of its own, because indexes are cached by root.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { importComposerFiles, saveComposerPasteFiles } from './composer-files.ts';
import { getWorkspaceFileIndex } from './file-index.ts';
import { loneRoot, resolveChatFileRef } from './file-references.ts';
import { listDir } from './list-dir.ts';
import { createFileOpener } from './open-file.ts';
import { readOpenableFile, readOpenableImage } from './openable-files.ts';
import { resolveRealPathForCreateWithinRoot } from './paths-within-root.ts';
import { PickedFiles } from './picked-files.ts';

let folder: string;
/**
 * Usable only once `beforeAll` has set `folder`. The tables of `it.each` are built earlier, which
 * is why they hold bare paths and the tests turn them into full ones.
 */
const at = (path: string) => join(folder, path);
/**
 * 64 characters, as the pattern for attachments demands. They are letters, so that the upper-case
 * spelling differs from the stored name.
 */
const HASH = 'ab'.repeat(32);
const stored = () => ({ scratches: at('data/scratch'), attachments: at('data/attachments') });

function write(files: Record<string, string>): void {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(at(path)), { recursive: true });
    writeFileSync(at(path), content);
  }
}

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'tessary-files-'));
  // The two files named readme.md lie at different depths, so that a search by name has to choose.
  // `long.txt` is one byte over 512 KiB, and `secret.txt` lies beside the project, not in it.
  write({
    'project/src/main.ts': 'main',
    'project/src/deep/readme.md': 'deep',
    'project/docs/readme.md': 'docs',
    'project/docs/My notes.txt': 'notes',
    'project/node_modules/x/index.js': '',
    'project/logo.png': 'PNG',
    'project/data.bin': 'a\0b',
    'project/long.txt': 'x'.repeat(512 * 1024 + 1),
    'secret.txt': 'secret',
    [`data/attachments/${HASH}`]: 'stored',
  });
  // A directory entry for a link counts neither as a file nor as a folder, so the walk passes it
  // over and the index expected below has no `link.txt`.
  symlinkSync(at('secret.txt'), at('project/link.txt'));
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

describe('the index of a project', () => {
  it('has what lies on top first, and nothing that programs put there', async () => {
    const { entries, truncated } = await getWorkspaceFileIndex(at('project'));
    expect(truncated).toBe(false);
    // Sorted level by level, with files and folders mixed: five entries at the top, four one
    // folder down, then `src/deep/readme.md`. `node_modules` is refused as a folder, so the walk
    // never enters it.
    expect(entries.map(({ path, kind }) => (kind === 'dir' ? `${path}/` : path))).toEqual([
      'data.bin',
      'docs/',
      'logo.png',
      'long.txt',
      'src/',
      'docs/My notes.txt',
      'docs/readme.md',
      'src/deep/',
      'src/main.ts',
      'src/deep/readme.md',
    ]);
  });

  it('leaves out what git ignores, and the deepest of too many', async () => {
    write({ 'repository/.gitignore': 'ignored\n', 'repository/ignored/a': '', 'repository/z': '' });
    // With `.gitignore`, `many` and `z` this makes 8003 entries. The top level takes 3 of the 8000
    // places, which leaves 7997 for the files in `many`, so three of those drop out.
    for (let index = 0; index < 8000; index++) write({ [`repository/many/${index}`]: '' });
    // Nothing has to be added or committed: the listing also asks for untracked files, less those
    // that `.gitignore` names.
    execFileSync('git', ['init', '-q'], { cwd: at('repository') });
    const { entries, truncated } = await getWorkspaceFileIndex(at('repository'));
    expect(truncated).toBe(true);
    expect(entries).toHaveLength(8000);
    expect(entries.slice(0, 4).map(({ path }) => path)).toEqual([
      '.gitignore',
      'many',
      'z',
      'many/0',
    ]);
  });
});

// The first script stays silent beyond the time limit; the second prints lines without end and
// without a zero byte, so no path is ever complete. Both times the listing from git is given up
// and the folder is walked instead.
it.each(['sleep 60; true', 'yes file'])('knows the files also when git says %j', async (says) => {
  // The length of the script, 14 or 8, gives each case a new folder. With a shared one,
  // `mkdirSync` would throw the second time, and a cached index could answer in place of the walk.
  const root = at(`stuck-${says.length}`);
  write({ 'bin/git': `#!/bin/sh\n${says}\n` });
  chmodSync(at('bin/git'), 0o755);
  mkdirSync(root);
  writeFileSync(join(root, 'a'), '');
  // The script comes first and so hides the real git, while the rest of the path still leads to
  // `sleep` and `yes`. It is undone even after a failure, since later tests need the real git.
  vi.stubEnv('PATH', [at('bin'), process.env.PATH].join(delimiter));
  const { entries } = await getWorkspaceFileIndex(root).finally(() => vi.unstubAllEnvs());
  expect(entries).toEqual([{ path: 'a', kind: 'file' }]);
});

it('takes repositories within a project for folders', async () => {
  const git = (cwd: string, ...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], {
      cwd: at(cwd),
      stdio: 'ignore',
    });
  write({ 'whole/b.txt': '', 'whole/submodule/a': '', 'whole/nested/a': '' });
  // The outer repository comes last: git adds an inner one as a single entry only if that has a
  // commit. `submodule` is then listed like a file and becomes a folder by a look at the disk;
  // `nested` stays untracked and is listed with a slash behind it.
  for (const folder of ['whole/submodule', 'whole/nested', 'whole']) {
    git(folder, 'init', '-q');
    if (folder === 'whole') git(folder, 'add', 'submodule');
    else git(folder, 'commit', '-qm', 'first', '--allow-empty');
  }
  const { entries } = await getWorkspaceFileIndex(at('whole'));
  expect(entries).toEqual([
    { path: 'b.txt', kind: 'file' },
    { path: 'nested', kind: 'dir' },
    { path: 'submodule', kind: 'dir' },
  ]);
});

describe('a file that a text means', () => {
  // Signs around the path and line numbers fall away first. If the exact path is missing, ever
  // shorter endings are tried: `/elsewhere/src/main.ts` is found by its last two names, and
  // `x/readme.md` by its last one, where `docs/readme.md` wins over the deeper
  // `src/deep/readme.md`. A path that climbs above its start gives nothing, and one that begins
  // with `attachments/` is never searched for by its ending.
  it.each([
    ['@src/main.ts:12:5', 'src/main.ts'],
    ['"docs/My notes.txt"', 'docs/My notes.txt'],
    ['@"docs/My notes.txt"', 'docs/My notes.txt'],
    ['src/../docs/./readme.md', 'docs/readme.md'],
    ['/elsewhere/src/main.ts', 'src/main.ts'],
    ['x/readme.md', 'docs/readme.md'],
    ['../secret.txt', undefined],
    ['~/main.ts', undefined],
    ['main.ts\0', undefined],
    ['attachments/readme.md', undefined],
    [`attachments/${HASH.toUpperCase()}`, HASH],
  ])('%j is %s', async (text, path) => {
    const roots = { ...stored(), project: [loneRoot(at('project'))] };
    // A reference without a match resolves to null, which the optional chaining turns into the
    // `undefined` of the table.
    expect((await resolveChatFileRef(text, roots))?.relativePath).toBe(path);
  });

  it('may lie with the chat that this one was branched off', async () => {
    const film = at('data/scratch/first/readme.md');
    write({ 'data/scratch/first/readme.md': 'film' });
    const project = [loneRoot(at('project'))];
    // The session's own folder is `fork`, so the file in `first` is found only through
    // `scratches`, which counts for whole paths alone.
    const roots = { ...stored(), project, scratch: at('data/scratch/fork') };
    expect((await resolveChatFileRef(film, roots))?.absolutePath).toBe(film);
  });
});

describe('a file that a page shows', () => {
  const roots = () => ({
    workspace: at('project'),
    dataDir: at('data'),
    others: [],
  });

  it.each([
    ['src/main.ts', { kind: 'text', content: 'main' }],
    ['data.bin', { kind: 'binary', size: 3 }],
    ['long.txt', { kind: 'tooLarge' }],
    [`attachments/${HASH}`, { kind: 'text', content: 'stored' }],
  ])('%s is shown as it is', async (path, preview) => {
    expect(await readOpenableFile(path, roots())).toMatchObject(preview);
  });

  // The longer sentence gives the detection several letters to go by, the single word hardly any;
  // there `decodeText` can fall back to latin1. The last case is recognised by its first two
  // bytes.
  it.each([
    ['latin1', 'F\xfcnf gr\xfcne \xc4pfel und B\xe4ume'],
    ['latin1', 'Grüße'],
    ['utf16le', '\ufeffGrüße'],
  ] as const)('is shown in %s, too', async (encoding, content) => {
    writeFileSync(at('project/old.txt'), Buffer.from(content, encoding));
    // `TextDecoder` drops the byte order mark by default, so the expected text must not have it.
    const text = content.replace('\ufeff', '');
    expect(await readOpenableFile('old.txt', roots())).toMatchObject({
      kind: 'text',
      content: text,
    });
    rmSync(at('project/old.txt'));
  });

  it('may have a name that begins with a blank', async () => {
    writeFileSync(at('project/ notes.txt'), 'blank');
    expect(await readOpenableFile(' notes.txt', roots())).toMatchObject({ content: 'blank' });
    // No file has this name with its blanks, so the trimmed one is found; above, the blank belongs
    // to the name.
    expect(await readOpenableFile(' src/main.ts ', roots())).toMatchObject({ content: 'main' });
    rmSync(at('project/ notes.txt'));
  });

  it('is not looked for outside of the roots', async () => {
    symlinkSync(at('project'), at('way-in'));
    // The link leads into the project but lies outside of it, so this path is refused. The other
    // way round, a workspace that is itself a link also covers the real path behind it.
    const reading = readOpenableFile(at('way-in/src/main.ts'), roots());
    await expect(reading).rejects.toThrow('path outside allowed roots');
    const known = { ...roots(), workspace: at('way-in') };
    expect(await readOpenableFile(at('project/src/main.ts'), known)).toMatchObject({
      kind: 'text',
    });
  });

  it("is none of the application's own, also in a project around it", async () => {
    writeFileSync(at('data/token'), 'secret');
    // The first workspace contains the data folder, the second is that folder. Neither opens up
    // `token`, while attachments stay readable in both.
    for (const workspace of [at(''), at('data')]) {
      const around = { ...roots(), workspace };
      const reading = readOpenableFile(at('data/token'), around);
      await expect(reading).rejects.toThrow('path outside allowed roots');
      const attachment = readOpenableFile(at(`data/attachments/${HASH}`), around);
      expect(await attachment).toMatchObject({ content: 'stored' });
    }
  });

  it('lies in a folder of the project, also behind a link', async () => {
    for (const path of ['link.txt', '../secret.txt', at('secret.txt'), '~/secret.txt', ' ']) {
      await expect(readOpenableFile(path, roots())).rejects.toThrow('path outside allowed roots');
    }
    await expect(readOpenableFile('src', roots())).rejects.toThrow('not a file');
  });

  it('says what is wrong with a picture', async () => {
    const read = (path: string) => readOpenableImage(path, roots());
    expect(await read('logo.png')).toMatchObject({ dataUrl: 'data:image/png;base64,UE5H' });
    const { version } = (await read('logo.png')) as { version: string };
    const readAgain = () => readOpenableImage('logo.png', roots(), undefined, version);
    expect(await readAgain()).toEqual({ kind: 'unchanged' });
    // One byte longer than before, so the size differs even if both writes get the same time.
    write({ 'project/logo.png': 'PNG2' });
    expect(await readAgain()).toMatchObject({ dataUrl: 'data:image/png;base64,UE5HMg==' });
    expect(await read('src/main.ts')).toMatchObject({ errorCode: 'NOT_AN_IMAGE' });
    expect(await read('link.txt')).toMatchObject({ errorCode: 'PATH_OUTSIDE_ALLOWED_ROOT' });
    expect(await read('docs')).toMatchObject({ errorCode: 'FILE_NOT_FOUND' });
  });
});

it('leads to no file that git still lists and nobody has any more', async () => {
  write({ 'moved/old/notes.md': '', 'moved/deep/new/notes.md': '' });
  const cwd = at('moved');
  execFileSync('git', ['init', '-q'], { cwd });
  execFileSync('git', ['add', '-A'], { cwd });
  // Git still has `old/notes.md` in its index. With only two names it would win over
  // `deep/new/notes.md`, so the match below depends on deleted files being dropped.
  rmSync(at('moved/old'), { recursive: true });
  const roots = { ...stored(), project: [loneRoot(cwd)] };
  const { entries } = await getWorkspaceFileIndex(cwd);
  expect(entries.map(({ path }) => path)).toEqual(['deep', 'deep/new', 'deep/new/notes.md']);
  const match = await resolveChatFileRef('notes.md', roots);
  expect(match?.relativePath).toBe('deep/new/notes.md');
  expect(await resolveChatFileRef('gone.md', roots)).toBe(null);
});

describe('a folder', () => {
  it('shows folders first, and of links those that stay in the project', async () => {
    write({ 'links/inner/a': 'aa', 'links/node_modules/b': '' });
    symlinkSync(at('links/inner'), at('links/zoo'));
    symlinkSync(at('secret.txt'), at('links/out'));
    symlinkSync(at('nowhere'), at('links/dangling'));
    // `out` leads to a file outside and `dangling` to nothing, so both are missing, as is the
    // ignored `node_modules`.
    expect(await listDir(at('links'), '')).toEqual([
      { name: 'inner', kind: 'dir', size: 0 },
      { name: 'zoo', kind: 'dir', size: 0 },
    ]);
    expect(await listDir(at('links'), 'zoo')).toEqual([{ name: 'a', kind: 'file', size: 2 }]);
    await expect(listDir(at('links'), '../project')).rejects.toThrow('escapes');
  });
});

describe('a file that is about to be written', () => {
  // What counts is where the links lead: `zoo/new.ts` ends up in `src`. The target of `trap`
  // doesn't exist yet, but writing through the link would create it outside, so it is refused like
  // `away`.
  it.each([
    ['src/new/deep.ts', 'src/new/deep.ts'],
    ['src/main.ts', 'src/main.ts'],
    ['zoo/new.ts', 'src/new.ts'],
    ['../new.ts', undefined],
    ['away/new.ts', undefined],
    ['trap', undefined],
    ['trap/new.ts', undefined],
  ])('%s is written to %s', async (path, place) => {
    write({ 'writing/src/main.ts': '' });
    for (const [name, target] of [
      ['zoo', 'writing/src'],
      ['away', 'data'],
      ['trap', 'data/not-there-yet'],
    ] as const) {
      // This runs again for each row, and `symlinkSync` throws if the name is taken. Only the link
      // is removed, not what it points to.
      rmSync(at(`writing/${name}`), { force: true });
      symlinkSync(at(target), at(`writing/${name}`));
    }
    const found = await resolveRealPathForCreateWithinRoot(at('writing'), path);
    expect(found).toBe(place && at(`writing/${place}`));
  });
});

describe('a file that is opened', () => {
  // `answer` is what the dialog returns: with 0 the file stays closed, with 1 it is opened.
  const opener = (answer: number) => {
    const openPath = vi.fn(async (_path: string) => '');
    const state = { mainWindow: null, updaterLocale: 'en' };
    const dialogs = { messageBox: async () => answer };
    const system = { openPath };
    const open = createFileOpener({ dialogs, system, state, dataDir: at('data') });
    return { open, opened: () => openPath.mock.calls.flat() };
  };

  it('is run only when the user says so', async () => {
    write({ 'project/tidy.SH': '', 'project/tool': '' });
    chmodSync(at('project/tool'), 0o755);
    const careful = opener(0);
    // `tidy.SH` is held back for its ending, though in capitals and without permission to run;
    // `tool` has no ending, but that permission. The source file opens despite the answer 0.
    for (const path of ['project/tidy.SH', 'project/tool', 'project/src/main.ts']) {
      await careful.open(at(path));
    }
    expect(careful.opened()).toEqual([at('project/src/main.ts')]);
    const trusting = opener(1);
    expect(await trusting.open(at('project/tool'))).toBe(true);
    expect(trusting.opened()).toEqual([at('project/tool')]);
  });

  it('has the ending of a film when it is a stored one', async () => {
    const { open, opened } = opener(0);
    // Two spellings of one type lead to the same copy, also when it already exists. Plain text is
    // opened under its stored name.
    for (const type of ['video/MP4', 'video/mp4', 'text/plain']) {
      await open(at(`data/attachments/${HASH}`), type);
    }
    const film = at(`data/openable-attachments/${HASH}.mp4`);
    expect(opened()).toEqual([film, film, at(`data/attachments/${HASH}`)]);
    expect(readFileSync(film, 'utf8')).toBe('stored');
  });
});

describe('a file for a prompt', () => {
  const data = new Uint8Array([1, 2]);

  // Folders in a name are dropped, a run of unsuitable characters becomes one underscore, and
  // letters of other scripts stay. A missing ending follows from the type, and a missing name is
  // replaced by a numbered one.
  it.each([
    ['../../notes', 'text/plain', 'notes.txt', 'file'],
    ['..', '', 'pasted-file-1.bin', 'file'],
    ['my file (2).txt', 'text/plain', 'my_file_2_.txt', 'file'],
    ['图 片', ' IMAGE/PNG ', '图_片.png', 'image'],
    ['logo.svg', 'text/plain', 'logo.svg', 'file'],
    [undefined, 'application/json', 'pasted-file-1.json', 'file'],
  ])('%s of type %j is kept as %s', async (name, mimeType, kept, kind) => {
    const [file] = await saveComposerPasteFiles(folder, 's', [{ name, mimeType, data }]);
    expect(file).toMatchObject({ name: kept, kind, size: 2 });
    expect(file?.path.startsWith(at('scratch/s/pasted/pasted-'))).toBe(true);
    expect([...readFileSync(file?.path ?? '')]).toEqual([1, 2]);
  });

  it('is copied only when the user chose it, once, for the page that asked', async () => {
    const picked = new PickedFiles();
    const page = {};
    // The last argument is the time in milliseconds: a choice made at 0 can still be taken at
    // 59,999, but no longer at 60,000.
    const token = picked.remember([at('project/src/main.ts')], page, 0);
    const [file] = await importComposerFiles(folder, 's', picked.take(token, page, 59_999));
    expect(file).toMatchObject({ name: 'main.ts', mimeType: 'application/octet-stream', size: 4 });
    expect(() => picked.take(token, page)).toThrow('picker selection is unavailable');

    const stolen = picked.remember(['/a'], page, 0);
    expect(() => picked.take(stolen, {}, 0)).toThrow('unavailable');
    // The attempt by another page has used up the token, so even the page that owns it gets
    // nothing now.
    expect(() => picked.take(stolen, page, 0)).toThrow('unavailable');
    const late = picked.remember(['/a'], page, 0);
    expect(() => picked.take(late, page, 60_000)).toThrow('unavailable');
  });

  it('is refused before anything is written', async () => {
    // One more than the 20 that are allowed.
    const files = Array.from({ length: 21 }, () => ({ data }));
    await expect(saveComposerPasteFiles(folder, 's', files)).rejects.toThrow('maximum 20');
    await expect(saveComposerPasteFiles(folder, '../s', [{ data }])).rejects.toThrow('session id');
    await expect(importComposerFiles(folder, 's', [at('project')])).rejects.toThrow('not a file');
  });
});
