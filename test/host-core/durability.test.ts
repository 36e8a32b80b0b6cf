/*
 * Starts host-core processes on temporary folders, harms them or their files, and checks what the
 * next process on the same folder still finds. The harm ranges from kills, hangs and a full disk
 * to cut files, a newer or older schema and a key that is away. A test has to end or lose one
 * process before it touches the files or starts the next, since both work on the same store. What
 * a host has acknowledged is the measure: it must be there after the restart.
 */
import { execFile, execFileSync } from 'node:child_process';
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import SqliteDatabase from 'better-sqlite3';
import { afterEach, expect, it, vi } from 'vitest';
import { HOST_CORE, HostCore, message, startHostCore, temporaryFolder } from '#test/host-core';
import { importSession } from '#test/large-store';
import { MIGRATIONS } from '../../companions/host-core/database/migrations.ts';
import { openDatabase } from '../../companions/host-core/database/open.ts';

const folders: { remove(): void }[] = [];
const newFolder = () => {
  const folder = temporaryFolder();
  folders.push(folder);
  return folder.path;
};
afterEach(() => {
  // splice(0) empties the list while handing out its folders, so none is removed a second time
  // after the next test.
  for (const folder of folders.splice(0)) folder.remove();
});

/**
 * Gives the ids in the order in which the host returns the messages, and an empty list when there
 * is no such session.
 */
async function storedIds(host: HostCore, id: string): Promise<string[]> {
  const { session } = await host.call('session.get', { id });
  return session?.messages.map((stored) => stored.id) ?? [];
}

it('does without single settings and providers that are damaged', async () => {
  const folder = newFolder();
  const host = await startHostCore(folder);
  const settings = { theme: 'dark', language: 'de', fontScale: 1, imageGeneration: null };
  await host.request('settings.set', { ...settings, ofAPlugin: [1] });
  const provider = { baseUrl: 'http://a', authKind: 'none' };
  for (const name of ['Cut', 'Whole']) {
    await host.request('providers.create', { ...provider, name });
  }
  await host.end();

  const store = new SqliteDatabase(join(folder, 'host-core.sqlite'));
  // Four rows are damaged in different ways: '7' and '["de"]' are JSON of the wrong type, '1.' is
  // not JSON at all, and the provider's fields break off after 20 characters.
  store.exec(`
    UPDATE settings SET value = '7' WHERE name = 'theme';
    UPDATE settings SET value = '["de"]' WHERE name = 'language';
    UPDATE settings SET value = '1.' WHERE name = 'fontScale';
    UPDATE providers SET fields = substr(fields, 1, 20) WHERE fields LIKE '%Cut%'`);
  store.close();
  const next = await startHostCore(folder);
  // The damaged settings are left out rather than replaced by defaults, while a stored null counts
  // as a value and stays.
  expect(await next.call('settings.get')).toEqual({ imageGeneration: null, ofAPlugin: [1] });
  expect(await next.call('providers.list')).toMatchObject({ providers: [{ name: 'Whole' }] });
  await next.end();
  // Four rows were damaged, but two complaints are expected.
  expect(next.errorOutput.match(/is unreadable/g)).toHaveLength(2);
});

it('has every acknowledged message once after a kill in the middle of a thousand', async () => {
  const folder = newFolder();
  let host = await startHostCore(folder);
  const { session } = await host.call('session.create', { title: 'Kill' });
  const acknowledged: string[] = [];
  let killed: Promise<void> | undefined;
  // Array.from calls this with an undefined item and the index. Sender 3 sends m3, m53, m103 and
  // so on, waiting for each answer, so that up to 50 messages are under way at any moment.
  const sender = async (_: unknown, sender: number) => {
    for (let index = sender; index < 1000; index += 50) {
      const sent = message(`m${index}`, 'one of a thousand '.repeat(20));
      await host.call('session.appendMessage', { sessionId: session.id, message: sent });
      // Reached only after the host has answered, so the list never names a message that was
      // merely sent.
      acknowledged.push(sent.id);
      // The length grows by one at a time and passes 300 once, so there is a single kill.
      if (acknowledged.length === 300) killed = host.kill();
    }
  };
  // After the kill the open calls fail and end their senders, which must not fail the test.
  await Promise.allSettled(Array.from({ length: 50 }, sender));
  await killed;
  // Proves that the kill came before the work was done.
  expect(acknowledged.length).toBeLessThan(1000);

  host = await startHostCore(folder);
  const stored = await storedIds(host, session.id);
  // The store may hold more than was acknowledged, as a message can be written and its answer
  // lost. So the check asks for no duplicates and for all acknowledged ids, not for equal lists.
  expect(new Set(stored).size).toBe(stored.length);
  expect(stored).toEqual(expect.arrayContaining(acknowledged));
  await host.end();
});

