// What the desktop reads most, from a store with 2,000 sessions and 100,000 messages: pages of
// sessions beside the same from a small store, and searches beside bare queries of the same index.
import { copyFileSync } from 'node:fs';
import { join } from 'node:path';
import SqliteDatabase from 'better-sqlite3';
import { compare } from '#test/compare';
import { type HostCore, message, startHostCore, temporaryFolder } from '#test/host-core';

const SESSIONS = 2000;
const MESSAGES_EACH = 45;
const LONG_SESSION = 10_000;

/** Words as common as in a language: a few nearly everywhere, most of them rare. */
const word = () => `w${Math.floor(20_000 ** Math.random())}`;
const text = () => Array.from({ length: 60 }, word).join(' ');
const transcript = (count: number) =>
  Array.from({ length: count }, (_, index) => message(`m${index}`, text()));

const importLong = (host: HostCore) =>
  host.call('session.import', {
    session: { id: 'long', title: 'A long session' },
    messages: transcript(LONG_SESSION),
  });

const folder = temporaryFolder();
const small = await startHostCore(join(folder.path, 'small'));
await importLong(small);

const dataDir = join(folder.path, 'large');
let large = await startHostCore(dataDir);
await importLong(large);
for (let index = 0; index < SESSIONS; index += 1) {
  await large.call('session.import', {
    session: { id: `s${index}`, title: text().slice(0, 40) },
    messages: transcript(MESSAGES_EACH),
  });
}
await large.call('search.sessions', { query: 'w1' });
await large.end();
const copy = join(folder.path, 'copy.sqlite');
copyFileSync(join(dataDir, 'host-core.sqlite'), copy);
large = await startHostCore(dataDir);

const page = { id: 'long', messageLimit: 100, contentLimit: 65_536 };
await compare('the newest 100 of 10,000 messages', {
  'a store with one session': () => small.call('session.get', page),
  'a store with 2,000 sessions': () => large.call('session.get', page),
});
const middle = { ...page, messageAround: 'm5000' };
await compare('100 messages in the middle of 10,000', {
  'a store with one session': () => small.call('session.get', middle),
  'a store with 2,000 sessions': () => large.call('session.get', middle),
});
await compare('the smallest request, and the list of sessions', {
  'the smallest request': () => large.call('app.health'),
  'the list of 2,000 sessions': () => large.call('session.list'),
});

const database = new SqliteDatabase(copy);
const bare = database.prepare('SELECT rowid FROM search WHERE search MATCH ?').pluck();
for (const query of ['w1', 'w30', 'w1234', 'w19000']) {
  const expression = `${query} *`;
  await compare(`the first page for a word in ${bare.all(expression).length} messages`, {
    'a bare query for those that match': () => bare.all(expression),
    'search.sessions': () => large.call('search.sessions', { query }),
  });
}

database.close();
await Promise.all([small.end(), large.end()]);
folder.remove();
