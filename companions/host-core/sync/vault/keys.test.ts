/*
 * Changes the password of a vault on a test server while something goes wrong, then checks which
 * passwords still open it. One case breaks the removal of old key files, the other brings an old
 * state of the server back.
 */
import { expect, it } from 'vitest';
import { copyOf, Server } from '#test/sync-machines';
import { openDatabase } from '../../database/open.ts';
import { SyncError } from '../failure.ts';
import { createMemory } from '../memory.ts';
import type { RemoteFolder } from './folder.ts';
import { changeVaultPassword, enterVault } from './keys.ts';
import { Vault } from './vault.ts';

const [OLD, NEW] = ['correct horse', 'battery staple'];

it('takes a password for changed once its file is there, though the line breaks then', async () => {
  const folder = new Server().folderFor(0, false);
  await enterVault(folder, OLD, 'strict');
  const broken: RemoteFolder = {
    ...folder,
    // Removal fails on each attempt, so the old key file stays beside the new one.
    remove: () => Promise.reject(new SyncError('NETWORK', 'the line is broken')),
  };
  await changeVaultPassword(broken, OLD, NEW, 'strict');
  await enterVault(folder, NEW, 'strict');
  // Both files are tried, and the failure of the last one is what comes out.
  await expect(enterVault(folder, 'wrong one', 'strict')).rejects.toThrow('CONFIG_SYNC_PASSWORD');
});

it('lets nobody in with the old password after the server was set back', async () => {
  const server = new Server();
  const folder = server.folderFor(0, false);
  await enterVault(folder, OLD, 'strict');
  const past = copyOf(server.files);
  const { key, file, old } = await changeVaultPassword(folder, OLD, NEW, 'strict');
  // Now only the old key file lies there, and the new one is known to the memory alone.
  server.files = past;
  const memory = createMemory(openDatabase(':memory:'));
  memory.set('keyFile', file);
  memory.set('oldKeyFiles', old);
  await new Vault({ folder, memory, key, mode: 'strict' }).keepKey();
  await expect(enterVault(folder, OLD, 'strict')).rejects.toThrow('CONFIG_SYNC_PASSWORD');
  expect((await enterVault(folder, NEW, 'strict')).key).toEqual(key);
});