it.skipIf(process.platform === 'win32')(
  'refuses what no longer fits on the disk, and keeps the rest readable',
  async () => {
    const folder = newFolder();
    let host = await startHostCore(folder, { fileBlocks: 4000 });
    const { session } = await host.call('session.create', { title: 'Full' });
    const outcomes = await Promise.allSettled(
      Array.from({ length: 60 }, async (_, index) => {
        // Ten messages of 40,000 characters and fifty of 60,000 make 3.4 million, more than the
        // limit lets in.
        const sent = message(`m${index}`, `${index} `.repeat(20_000));
        await host.call('session.appendMessage', { sessionId: session.id, message: sent });
        return sent.id;
      }),
    );
    // allSettled keeps the order of the calls, so this is the order of sending with the refused
    // ones left out. The stored ids are compared with it in order.
    const acknowledged = outcomes.flatMap((outcome) =>
      outcome.status === 'fulfilled' ? outcome.value : [],
    );
    expect(acknowledged.length).toBeGreaterThan(0);
    expect(acknowledged.length).toBeLessThan(60);
    expect(await storedIds(host, session.id)).toEqual(acknowledged);
    // The indexing that goes on by itself must not fall over either.
    await vi.waitFor(() => expect(host.errorOutput).toContain('not indexed'));
    await host.end();

    // Without the limit this time: the same messages must be there, and the store must take new
    // ones again.
    host = await startHostCore(folder);
    expect(await storedIds(host, session.id)).toEqual(acknowledged);
    await host.call('session.appendMessage', { sessionId: session.id, message: message('after') });
    await host.end();
  },
);

it.skipIf(process.platform === 'win32')(
  'leaves the store to its successor when it hangs and its parent has died',
  async () => {
    const folder = newFolder();
    const hang = join(folder, 'hang.cjs');
    // The endless loop blocks the event loop, so this process can no longer notice that its input
    // has closed or that its parent is gone.
    writeFileSync(hang, `process.on('SIGUSR2', () => { for (;;); });`);
    // This host-core answers once, so it has the store, and then never again.
    const parent = `
      const { spawn } = require('node:child_process');
      const child = spawn(process.execPath, ['--require', '${hang}', '${HOST_CORE}']);
      child.stdin.write('{"id": 1, "method": "app.health"}\\n');
      child.stdout.once('data', () => {
        child.kill('SIGUSR2');
        setTimeout(() => process.exit(0), 500);
      });`;
    const env = { ...process.env, WEXA_DESKTOP_DATA_DIR: folder };
    // Returns when the parent has exited, half a second after the signal, and leaves the hanging
    // child behind. The child has inherited the data folder through the environment.
    execFileSync(process.execPath, ['-e', parent], { env });
    // Starting and ending normally is the whole check, as it needs the store that the hanging
    // process had.
    await (await startHostCore(folder)).end();
  },
);

it('refuses the data of a newer version in words that the desktop reads', async () => {
  const folder = newFolder();
  await (await startHostCore(folder)).end();
  const database = new SqliteDatabase(join(folder, 'host-core.sqlite'));
  // The version is read from a fresh store, so the test keeps up with new migrations. If 12 is
  // supported, 13 is written, and the message must name both.
  const supported = Number(database.pragma('user_version', { simple: true }));
  database.pragma(`user_version = ${supported + 1}`);
  database.close();

  // This process is meant to give up, so the test waits for its exit code.
  const host = new HostCore(folder);
  expect(await host.exit).not.toBe(0);
  expect(host.errorOutput).toContain(
    `database schema version ${supported + 1} is newer than supported ${supported}`,
  );
});

