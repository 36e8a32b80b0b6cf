/*
 * Runs `openDatabase` with short lists of steps on a real file in a fresh folder; each connection
 * is closed before the next one opens, as it locks the file exclusively.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { openDatabase, SchemaTooNewError } from './open.ts';

let folder: string;
const file = () => join(folder, 'store.sqlite');
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'open-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

const first = 'CREATE TABLE notes (text TEXT)';
const second = "ALTER TABLE notes ADD COLUMN kind TEXT NOT NULL DEFAULT 'old'";

it('takes an older store along, and leaves a newer one alone', () => {
  const older = openDatabase(file(), [first]);
  older.exec("INSERT INTO notes VALUES ('kept')");
  older.close();

  const newer = openDatabase(file(), [first, second]);
  expect(newer.prepare('SELECT * FROM notes').all()).toEqual([{ text: 'kept', kind: 'old' }]);
  newer.close();

  // The store is at version 2 by now, and one step is given here.
  expect(() => openDatabase(file(), [first])).toThrow(SchemaTooNewError);
});

it('changes nothing when a step fails halfway', () => {
  openDatabase(file(), [first]).close();
  // The column is added before `nonsense` fails. Were that not rolled back, the next open would
  // add it again and fail on the duplicate.
  expect(() => openDatabase(file(), [first, `${second}; nonsense`])).toThrow('nonsense');
  const database = openDatabase(file(), [first, second]);
  expect(database.pragma('user_version', { simple: true })).toBe(2);
  database.close();
});
