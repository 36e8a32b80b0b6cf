import {
  lstatSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { moveToTrash } from './trash.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'trash-'));
  vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

it.skipIf(process.platform === 'win32')(
  'keeps files of one name apart, and notes where each was',
  async () => {
    const path = join(folder, 'a 100%\n.txt');
    for (const content of ['one', 'two']) {
      writeFileSync(path, content);
      await moveToTrash(path);
    }
    const trash = join(folder, 'data/Trash');
    const names = readdirSync(join(trash, 'files'));
    expect(names.map((name) => readFileSync(join(trash, 'files', name), 'utf8')).sort()).toEqual([
      'one',
      'two',
    ]);
    for (const name of names) {
      const note = readFileSync(join(trash, 'info', `${name}.trashinfo`), 'utf8');
      const [, origin = ''] =
        /^\[Trash Info\]\nPath=(.+)\nDeletionDate=\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\n$/.exec(note) ??
        [];
      expect(decodeURIComponent(origin)).toBe(path);
    }
  },
);

it.skipIf(process.platform === 'win32')('takes a link and leaves what it leads to', async () => {
  writeFileSync(join(folder, 'target'), 'kept');
  symlinkSync(join(folder, 'target'), join(folder, 'link'));
  await moveToTrash(join(folder, 'link'));
  expect(readFileSync(join(folder, 'target'), 'utf8')).toBe('kept');
  expect(lstatSync(join(folder, 'data/Trash/files/link')).isSymbolicLink()).toBe(true);
  await expect(moveToTrash(join(folder, 'link'))).rejects.toThrow();
});
