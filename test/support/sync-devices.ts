import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type {
  ConfigSyncConnectionInput,
  ConfigSyncRemoteMode,
  ConfigSyncState,
} from '#shared/host';
import { CATEGORIES } from '../../companions/host-core/sync/categories.ts';
import { HostCore, type HostCoreOptions } from './host-core.ts';
import { type ServerName, startWebDavServer } from './webdav-servers.ts';

export const PASSWORD = 'correct horse';
const ends: (() => unknown)[] = [];

/** Notes a task for the end of the test; the last one comes first. */
export const later = (end: () => unknown): void => void ends.push(end);

export async function endAll(): Promise<void> {
  for (const end of ends.splice(0).reverse()) await end();
}

export function connectionTo(
  endpoint: string,
  remoteMode: ConfigSyncRemoteMode = 'strict',
  isWhole = true,
): ConfigSyncConnectionInput {
  const categories = Object.fromEntries(
    CATEGORIES.map((name) => [name, isWhole || !/credentials|memory/.test(name)]),
  ) as ConfigSyncConnectionInput['categories'];
  return {
    endpoint,
    username: 'somebody',
    appPassword: 'secret',
    directory: 'wexa-desktop/vault',
    deviceLabel: 'Test',
    categories,
    includeSecrets: isWhole,
    includeMemory: isWhole,
    automaticSync: true,
    remoteMode,
  };
}

/** Host-core as on a device of its own, with a home folder beside its data. */
export function startDevice(
  folder = mkdtempSync(join(tmpdir(), 'device-')),
  options?: HostCoreOptions,
): HostCore {
  const device = new HostCore(folder, { home: folder, ...options });
  later(async () => {
    await device.end();
    rmSync(folder, { recursive: true, force: true });
  });
  return device;
}

/** One that meets the others only when the test says so, however long its steps take. */
export const startQuietDevice = (folder?: string, options?: HostCoreOptions): HostCore =>
  startDevice(folder, { isAskedOnly: true, ...options });

/** An empty place for a vault, with the folder in which the server keeps it. */
export async function startVault() {
  const running = await startWebDavServer('webdav-server');
  later(running.stop);
  const connection = connectionTo(running.url, 'appendOnly');
  const folder = join(running.folder, ...connection.directory.split('/'));
  return { connection, folder, url: running.url };
}

/** The address of a server that is new and empty. */
export async function server(name: ServerName): Promise<string> {
  const running = await startWebDavServer(name);
  later(running.stop);
  return running.url;
}

export async function joinVault(
  device: Pick<HostCore, 'call'>,
  connection: ConfigSyncConnectionInput,
): Promise<void> {
  await device.call('configSync.configure', { ...connection, backupPassword: PASSWORD });
  await device.call('configSync.syncNow');
}

/** A provider with a key that somebody has entered. */
export const PROVIDER = {
  name: 'Mine',
  baseUrl: 'https://models.test/v1',
  authKind: 'api_key',
  vendorKey: 'custom',
  apiStyle: 'chat_completions',
  models: [{ id: 'm' }],
  secretValue: 'very-secret-key',
} as const;

export const syncNow = (device: HostCore) => device.call('configSync.syncNow');

/** Each twice, so that both have seen what came of it. */
export async function syncTwice(one: HostCore, other: HostCore): Promise<ConfigSyncState> {
  for (const device of [one, other, one]) await syncNow(device);
  return syncNow(other);
}

/** Allows all that could do harm. What two devices disagree about stays open. */
export async function approveAll(device: HostCore): Promise<void> {
  for (let round = 0; round < 5; round += 1) {
    const { pendingApprovals = [] } = await device.call('configSync.getState');
    for (const { id, digest, reason } of pendingApprovals) {
      if (reason === 'conflict' || reason === 'mapping') continue;
      await device.call('configSync.approve', { approvalId: id, digest });
    }
  }
}

/** A file of a skill. */
export const skill = (device: HostCore, ...names: string[]) =>
  join(device.dataDir, 'agents', 'skills', ...names);

export function write(path: string, text: string | Buffer): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

export const read = (path: string) => (existsSync(path) ? readFileSync(path, 'utf8') : undefined);
