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

interface SoundKeyFile {
  at: KeyFileAt;
  file: NonNullable<ReturnType<typeof readKeyFile>>;
}

/**
 * The whole files of the key that counts, first the one that is used. Of two keys, which two devices
 * wrote at once, the same one counts for all.
 */
function soundOnes(files: readonly KeyFileAt[], old: readonly string[]): SoundKeyFile[] {
  const sound = files.flatMap((at) => {
    const file = old.includes(at.name) ? undefined : readKeyFile(at.content);
    return file ? [{ at, file }] : [];
  });
  return sound.filter(({ file }) => file.vault === sound[0]?.file.vault);
}

/** The key that a vault is closed with now; nothing while there is none that is whole. */
export async function currentKey(folder: RemoteFolder, old: readonly string[] = []) {
  return soundOnes((await keyFiles(folder)) ?? [], old)[0];
}

/**
 * Opens one of the files with the password. There are two while the password is changed, and where
 * that was broken off.
 */
async function openOne(files: readonly KeyFileAt[], password: string) {
  const sound = soundOnes(files, []);
  if (sound.length === 0) throw new SyncError('DAMAGED', 'the key file of the vault is damaged');
  for (const [index, { at, file }] of sound.entries()) {
    try {
      return { key: await unwrapKey(file, password), file: at };
    } catch (error) {
      const isOther = error instanceof SyncError && error.failure === 'PASSWORD';
      if (!isOther || index === sound.length - 1) throw error;
    }
  }
  throw new SyncError('PASSWORD', 'the vault has another password');
}

function requireMode(found: ConfigSyncRemoteMode, mode: ConfigSyncRemoteMode): void {
  if (found === mode) return;
  throw new SyncError('MODE', `the other devices use this vault in the mode "${found}"`);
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
  // Said first, since it needs no password.
  const [first] = soundOnes(files ?? [], []);
  if (first) requireMode(first.file.mode, mode);
  return openOne(files ?? [], password);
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

/**
 * Closes the vault with another password. Nothing but the key file changes. Names the files that no
 * longer count: from the moment that the new one is there, the password is changed.
 */
export async function changeVaultPassword(
  folder: RemoteFolder,
  current: string,
  next: string,
  mode: ConfigSyncRemoteMode,
): Promise<OpenVault & { old: string[] }> {
  const files = (await keyFiles(folder)) ?? [];
  const { key } = await openOne(files, current);
  const file = await putKey(folder, await wrapKey(key, next, mode));
  const old = files.map(({ name }) => name);
  await removeKeys(folder, old);
  return { key, file, old };
}

/** What is left of them when the line breaks is removed another time. */
export async function removeKeys(folder: RemoteFolder, names: readonly string[]): Promise<void> {
  for (const name of names) {
    for (let attempt = 0; attempt < 2; attempt += 1) {
      const isGone = await folder.remove('keys', name).then(
        () => true,
        () => false,
      );
      if (isGone) break;
    }
  }
}