it.each([
  ['cut in half', (file: string) => truncateSync(file, statSync(file).size / 2), 'malformed'],
  ['emptied', (file: string) => truncateSync(file, 0), 'it is empty'],
])('says that its file was %s, and saves what it can when asked', async (_, damage, words) => {
  const folder = newFolder();
  const file = join(folder, 'host-core.sqlite');
  let host = await startHostCore(folder);
  // 40 sessions of 30 messages make the file big enough for more than ten sessions to be left in
  // its first half.
  for (let index = 0; index < 40; index += 1) await importSession(host, `s${index}`, 30);
  await host.call('secrets.set', { secretRef: 'a', value: 'b' });
  await host.end();
  damage(file);
  // The bytes after the damage, to check that renewing puts the damaged file aside unchanged.
  const left = readFileSync(file);

  host = new HostCore(folder);
  expect(await host.exit).not.toBe(0);
  expect(host.errorOutput).toContain(`the store "${file}" is damaged: `);
  expect(host.errorOutput).toContain(words);

  const env = { ...process.env, WEXA_DESKTOP_DATA_DIR: folder };
  execFileSync(process.execPath, [HOST_CORE, '--renew-store'], { env });
  expect(readFileSync(`${file}.damaged`).equals(left)).toBe(true);
  // As after a first try whose last step has failed.
  renameSync(file, `${file}.new`);
  // Now the store's own name is free, with the renewed store under .new and the old one under
  // .damaged. A second run has to finish from there and not begin with an empty store.
  execFileSync(process.execPath, [HOST_CORE, '--renew-store'], { env });
  host = await startHostCore(folder);
  const { sessions } = await host.call('session.list');
  // One line for both cases: the halved file must give back more than ten sessions, the emptied
  // one cannot.
  expect(sessions.length > 10).toBe(left.length > 0);
  // If part of a session was lost, its count must have been brought into line with the messages
  // that are left.
  for (const { id, messageCount } of sessions) {
    expect(await storedIds(host, id)).toHaveLength(messageCount ?? 0);
  }
  await host.call('session.create', {});
  await host.end();
});

it('loses nothing when a store is renewed several times at once', async () => {
  const folder = newFolder();
  const file = join(folder, 'host-core.sqlite');
  let host = await startHostCore(folder);
  await host.call('session.create', { title: 'Kept', mode: 'agent' });
  await host.end();
  // Cuts off just the last 8192 bytes, so that the one session can still be saved.
  truncateSync(file, statSync(file).size - 8192);
  const env = { ...process.env, WEXA_DESKTOP_DATA_DIR: folder };
  // The asynchronous execFile lets the four processes overlap, where execFileSync would run them
  // one after the other.
  const renew = () => promisify(execFile)(process.execPath, [HOST_CORE, '--renew-store'], { env });
  // On a busy machine, one may not have its turn in time.
  await Promise.allSettled([renew(), renew(), renew(), renew()]);
  host = await startHostCore(folder);
  expect(await host.call('session.list')).toMatchObject({ sessions: [{ title: 'Kept' }] });
  await host.end();
});

it('does without what takes changes back when its file is damaged', async () => {
  const folder = newFolder();
  await (await startHostCore(folder)).end();
  // Plain text without the header of an SQLite file. The host must start all the same and move it
  // aside under another name.
  writeFileSync(join(folder, 'reviews.sqlite'), 'no database '.repeat(1000));
  await (await startHostCore(folder)).end();
  expect(readdirSync(folder)).toContain('reviews.sqlite.damaged');
});

it('starts without what takes changes back where its file may not be opened', async () => {
  const folder = newFolder();
  // A folder in place of the file cannot be opened as a database, whatever rights the user of the
  // test has.
  mkdirSync(join(folder, 'reviews.sqlite'));
  const host = await startHostCore(folder);
  expect(await host.call('session.list')).toEqual({ sessions: [] });
  await host.end();
});

