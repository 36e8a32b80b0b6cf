// Two devices that share 10,000 providers, over a real server: what a run asks of it when nothing or
// one thing has changed, the first upload over a line of 10 Mbit/s beside the plain transfer of as many
// bytes, and how long host-core keeps others waiting while all that arrives.
import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import SqliteDatabase from 'better-sqlite3';
import type { HostCore } from '#test/host-core';
import { connectionTo, endAll, joinVault, later, server, startDevice } from '#test/sync-devices';
import { removeServers, startServerProxy } from '#test/webdav-servers';

const RECORDS = 10_000;
/**
 * In bytes a second: 10 Mbit/s are 1,250,000, so 2.5 MB need about two seconds.
 */
const LINE = 10_000_000 / 8;

const proxy = await startServerProxy(await server('webdav-server'));
later(proxy.stop);
const connection = connectionTo(proxy.url, 'appendOnly');

/**
 * The proxy's counters run on over the whole benchmark, so each piece of work is the difference
 * between two readings: 12 requests before and 15 after make 3. Work that overlaps with other
 * traffic through the proxy would be charged for that too.
 */
async function counted(work: () => Promise<unknown>) {
  const [requests, bytes] = [proxy.requests.length, proxy.bytes];
  const started = performance.now();
  await work();
  const ms = performance.now() - started;
  return { requests: proxy.requests.length - requests, bytes: proxy.bytes - bytes, ms };
}

/** The longest wait of a small request, asked again and again beside the work. */
async function longestWait(device: HostCore, work: () => Promise<unknown>): Promise<number> {
  let isOver = false;
  let longest = 0;
  // Starts before the work and sends one request at a time, with a pause of 2 ms after each. A
  // host that is blocked for 80 ms therefore shows up as one wait of about that length.
  const asking = (async () => {
    while (!isOver) {
      const asked = performance.now();
      await device.call('app.health');
      longest = Math.max(longest, performance.now() - asked);
      await new Promise((resolve) => setTimeout(resolve, 2));
    }
  })();
  await work();
  isOver = true;
  // A request still under way when the work ends is waited for and counted, as it may be the
  // longest.
  await asking;
  return longest;
}

async function fill(dataDir: string): Promise<void> {
  const database = new SqliteDatabase(join(dataDir, 'host-core.sqlite'));
  const put = database.prepare(`
    INSERT INTO providers (id, position, enabled, fields, updated_at) VALUES (?, ?, 1, ?, '')`);
  // A single transaction makes one commit of all the rows instead of 10,000.
  database.transaction(() => {
    for (let index = 0; index < RECORDS; index += 1) {
      const id = randomBytes(16).toString('hex');
      const fields = {
        name: `Provider ${index}`,
        vendorKey: 'custom',
        baseUrl: `https://${id}.test/v1`,
        authKind: 'api_key',
        apiStyle: 'chat_completions',
        models: [{ id: `m${index}` }],
      };
      put.run(id, index, JSON.stringify(fields));
    }
  })();
  database.close();
}

/**
 * The device runs once and ends again, because `fill` prepares its statement against a `providers`
 * table that must already exist. The rows then go straight into the file while no host is running
 * on it, and `one` starts on the same directory.
 */
const first = startDevice();
await first.call('app.health');
await first.end();
await fill(first.dataDir);
const one = startDevice(first.dataDir);
await one.call('configSync.configure', { ...connection, backupPassword: 'correct horse' });

// The limit is set only after `configure`, so that call is neither slowed nor counted. It stays
// for the plain transfer, which goes through the same proxy and is comparable only at the same
// rate.
proxy.rate = LINE;
const upload = await counted(() => one.call('configSync.syncNow'));
/**
 * Sends as many bytes as the proxy counted for the upload. If the upload took 4,000 ms and this
 * takes 3,200, the line below says 1.25 times.
 */
const plain = await counted(() =>
  fetch(`${proxy.url}plain`, {
    method: 'PUT',
    body: randomBytes(upload.bytes),
    headers: { authorization: `Basic ${btoa('somebody:secret')}` },
  }),
);
proxy.rate = Number.POSITIVE_INFINITY;
console.log(
  `first upload of ${RECORDS} records: ${(upload.bytes / 1e6).toFixed(2)} MB in ${upload.ms.toFixed(0)} ms, ` +
    `${(upload.ms / plain.ms).toFixed(2)} times the plain transfer`,
);

const nothing = await counted(() => one.call('configSync.syncNow'));
console.log(`nothing changed: ${nothing.requests} requests, ${nothing.ms.toFixed(0)} ms`);

// This setting is the one change between the run before, which had nothing to send, and the next.
await one.call('settings.set', { theme: 'dark' });
const change = await counted(() => one.call('configSync.syncNow'));
console.log(
  `one change: ${change.requests} requests, ${(change.bytes / 1024).toFixed(1)} KB, ${change.ms.toFixed(0)} ms`,
);

const other = startDevice();
await other.call('app.health');
/**
 * A second without work gives the wait that a request has anyway. It is subtracted below: 40 ms
 * while records arrive and 3 ms at rest are reported as 37.
 */
const atRest = await longestWait(other, () => new Promise((resolve) => setTimeout(resolve, 1000)));
const arriving = await longestWait(other, () => joinVault(other, connection));
/**
 * Counted on the receiving device, so the output shows how many records really came.
 */
const { providers } = await other.call('providers.list', {});
console.log(
  `${providers.length} records arrive: others wait ${(arriving - atRest).toFixed(0)} ms longer than at rest`,
);
await endAll();
removeServers();
