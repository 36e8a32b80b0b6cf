/*
 * Runs the registry against real files in a temporary folder, with a key store that merely
 * reverses bytes. Most tests write through one registry and read through a new one, so they check
 * what reached the disk. The table at the end needs no file: it gives metadata straight to the ssh
 * parser.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { temporaryFolder } from '#test/host-core';
import { createRemoteHostRegistry, type RemoteHostRecord, sshMetadataOf } from './registry.ts';

/** Turns texts around, which is enough to tell them from the clear ones. */
const keyStore = {
  isAvailable: () => true,
  encrypt: (text: string) => Buffer.from(text).reverse(),
  // Fails for a text that does not start with "secret". A test can thus store "other", which
  // encrypts well and throws only when it is read.
  decrypt(bytes: Buffer) {
    // Copies first, because reverse() works in place and would change the caller's buffer.
    const text = Buffer.from(bytes).reverse().toString();
    if (!text.startsWith('secret')) throw new Error('another user has encrypted this');
    return text;
  },
};
const host = (hostKey: string, more: Partial<RemoteHostRecord> = {}): RemoteHostRecord => ({
  hostKey,
  label: hostKey,
  url: 'ws://127.0.0.1:1/',
  deviceToken: 'secret token',
  ...more,
});

let dataDir: string;
const file = () => join(dataDir, 'remote-hosts.json');
// Vitest calls the returned function after each test, which removes the folder.
beforeEach(() => {
  const folder = temporaryFolder();
  dataDir = folder.path;
  return folder.remove;
});
const open = (encryption = keyStore) => createRemoteHostRegistry({ dataDir, encryption });

it('keeps hosts that are stored at the same time, with no secret in the clear', async () => {
  const registry = open();
  const hosts = [host('a', { sshSecret: 'secret password' }), host('b'), host('c')];
  // Each upsert reads the whole file and writes it back, so without the registry's queue one would
  // overwrite another's host.
  await Promise.all(hosts.map(registry.upsert));
  expect(await open().list()).toEqual(hosts);
  const stored = readFileSync(file(), 'utf8');
  for (const secret of ['secret token', 'secret password']) {
    expect(stored).not.toContain(secret);
    // The file holds base64, so a secret that was encoded but not encrypted would show up here.
    expect(stored).not.toContain(Buffer.from(secret).toString('base64'));
  }
  expect(statSync(file()).mode & 0o777).toBe(0o600);

  // Removing the last host deletes the file instead of writing an empty list.
  await Promise.all(['a', 'b', 'c'].map(registry.remove));
  expect(readdirSync(dataDir)).toEqual([]);
});

it('stores nothing where secrets can not be kept', async () => {
  const registry = open({ ...keyStore, isAvailable: () => false });
  await expect(registry.upsert(host('a'))).rejects.toMatchObject({
    errorCode: 'REMOTE_STORAGE_UNAVAILABLE',
  });
  expect(readdirSync(dataDir)).toEqual([]);
});

it('leaves out a host whose token is of no use here, but does not forget it', async () => {
  await open().upsert(host('theirs', { deviceToken: 'other' }));
  // A bad ssh secret costs only the password, while a bad token hides the host. This second upsert
  // carries the first record over still encrypted, so it survives.
  await open().upsert(host('ours', { sshSecret: 'other' }));
  expect(await open().list()).toEqual([host('ours')]);
  expect(readFileSync(file(), 'utf8')).toContain('theirs');
});

it('puts a file aside that it can not read, before it writes its own', async () => {
  const later = '{"version":2,"hosts":{}}';
  writeFileSync(file(), later);
  // Listing leaves the rejected file in place; only the upsert renames it.
  expect(await open().list()).toEqual([]);
  await open().upsert(host('a'));
  const aside = readdirSync(dataDir).find((name) => name.endsWith('.rejected'));
  expect(readFileSync(join(dataDir, aside ?? ''), 'utf8')).toBe(later);
});

const SSH = { host: ' box ', remotePort: 9000 };
// One bad field makes the whole result undefined.
it.each([
  ['what was stored', SSH, { host: 'box', remotePort: 9000, version: '' }],
  [
    'another way to log in than a password',
    { ...SSH, auth: 'key' },
    { ...SSH, host: 'box', version: '' },
  ],
  ['no port of the program', { host: 'box' }, undefined],
  ['a port that there is not', { ...SSH, port: 0 }, undefined],
  ['a user that ssh would take for an option', { ...SSH, user: '-oProxyCommand=x' }, undefined],
])('reads the way through ssh: %s', (_, ssh, expected) => {
  expect(sshMetadataOf({ metadata: { transport: 'ssh', ssh } })).toEqual(expected);
});
