/*
 * Damages a store on disk, lets `salvage` copy it into a second file, and queries that one through
 * `openDatabase`. The first test runs on the same messages with the schema intact and with it
 * overwritten, so copying by table and collecting rows from raw pages must give the same result.
 * The second looks at what is left out on purpose.
 */
import { closeSync, mkdtempSync, openSync, rmSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { messageKey } from '../sessions/keys.ts';
import { MIGRATIONS } from './migrations.ts';
import { openDatabase } from './open.ts';
import { salvage } from './salvage.ts';

const MESSAGES = 200;
/** Migrations that a later version may add. */
const LATER = [
  ...MIGRATIONS,
  'ALTER TABLE messages ADD COLUMN mood TEXT',
  "ALTER TABLE messages ADD COLUMN kind TEXT NOT NULL DEFAULT 'usual'",
];

let folder: string;
const file = () => join(folder, 'store.sqlite');
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'salvage-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

function fill() {
  // Every second message is older than the new columns.
  for (const [from, migrations] of [MIGRATIONS, LATER].entries()) {
    // The second pass adds the two columns while the even messages are already stored. SQLite does
    // not rewrite those rows, so they end early when they are read from their pages.
    const store = openDatabase(file(), migrations);
    store.exec(`
      INSERT OR IGNORE INTO sessions (number, id, title, mode, permission_mode, planning_state,
        source, created_at, updated_at)
      VALUES (1, 's', 'Kept', 'agent', 'ask', 'inactive', 'desktop', '', '')`);
    const insert = store.prepare(
      'INSERT INTO messages (key, session, id, body, replay) VALUES (?, 1, ?, ?, ?)',
    );
    for (let index = from; index < MESSAGES; index += 2) {
      const body = { id: `m${index}`, role: 'user', content: `${index}`, createdAt: '2027' };
      // Broken JSON at the multiples of 3: the rescue must empty this column and still keep the
      // message.
      const replay = index % 3 ? '{"text":"whole"}' : '{"text":"cut o';
      insert.run(messageKey(1, index), body.id, JSON.stringify(body), replay);
    }
    if (from) store.exec("UPDATE messages SET mood = 'good', kind = 'new' WHERE key % 2");
    store.close();
  }
}

it.each([
  ['can still be read', () => {}],
  [
    'is lost',
    () => {
      const handle = openSync(file(), 'r+');
      // Overwrites the first page up to byte 4096, where the schema is, but spares the file
      // header, from which the page size is read.
      writeSync(handle, Buffer.alloc(3996, 0xff), 0, 3996, 100);
      closeSync(handle);
    },
  ],
])('keeps all messages with columns that are new, when the schema %s', (_, damage) => {
  fill();
  damage();
  const saved = join(folder, 'saved.sqlite');
  salvage(file(), saved, LATER);
  const store = openDatabase(saved, LATER);
  // Of the 100 even places 34 are multiples of 3, of the 100 odd ones 33; these come back without
  // their replay.
  expect(
    store
      .prepare('SELECT replay, mood, kind, count(*) AS count FROM messages GROUP BY 1, 2, 3')
      .all(),
  ).toEqual([
    { replay: null, mood: null, kind: 'usual', count: 34 },
    { replay: null, mood: 'good', kind: 'new', count: 33 },
    { replay: '{"text":"whole"}', mood: null, kind: 'usual', count: 66 },
    { replay: '{"text":"whole"}', mood: 'good', kind: 'new', count: 67 },
  ]);
  store.close();
});

it('begins anew with other devices: what is lost here must not be deleted there', () => {
  const store = openDatabase(file());
  store.exec(`
    INSERT INTO settings VALUES ('theme', '"dark"');
    INSERT INTO sync_records VALUES ('setting:theme', 'application', '{}', '=', '', NULL);
    INSERT INTO sync_vault VALUES ('met', '["application"]')`);
  store.close();
  const saved = join(folder, 'saved.sqlite');
  salvage(file(), saved);
  const renewed = openDatabase(saved);
  const count = (table: string) => renewed.prepare(`SELECT count(*) FROM ${table}`).pluck().get();
  // The one setting proves that rows were copied at all; the sync tables exist through the
  // migrations, but stay empty.
  expect(['settings', 'sync_records', 'sync_vault'].map(count)).toEqual([1, 0, 0]);
  renewed.close();
});
