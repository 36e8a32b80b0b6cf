// What the desktop reads most, from a store with 2,000 sessions and 100,000 messages: pages of
// sessions beside the same from a small store, and searches beside bare queries of the same index.
import { copyFileSync } from 'node:fs';
import { join } from 'node:path';
import SqliteDatabase from 'better-sqlite3';
import { compare } from '#test/compare';
import { startHostCore, temporaryFolder } from '#test/host-core';
import { fillLargeStore, importSession } from '#test/large-store';

/**
 * Also the length of the session "short", which therefore fills one page exactly and has nothing
 * beyond it.
 */
const PAGE = 100;

const folder = temporaryFolder();
const small = await startHostCore(join(folder.path, 'small'));
await importSession(small, 'short', PAGE);
await importSession(small, 'long', 10_000);

const dataDir = join(folder.path, 'large');
await fillLargeStore(dataDir);
/**
 * Copied before host-core opens the large store, so the bare queries have a file of their own and
 * don't meet the host's connection.
 */
const copy = join(folder.path, 'copy.sqlite');
copyFileSync(join(dataDir, 'host-core.sqlite'), copy);
const large = await startHostCore(dataDir);

const page = { id: 'long', messageLimit: PAGE, contentLimit: 65_536 };
await compare(`the newest ${PAGE} messages`, {
  'a session that has no more': () => small.call('session.get', { ...page, id: 'short' }),
  'a session with 10,000': () => small.call('session.get', page),
  'the same beside 2,000 others': () => large.call('session.get', page),
});
/**
 * Differs from the page above just in its anchor, the message around which the page is taken.
 */
const middle = { ...page, messageAround: 'm5000' };
await compare(`${PAGE} messages in the middle of 10,000`, {
  'a store with two sessions': () => small.call('session.get', middle),
  'a store with 2,000 sessions': () => large.call('session.get', middle),
});
// The smallest request shows what the way to host-core and back costs by itself.
await compare('the smallest request, and the list of sessions', {
  'the smallest request': () => large.call('app.health'),
  'the list of 2,000 sessions': () => large.call('session.list'),
});

const database = new SqliteDatabase(copy);
/**
 * pluck makes each row its bare rowid, so the length of the result is the number of matches.
 */
const bare = database.prepare('SELECT rowid FROM search WHERE search MATCH ?').pluck();
for (const query of ['w1', 'w30', 'w1234', 'w19000']) {
  // The star asks for a prefix: "w1 *" finds w1 but also w10 and w1234.
  const expression = `${query} *`;
  await compare(`the first page for a word in ${bare.all(expression).length} messages`, {
    'a bare query for those that match, and an empty request': async () => {
      // This query runs in the benchmark's own process. The empty request after it adds the trip
      // to host-core that search.sessions has to make as well.
      bare.all(expression);
      await large.call('app.health');
    },
    'search.sessions': () => large.call('search.sessions', { query }),
  });
}

database.close();
await Promise.all([small.end(), large.end()]);
folder.remove();
