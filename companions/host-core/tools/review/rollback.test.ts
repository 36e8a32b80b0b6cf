import { execFileSync } from 'node:child_process';
import {
  existsSync,
  readFileSync,
  renameSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { openDatabase } from '../../database/open.ts';
import { toolBench } from '../bench.ts';
import { changedLines } from './diff.ts';
import { createReviewKeeper, REVIEW_MIGRATIONS } from './keeper.ts';

const { busy } = vi.hoisted(() => ({ busy: { write: undefined as (() => void) | undefined } }));

/** Windows refuses to remove a file that another program has open. */
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  const rm: typeof real.rm = async (path, options) => {
    const { write } = busy;
    if (!write) return real.rm(path, options);
    busy.write = undefined;
    write();
    throw Object.assign(new Error('refused'), { code: 'EBUSY' });
  };
  return { ...real, rm };
});

const edit = (search: string, replace: string) => ({
  path: 'a.txt',
  ops: `<<<<<<< SEARCH\n${search}\n=======\n${replace}\n>>>>>>> REPLACE`,
});

function change(files: Record<string, string | Buffer> = {}) {
  const bench = toolBench(files);
  const file = join(bench.project, 'a.txt');
  return {
    bench,
    file,
    text: () => readFileSync(file, 'utf8'),
    async make(tool: string, args: object) {
      const { details } = await bench.call(tool, args);
      return details?.review?.snapshotId ?? '';
    },
    rollback: async (snapshotId: string, sessionId = 's1') => {
      const answer = await bench.tools.handlers['review.rollback']({ sessionId, snapshotId });
      return answer.status;
    },
  };
}

it('puts a file back byte for byte, once', async () => {
  const before = Buffer.from('\ufeffeins\r\nzwei\n\r\n');
  const test = change({ 'a.txt': before });
  const snapshot = await test.make('Edit', edit('zwei', 'drei'));
  expect(await test.rollback(snapshot)).toBe('rolledBack');
  expect(readFileSync(test.file)).toEqual(before);
  expect(test.bench.rolledBack).toEqual(['call-1']);
  expect(await test.rollback(snapshot)).toBe('alreadyRolledBack');
});

it('takes back several changes of a file from the last to the first', async () => {
  const test = change({ 'a.txt': 'one\n' });
  const first = await test.make('Edit', edit('one', 'two'));
  const second = await test.make('Edit', edit('two', 'three'));
  expect(await test.rollback(first)).toBe('conflict');
  expect(test.text()).toBe('three\n');
  expect(await test.rollback(second)).toBe('rolledBack');
  expect(await test.rollback(first)).toBe('rolledBack');
  expect(test.text()).toBe('one\n');
});

it('begins with the last change also where that has led back to an earlier state', async () => {
  const test = change({ 'a.txt': 'one\n' });
  const changes = [
    await test.make('Edit', edit('one', 'two')),
    await test.make('Edit', edit('two', 'one')),
    await test.make('Edit', edit('one', 'two')),
  ];
  expect(await test.rollback(changes[0] ?? '')).toBe('conflict');
  expect(test.text()).toBe('two\n');
  expect(await test.rollback(changes[2] ?? '')).toBe('rolledBack');
  expect(await test.rollback(changes[0] ?? '')).toBe('conflict');
  expect(test.text()).toBe('one\n');
});

it('removes a new file with the folders that were made for it', async () => {
  const test = change({ 'kept/b.txt': '' });
  const path = 'kept/x/y/a.txt';
  const snapshot = await test.make('Write', { path, content: 'new\n' });
  expect(await test.rollback(snapshot)).toBe('rolledBack');
  expect(existsSync(join(test.bench.project, 'kept/x'))).toBe(false);
  expect(existsSync(join(test.bench.project, 'kept/b.txt'))).toBe(true);
});

it('keeps a new file that somebody is writing to at this moment', async () => {
  const test = change();
  const snapshot = await test.make('Write', { path: 'a.txt', content: 'new\n' });
  busy.write = () => writeFileSync(test.file, 'theirs\n');
  expect(await test.rollback(snapshot)).toBe('conflict');
  expect(test.text()).toBe('theirs\n');
});

