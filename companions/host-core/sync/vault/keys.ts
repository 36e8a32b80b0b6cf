import { setTimeout as wait } from 'node:timers/promises';
import type { ConfigSyncRemoteMode } from '#shared/host';
import { SyncError } from '../failure.ts';
import type { RemoteFolder } from './folder.ts';
import { newVaultKey, readKeyFile, unwrapKey, wrapKey } from './key-file.ts';
import { randomName } from './names.ts';
import type { VaultKey } from './seal.ts';

export interface KeyFileAt {
  name: string;
  content: string;
}

export interface OpenVault {
  key: VaultKey;
  file: KeyFileAt;
}

const MAX_KEY_BYTES = 16 * 1024;
/** Time for another device to write the key of a vault that it has begun. */
const FIRST_KEY_MS = 10_000;
const LOOK_MS = 2000;

async function keyFiles(folder: RemoteFolder): Promise<KeyFileAt[] | undefined> {
  const listed = await folder.list('keys');
  const files = await Promise.all(
    (listed ?? []).map(async ({ name }) => {
      const content = await folder.get('keys', name, MAX_KEY_BYTES);
      return content ? [{ name, content: content.toString() }] : [];
    }),
  );
  return listed && files.flat().sort((a, b) => (a.name < b.name ? -1 : 1));
}

/** Of two keys, which two devices wrote at once, the same one counts for all. */
function soundOne(files: readonly KeyFileAt[]) {
  for (const at of files) {
    const file = readKeyFile(at.content);
    if (file) return { at, file };
  }
  return undefined;
}

function counting(files: readonly KeyFileAt[]) {
  const found = soundOne(files);
  if (found) return found;
  throw new SyncError('DAMAGED', 'the key file of the vault is damaged');
}

/** The key that a vault is closed with now; nothing while there is none that is whole. */
export async function currentKey(folder: RemoteFolder) {
  return soundOne((await keyFiles(folder)) ?? []);
}

function requireMode(found: ConfigSyncRemoteMode, mode: ConfigSyncRemoteMode): void {
  if (found === mode) return;
  throw new SyncError('INVALID', `the other devices use this vault in the mode "${found}"`);
}

async function putKey(folder: RemoteFolder, content: string): Promise<KeyFileAt> {
  const name = randomName();
  await folder.put('keys', name, Buffer.from(content));
  const written = await folder.get('keys', name, MAX_KEY_BYTES);
  if (written?.toString() !== content) throw new SyncError('SERVER', 'the key file was not kept');
  return { name, content };
}

/** Opens the vault with its password. Where there is none yet, it is made. */
export async function enterVault(
  folder: RemoteFolder,
  password: string,
  mode: ConfigSyncRemoteMode,
): Promise<OpenVault> {
  let files = await keyFiles(folder);
  if (!files?.length) {
    const isFirst = await folder.create();
    const end = Date.now() + (isFirst ? 0 : FIRST_KEY_MS);
    for (files = await keyFiles(folder); !files?.length && Date.now() < end; ) {
      await wait(LOOK_MS);
      files = await keyFiles(folder);
    }
    if (!files?.length) {
      if ((await folder.list('heads'))?.length) {
        throw new SyncError('DAMAGED', 'the key file is lost, until another device puts it back');
      }
      await putKey(folder, await wrapKey(newVaultKey(), password, mode));
      files = await keyFiles(folder);
    }
  }
  const { at, file } = counting(files ?? []);
  requireMode(file.mode, mode);
  return { key: await unwrapKey(file, password), file: at };
}

/** Takes a vault that is open along to another place, or finds it there already. */
export async function bringVault(
  folder: RemoteFolder,
  { key, file }: OpenVault,
  mode: ConfigSyncRemoteMode,
): Promise<OpenVault> {
  requireMode(readKeyFile(file.content)?.mode ?? mode, mode);
  const current = await currentKey(folder);
  if (current) {
    if (current.file.vault === key.id) return { key, file: current.at };
    throw new SyncError('LOCKED', 'another vault lies there: enter its password');
  }
  await folder.create();
  return { key, file: await putKey(folder, file.content) };
}

/** Closes the vault with another password. Nothing but the key file changes. */
export async function changeVaultPassword(
  folder: RemoteFolder,
  current: string,
  next: string,
  mode: ConfigSyncRemoteMode,
): Promise<OpenVault> {
  const files = (await keyFiles(folder)) ?? [];
  const { file } = counting(files);
  const key = await unwrapKey(file, current);
  await putKey(folder, await wrapKey(key, next, mode));
  for (const { name } of files) await folder.remove('keys', name);
  const [left] = (await keyFiles(folder)) ?? [];
  if (!left) throw new SyncError('SERVER', 'the key file was not kept');
  return { key, file: left };
}
