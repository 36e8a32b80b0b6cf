import { randomUUID } from 'node:crypto';
import { readFile, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { createInOrder } from '#main/core';
import { replaceFile } from '#node/files';
import type { KeyStore } from '#platform';
import { CodedError, messageOf } from '#shared/errors';
import type { RemoteHostSummary, SshHostMetadata } from '#shared/ipc';
import { record, recordsOf } from '#shared/values';
import type { Log } from './log.ts';
import { parseSshMetadata, type SshBootstrapOutcome } from './ssh/index.ts';

/** A machine that was paired. The secrets are in the clear, so it stays in memory. */
export interface RemoteHostRecord {
  hostKey: string;
  label: string;
  url: string;
  deviceToken: string;
  /** The password for ssh, where one is needed. */
  sshSecret?: string;
  metadata?: Record<string, unknown>;
}

interface RemoteHostFileRecord extends Omit<RemoteHostRecord, 'deviceToken' | 'sshSecret'> {
  encryptedDeviceToken: string;
  encryptedSshSecret?: string;
}

/** The machines of the user, in a file whose secrets only this user of this machine can read. */
export interface RemoteHostRegistry {
  /** Leaves out what can't be decrypted. Never fails. */
  list(): Promise<RemoteHostRecord[]>;
  /** Takes the place of an earlier record with the same key. */
  upsert(host: RemoteHostRecord): Promise<void>;
  remove(hostKey: string): Promise<void>;
  /** Fails with "REMOTE_STORAGE_UNAVAILABLE" where secrets can't be kept. */
  assertCanStore(): void;
}

export interface RemoteHostRegistryOptions {
  dataDir: string;
  fileName?: string;
  encryption: KeyStore;
  log?: Log;
}

const CURRENT_VERSION = 1;

interface RemoteHostsFile {
  version: typeof CURRENT_VERSION;
  /** The one stored last at the end. */
  hosts: RemoteHostFileRecord[];
}

export function sshMetadataOf({
  metadata,
}: Pick<RemoteHostRecord, 'metadata'>): SshHostMetadata | undefined {
  const ssh = record(metadata?.ssh);
  return metadata?.transport === 'ssh' && ssh ? parseSshMetadata(ssh) : undefined;
}

/** Whether the program there was ever reached over a sealed line. From then on, no other one will do. */
export const isSealed = ({ metadata }: Pick<RemoteHostRecord, 'metadata'>): boolean =>
  metadata?.sealed === true;

export const transportOf = (host: RemoteHostRecord): RemoteHostSummary['transport'] =>
  sshMetadataOf(host) ? 'ssh' : 'direct';

/** The record of a machine that was set up through ssh. */
export const sshHostRecord = ({
  hostKey,
  label,
  url,
  deviceToken,
  ssh,
  sshSecret,
}: Omit<SshBootstrapOutcome, 'forward' | 'steps'>): RemoteHostRecord => ({
  hostKey,
  label,
  url,
  deviceToken,
  ...(sshSecret && { sshSecret }),
  metadata: { transport: 'ssh', ssh, sealed: true },
});

export function createRemoteHostRegistry(options: RemoteHostRegistryOptions): RemoteHostRegistry {
  const { dataDir, fileName = 'remote-hosts.json', encryption, log } = options;
  const path = join(dataDir, fileName);
  const inOrder = createInOrder<'file'>();
  const encrypt = (text: string) => encryption.encrypt(text).toString('base64');
  const decrypt = (text: unknown) => encryption.decrypt(Buffer.from(String(text), 'base64'));

  /** Nothing for a file that can't be made sense of. */
  async function read(): Promise<RemoteHostFileRecord[] | undefined> {
    try {
      const file = record(JSON.parse(await readFile(path, 'utf8')));
      if (file?.version === CURRENT_VERSION && Array.isArray(file.hosts)) {
        return recordsOf(file.hosts) as unknown as RemoteHostFileRecord[];
      }
      log?.('warn', 'remote-hosts.json shape rejected; treating as empty', path);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
      log?.('error', 'remote-hosts.json read failed', messageOf(error));
    }
    return undefined;
  }

  /** A rejected file may belong to a later version, so it is put aside before it is replaced. */
  async function readToChange(): Promise<RemoteHostFileRecord[]> {
    const hosts = await read();
    if (!hosts) await rename(path, `${path}.${randomUUID()}.rejected`);
    return hosts ?? [];
  }

  function write(hosts: RemoteHostFileRecord[]): Promise<void> {
    const file: RemoteHostsFile = { version: CURRENT_VERSION, hosts };
    return replaceFile(path, `${JSON.stringify(file, null, 2)}\n`, 0o600);
  }

  function open(stored: RemoteHostFileRecord): RemoteHostRecord | undefined {
    const { hostKey, label, url, metadata, encryptedDeviceToken, encryptedSshSecret } = stored;
    const host = { hostKey, label, url, ...(metadata && { metadata }) };
    let deviceToken: string;
    try {
      deviceToken = decrypt(encryptedDeviceToken);
    } catch (error) {
      const data = { hostKey, error: messageOf(error) };
      log?.('warn', 'remote host record could not be decrypted; skipping', data);
      return undefined;
    }
    try {
      const sshSecret = encryptedSshSecret ? decrypt(encryptedSshSecret) : undefined;
      return { ...host, deviceToken, ...(sshSecret !== undefined && { sshSecret }) };
    } catch (error) {
      const data = { hostKey, error: messageOf(error) };
      log?.('warn', 'remote host ssh credential could not be decrypted; dropping it', data);
      return { ...host, deviceToken };
    }
  }

  function assertCanStore(): void {
    if (encryption.isAvailable()) return;
    throw new CodedError(
      'REMOTE_STORAGE_UNAVAILABLE',
      'the system has no key store for this user, so the token of the remote host is not written',
    );
  }

  return {
    assertCanStore,
    list: () =>
      inOrder('file', async () => ((await read()) ?? []).flatMap((stored) => open(stored) ?? [])),
    upsert: ({ deviceToken, sshSecret, ...host }) =>
      inOrder('file', async () => {
        assertCanStore();
        const others = (await readToChange()).filter(({ hostKey }) => hostKey !== host.hostKey);
        const stored: RemoteHostFileRecord = {
          ...host,
          encryptedDeviceToken: encrypt(deviceToken),
          ...(sshSecret && { encryptedSshSecret: encrypt(sshSecret) }),
        };
        await write([...others, stored]);
      }),
    remove: (hostKey) =>
      inOrder('file', async () => {
        const hosts = (await read()) ?? [];
        const rest = hosts.filter((host) => host.hostKey !== hostKey);
        if (rest.length === hosts.length) return;
        if (rest.length > 0) await write(rest);
        else await rm(path, { force: true });
      }),
  };
}