it('takes the data of an older version along', async () => {
  const folder = newFolder();
  // With just the first migration applied, this is a store of the oldest schema. The host has to
  // apply the rest when it starts.
  const older = openDatabase(join(folder, 'host-core.sqlite'), MIGRATIONS.slice(0, 1));
  // Values are stored as JSON, hence the double quotes inside the SQL string.
  older.exec(`INSERT INTO settings VALUES ('theme', '"dark"')`);
  older.close();
  const host = await startHostCore(folder);
  expect(await host.call('settings.get')).toEqual({ theme: 'dark' });
  await host.call('session.create', { mode: 'plan', projectPath: folder });
  expect(await host.call('plans.pending')).toEqual({ plans: [] });
  await host.end();
});

it('answers all that was asked before its input ended, and ends', async () => {
  const folder = newFolder();
  const host = await startHostCore(folder);
  const { session } = await host.call('session.create', { permissionMode: 'auto' });
  // Not awaited, so that the command is still running when the input ends. The same goes for the
  // fifty messages below.
  const running = host.call('tools.execute', {
    sessionId: session.id,
    toolCallId: 'call',
    toolName: 'Bash',
    args: { command: 'sleep 30' },
  });
  const sent = Array.from({ length: 50 }, (_, index) =>
    host.call('session.appendMessage', { sessionId: session.id, message: message(`m${index}`) }),
  );
  const started = performance.now();
  expect(await host.end()).toBe(0);
  // The command would sleep for 30 seconds, so ending within 20 means that it was broken off and
  // not waited for.
  expect(performance.now() - started).toBeLessThan(20_000);
  await expect(Promise.all(sent)).resolves.toHaveLength(50);
  // The broken off call is still answered, with an error as its result, and does not reject.
  expect(await running).toMatchObject({ isError: true });
});

it('keeps secrets whose key lies in a key store that is away', async () => {
  const folder = newFolder();
  const file = join(folder, 'host-core.key');
  const secret = { secretRef: 'a', value: 'kept' };
  let host = await startHostCore(folder);
  await host.call('secrets.set', secret);
  await host.end();
  const key = readFileSync(file);

  // The key file now points to an entry that the key store does not have, in place of the key
  // itself.
  writeFileSync(file, '{"keyStoreEntry":"elsewhere"}');
  host = await startHostCore(folder);
  const closed = { errorCode: 'KEY_STORE_CLOSED' };
  await expect(host.call('secrets.getForRuntime', secret)).rejects.toMatchObject(closed);
  await expect(host.call('secrets.set', secret)).rejects.toMatchObject(closed);
  // Whether a secret exists can be told without the key, so this still answers while reading and
  // writing are refused.
  expect(await host.call('secrets.has', secret)).toEqual({ has: true });
  await host.end();

  writeFileSync(file, key);
  host = await startHostCore(folder);
  // With the old key back the value is readable, so the time without it has spoilt nothing.
  expect(await host.call('secrets.getForRuntime', secret)).toEqual({ value: 'kept' });
  await host.end();
});

it('keeps secrets unreadable in its files', async () => {
  const folder = newFolder();
  let host = await startHostCore(folder);
  const secretValue = 'sk-a-key-that-nobody-else-may-read';
  const { provider } = await host.call('providers.create', {
    name: 'Service',
    vendorKey: 'tessary',
    baseUrl: 'https://example.invalid/v1',
    authKind: 'api_key',
    apiStyle: 'responses',
    models: [{ id: 'one' }],
    secretValue,
  });
  expect(provider).toMatchObject({ hasSecret: true, models: [{ id: 'one' }] });
  await host.end();

  // Looks through each file in the folder and below it, after the host has ended and written what
  // it had to write.
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const content = readFileSync(join(entry.parentPath, entry.name));
    // Compares bytes, as some files are binary. The name of the file is the message if the check
    // fails.
    expect(content.includes(secretValue), entry.name).toBe(false);
  }
  host = await startHostCore(folder);
  // Shows that the secret was kept and not just left out of the files.
  expect(await host.call('providers.getSecret', { id: provider.id })).toEqual({
    value: secretValue,
  });
  await host.end();
});
