// Durable message appends through the line protocol, against a bare SQLite loop that makes the same
// promise: every message is on disk before the next step.
import { join } from 'node:path';
import SqliteDatabase from 'better-sqlite3';
import { compare } from '#test/compare';
import { message, startHostCore, temporaryFolder } from '#test/host-core';

const MESSAGES = 500;
const text = 'a message of ordinary length for an agent to read '.repeat(10);

const folder = temporaryFolder();
const database = new SqliteDatabase(join(folder.path, 'bare.sqlite'));
database.pragma('journal_mode = WAL');
database.pragma('synchronous = FULL');
database.exec('CREATE TABLE messages (id TEXT PRIMARY KEY, body TEXT)');
const insert = database.prepare('INSERT INTO messages VALUES (?, ?)');

const host = await startHostCore(join(folder.path, 'data'));
const { session } = await host.call('session.create', {});
let sent = 0;
const next = () => message(`m${++sent}`, text);
const append = () => host.call('session.appendMessage', { sessionId: session.id, message: next() });

const insertNext = () => {
  const stored = next();
  insert.run(stored.id, JSON.stringify(stored));
};

await compare(`${MESSAGES} messages`, {
  'a bare loop': () => {
    for (let index = 0; index < MESSAGES; index += 1) insertNext();
  },
  // No program that answers one request after the other can be faster: a disk that is written to
  // now and then takes longer than one that is kept busy.
  'a bare loop with an empty request in each round': async () => {
    for (let index = 0; index < MESSAGES; index += 1) {
      insertNext();
      await host.call('app.health');
    }
  },
  'one request after the other': async () => {
    for (let index = 0; index < MESSAGES; index += 1) await append();
  },
  'requests that come together': () => Promise.all(Array.from({ length: MESSAGES }, append)),
});

database.close();
await host.end();
folder.remove();
