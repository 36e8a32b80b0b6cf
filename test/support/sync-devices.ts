import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ConfigSyncConnectionInput, ConfigSyncRemoteMode } from '#shared/host';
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