it.each([
  ['changed', (file: string) => writeFileSync(file, 'theirs\n')],
  ['moved away', (file: string) => renameSync(file, `${file}.old`)],
  [
    'replaced by a link',
    (file: string) => {
      renameSync(file, `${file}.old`);
      symlinkSync(`${file}.old`, file);
    },
  ],
])('leaves a file alone that was %s since', async (_, meddle) => {
  const test = change({ 'a.txt': 'one\n' });
  const snapshot = await test.make('Edit', edit('one', 'two'));
  meddle(test.file);
  expect(await test.rollback(snapshot)).toBe('conflict');
  expect(existsSync(test.file) && test.text()).not.toBe('one\n');
});

it('keeps the way back from a change while another branch is checked out', async () => {
  const test = change({ 'a.txt': 'one\n' });
  const snapshot = await test.make('Edit', edit('one', 'two'));
  writeFileSync(test.file, 'one\n');
  expect(await test.rollback(snapshot)).toBe('conflict');
  writeFileSync(test.file, 'two\n');
  expect(await test.rollback(snapshot)).toBe('rolledBack');
});

it('knows a file that was put back right before this program ended', async () => {
  const test = change({ 'a.txt': 'one\n' });
  const snapshot = await test.make('Edit', edit('one', 'two'));
  test.bench.reviews.settle = () => {
    throw new Error('the program ends');
  };
  await expect(test.rollback(snapshot)).rejects.toThrow();
  expect(test.text()).toBe('one\n');
  test.bench.reviews.settle = () => {};
  expect(await test.rollback(snapshot)).toBe('rolledBack');
});

it('does not wait for a pipe in place of the file', async () => {
  const test = change({ 'a.txt': 'one\n' });
  const snapshot = await test.make('Edit', edit('one', 'two'));
  unlinkSync(test.file);
  execFileSync('mkfifo', [test.file]);
  expect(await test.rollback(snapshot)).toBe('conflict');
});

it('knows no snapshot of another session, or of a forgotten one', async () => {
  const test = change({ 'a.txt': 'one\n' });
  const snapshot = await test.make('Edit', edit('one', 'two'));
  expect(await test.rollback(snapshot, 's2')).toBe('unavailable');
  test.bench.tools.forgetSession('s1');
  expect(await test.rollback(snapshot)).toBe('unavailable');
});

it('keeps snapshots over a restart, up to a limit', () => {
  const test = change();
  const file = join(test.bench.folder, 'kept.sqlite');
  const limits = { snapshotBytes: 10_000, totalBytes: 20_000 };
  const snapshot = (id: string, size: number) => ({
    id,
    sessionId: 's1',
    messageId: 'm',
    path: '/a',
    before: Buffer.alloc(size, id),
    after: '',
    madeFolder: null,
  });
  const database = openDatabase(file, REVIEW_MIGRATIONS);
  const keeper = createReviewKeeper(database, limits);
  expect(keeper.keep(snapshot('large', 10_000))).toBe(false);
  for (const id of ['a', 'b', 'c']) expect(keeper.keep(snapshot(id, 8000))).toBe(true);
  database.close();

  const reopened = openDatabase(file, REVIEW_MIGRATIONS);
  const found = ['large', 'a', 'b', 'c'].map((id) =>
    createReviewKeeper(reopened, limits).find(id)?.before?.toString('latin1', 0, 1),
  );
  reopened.close();
  expect(found).toEqual([undefined, undefined, 'b', 'c']);
});

it('shows what changed, and only counts what nobody would read', () => {
  const lines = Array.from({ length: 10 }, (_, index) => `${index}\n`);
  const before = lines.join('');
  expect(changedLines(before, before.replace('4\n', 'four\nmore\n'))).toEqual({
    additions: 2,
    deletions: 1,
    truncated: false,
    hunks: [
      {
        header: '@@ -2,7 +2,8 @@',
        lines: [
          ...['1', '2', '3'].map((text) => ({ type: 'context', text })),
          { type: 'del', text: '4' },
          { type: 'add', text: 'four' },
          { type: 'add', text: 'more' },
          ...['5', '6', '7'].map((text) => ({ type: 'context', text })),
        ],
      },
    ],
  });
  const large = (mark: string) => `same\n${`${mark}\n`.repeat(5000)}same\n`;
  expect(changedLines(large('a'), large('b'))).toEqual({
    additions: 5000,
    deletions: 5000,
    hunks: [],
    truncated: true,
  });
});
