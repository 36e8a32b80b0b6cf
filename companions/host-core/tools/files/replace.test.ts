import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { replaceFile, withoutDevicePrefix } from '#node/files';
import { createDrafts } from './drafts.ts';
import { fromGitBash } from './places.ts';
import { createReplaceUnchanged } from './replace.ts';

const { refusals } = vi.hoisted(() => ({ refusals: { left: 0, code: '', keepsAll: false } }));

/** Windows refuses to replace a file that another program has open. */
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  const rename: typeof real.rename = async (from, to) => {
    if (refusals.left === 0) return real.rename(from, to);
    refusals.left -= 1;
    throw Object.assign(new Error('refused'), { code: refusals.code, path: from });
  };
  const rm: typeof real.rm = async (path, options) => {
    if (!refusals.keepsAll) return real.rm(path, options);
    throw Object.assign(new Error('refused'), { code: 'EBUSY' });
  };
  return { ...real, rename, rm };
});

let folder: string;
let notes: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'replace-'));
  notes = join(folder, 'notes');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

it.each([
  ['for a moment', 'EPERM', 2],
  ['for good', 'EBUSY', 99],
])('writes a file that another program holds open %s', async (_, code, left) => {
  const file = join(folder, 'a.txt');
  writeFileSync(file, 'old and longer');
  Object.assign(refusals, { code, left });
  await createReplaceUnchanged(createDrafts(notes))(
    file,
    Buffer.from('old and longer'),
    Buffer.from('new'),
  );
  refusals.left = 0;
  expect(readFileSync(file, 'utf8')).toBe('new');
  expect(readdirSync(folder)).toEqual(['a.txt', 'notes']);
  expect(readdirSync(notes)).toEqual([]);
});

it('has written a file though nothing beside it can be deleted yet', async () => {
  const [ours, users] = ['a.txt', 'b.txt'].map((name) => join(folder, name)) as [string, string];
  refusals.keepsAll = true;
  try {
    const replaceUnchanged = createReplaceUnchanged(createDrafts(notes));
    await Promise.all([
      replaceUnchanged(ours, null, Buffer.from('new')),
      replaceFile(users, 'new'),
    ]);
  } finally {
    refusals.keepsAll = false;
  }
  expect([ours, users].map((file) => readFileSync(file, 'utf8'))).toEqual(['new', 'new']);
  // The next start looks after what is left.
  expect(readdirSync(notes)).toHaveLength(1);
});

it('names the file when it cannot be written, and not its own draft', async () => {
  const file = join(folder, 'a.txt');
  Object.assign(refusals, { code: 'EIO', left: 1 });
  const writing = createReplaceUnchanged(createDrafts(notes))(file, null, Buffer.from('new'));
  await expect(writing).rejects.toMatchObject({ path: file });
  expect(readdirSync(folder)).toEqual(['notes']);
});

it.each([
  ['changed', Buffer.from('read')],
  ['made', null],
])('leaves a file alone that somebody has %s meanwhile', async (_, before) => {
  const file = join(folder, 'a.txt');
  if (before) writeFileSync(file, before);
  const drafts = createDrafts(notes);
  const begin = (path: string) => {
    writeFileSync(file, 'theirs');
    return drafts.begin(path);
  };
  const replaceUnchanged = createReplaceUnchanged({ ...drafts, begin });
  await expect(replaceUnchanged(file, before, Buffer.from('new'))).rejects.toThrow(
    'at this very moment',
  );
  expect(readFileSync(file, 'utf8')).toBe('theirs');
  expect(readdirSync(folder)).toEqual(['a.txt', 'notes']);
});

it.skipIf(process.platform === 'win32').each([
  ['a change of the agent', (kept: string) => createReplaceUnchanged(createDrafts(kept))],
  ['any other', () => (file: string, _: Buffer, now: Buffer) => replaceFile(file, now.toString())],
])('shows nobody else a private file while it is written, by %s', async (_, replaceFileIn) => {
  const file = join(folder, '.env');
  writeFileSync(file, 'old', { mode: 0o600 });
  let isWriting = true;
  const writing = replaceFileIn(notes)(
    file,
    Buffer.from('old'),
    Buffer.alloc(4 * 1024 * 1024, 'x'),
  );
  const end = writing.finally(() => {
    isWriting = false;
  });
  const modes = new Set<number>();
  while (isWriting) {
    const draft = readdirSync(folder).find((name) => name.endsWith('.tmp'));
    const seen = draft && statSync(join(folder, draft), { throwIfNoEntry: false });
    if (seen) modes.add(seen.mode & 0o777);
    await setImmediate();
  }
  await end;
  expect([...modes]).toEqual([0o600]);
});

it('removes what a crash has left half written, and nothing else', async () => {
  const draft = createDrafts(notes).begin(join(folder, 'a.txt'));
  const precious = join(folder, 'precious.txt');
  writeFileSync(draft, 'half');
  writeFileSync(precious, '');
  writeFileSync(join(notes, 'forged'), precious);
  createDrafts(notes);
  await vi.waitFor(() => expect(readdirSync(notes)).toEqual([]));
  expect(existsSync(draft)).toBe(false);
  expect(existsSync(precious)).toBe(true);
});

it.each([
  ['\\\\?\\C:\\work\\new', 'C:\\work\\new'],
  ['\\\\?\\UNC\\server\\new', '\\\\server\\new'],
  ['/work/new', '/work/new'],
])('names the folder %s as %s', (made, name) => {
  expect(withoutDevicePrefix(made)).toBe(name);
});

it.each([
  ['/c/work/a.ts', 'c:/work/a.ts'],
  ['/d', 'd:/'],
  ['/code/a.ts', '/code/a.ts'],
])('reads %s from Git Bash as %s', (given, path) => {
  expect(fromGitBash(given, 'win32')).toBe(path);
  expect(fromGitBash(given, 'linux')).toBe(given);
});
