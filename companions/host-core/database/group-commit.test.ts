/*
 * Shows on an in-memory database that pieces run together by createGroupCommit stay independent:
 * one that throws, or whose writes cannot be committed, loses its own rows and leaves those of its
 * neighbours in place.
 */
import SqliteDatabase from 'better-sqlite3';
import { expect, it } from 'vitest';
import { createGroupCommit } from './group-commit.ts';

function openNotes() {
  const database = new SqliteDatabase(':memory:');
  database.pragma('foreign_keys = ON');
  database.exec(`
    CREATE TABLE notes (id TEXT PRIMARY KEY,
      parent TEXT REFERENCES notes (id) DEFERRABLE INITIALLY DEFERRED)`);
  const insert = database.prepare('INSERT INTO notes VALUES (?, ?)');
  const add = (id: string, parent: string | null = null) => {
    insert.run(id, parent);
    return id;
  };
  const ids = () => database.prepare('SELECT id FROM notes ORDER BY id').pluck().all();
  return { together: createGroupCommit(database), add, ids };
}

it('takes back only what a failing piece wrote', () => {
  const { together, add, ids } = openNotes();
  const outcomes = together([
    () => add('a'),
    () => {
      add('b');
      throw new Error('no');
    },
    () => add('c'),
  ]);
  expect(outcomes).toEqual([{ value: 'a' }, { error: new Error('no') }, { value: 'c' }]);
  expect(ids()).toEqual(['a', 'c']);
});

it('lets nobody else suffer from a piece that cannot be committed', () => {
  const { together, add, ids } = openNotes();
  // The deferred key lets 'b' be inserted and fails at COMMIT. The three are then rolled back and
  // run again one by one, so 'a' and 'c' are stored and 'b' alone answers with an error.
  const outcomes = together([() => add('a'), () => add('b', 'missing'), () => add('c')]);
  expect(outcomes).toMatchObject([{ value: 'a' }, { error: {} }, { value: 'c' }]);
  expect(ids()).toEqual(['a', 'c']);
});
