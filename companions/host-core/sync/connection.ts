/*
 * Keeps the settings of the vault this device shares, holds the key that opens it, and builds the
 * folder client through which the vault is reached. Settings and the key file lie in `memory`, the
 * key and the server password in `secrets`; the key is also held in a field once it has been read.
 * `configure`, `unlock` and `changePassword` all end in `#keep`, which compares the vault's id
 * with the one known before and drops what was learnt about another vault. Nothing here puts these
 * calls in a row: the caller has to run them one after another.
 */
import type { ConfigSyncCategory, ConfigSyncConnectionInput } from '#shared/host';
import type { Secrets } from '../providers/secrets.ts';
import { CATEGORIES } from './categories.ts';
import { SyncError } from './failure.ts';
import type { Ledger } from './ledger.ts';
import type { Memory } from './memory.ts';
import type { Ways } from './network.ts';
import type { RemoteFolder } from './vault/folder.ts';
import { bringVault, changeVaultPassword, enterVault, type OpenVault } from './vault/keys.ts';
import { probeServer } from './vault/probe.ts';
import type { VaultKey } from './vault/seal.ts';
import { createWebDavFolder, type WebDavConnection } from './vault/webdav.ts';

const PASSWORD = 'sync:password';
const KEY = 'sync:key';

export interface ConnectionOptions {
  ways: Ways;
  memory: Memory;
  secrets: Secrets;
  ledger: Ledger;
}

/** The vault that this device shares: where it lies, and what opens it. */
export class Connection {
  readonly #options: ConnectionOptions;
  /**
   * Filled by the first `key()` that can read it or by `#keep`, and emptied by `lock` and
   * `disconnect`.
   */
  #key: VaultKey | undefined;

  constructor(options: ConnectionOptions) {
    this.#options = options;
  }

  get isConfigured(): boolean {
    return this.#options.memory.get('connection') !== undefined;
  }

  /** Nothing while the vault has to be unlocked here, or the system's key store is closed. */
  key(): VaultKey | undefined {
    if (this.#key || !this.isConfigured) return this.#key;
    try {
      // A missing entry is read as the JSON text `null`, which leaves the field as it was.
      const stored = JSON.parse(this.#options.secrets.read(KEY) ?? 'null');
      if (stored) this.#key = { id: stored.id, bytes: Buffer.from(stored.bytes, 'base64') };
    } catch {
      // Counts as locked for now. The field stays empty, so the next call reads the store again.
      return undefined;
    }
    return this.#key;
  }

  requireKey(): VaultKey {
    const key = this.key();
    if (key) return key;
    throw new SyncError('LOCKED', 'the vault has to be unlocked first');
  }

  /** In the order in which they are put in force. */
  categories(): ConfigSyncCategory[] {
    // Without a connection nothing is chosen, and the list is empty.
    const chosen = this.#options.memory.get('connection')?.categories;
    return CATEGORIES.filter((category) => chosen?.[category]);
  }

  async #server(given: ConfigSyncConnectionInput): Promise<WebDavConnection> {
    const { endpoint, username, directory, appPassword } = given;
    const address = endpoint.trim();
    // Empty parts vanish: `/a//b/` becomes `a/b`. The result is what `configure` stores and
    // compares.
    const folders = directory.split('/').filter(Boolean);
    if (folders.length === 0 || folders.some((name) => name === '.' || name === '..')) {
      throw new SyncError('INVALID', 'the vault needs a folder of its own');
    }
    const kept = this.#options.memory.get('connection');
    // The password was given for one server: no other one gets it.
    const isSameServer =
      kept && URL.canParse(address) && new URL(kept.endpoint).origin === new URL(address).origin;
    const password = appPassword || (isSameServer && this.#options.secrets.read(PASSWORD)) || '';
    const dispatcher = await this.#options.ways.to(address);
    return { endpoint: address, username, password, directory: folders.join('/'), dispatcher };
  }

  async test(given: ConfigSyncConnectionInput) {
    return probeServer(await this.#server(given));
  }

  /** `signal` ends its requests. */
  async folder(signal?: AbortSignal): Promise<RemoteFolder> {
    const connection = this.#options.memory.get('connection');
    if (!connection) throw new SyncError('INVALID', 'no vault is set up');
    // The stored settings hold no `appPassword`, so `#server` takes the kept one: the address is
    // the stored one, and the origin matches.
    const server = await this.#server(connection);
    return createWebDavFolder({ ...server, signal }, connection.remoteMode === 'strict');
  }

  /** Sets the vault up, or changes how it is reached. Nothing is kept unless the vault opens. */
  async configure(given: ConfigSyncConnectionInput, password: string): Promise<void> {
    const { memory, secrets, ledger } = this.#options;
    const server = await this.#server(given);
    const folder = createWebDavFolder(server, given.remoteMode === 'strict');
    const before = memory.get('connection');
    const file = memory.get('keyFile');
    const key = this.key();
    // A typed password goes to `enterVault`, as does a device that lacks the key or the key file.
    // Otherwise both are handed to `bringVault`, so a new address needs no password again.
    const open =
      password || !key || !file
        ? await enterVault(folder, password, given.remoteMode)
        : await bringVault(folder, { key, file }, given.remoteMode);

    // The server password is taken out here, since the rest goes into `memory`; it is written to
    // `secrets` alone.
    const { appPassword: _, ...rest } = given;
    const wanted = {
      ...given.categories,
      credentials: given.includeSecrets,
      memory: given.includeMemory,
    };
    // What was shared until now and no longer is: with `skills` on before and off now, this is
    // `['skills']`.
    const left = CATEGORIES.filter((name) => before?.categories[name] && !wanted[name]);
    const isMoved =
      before &&
      (before.endpoint !== server.endpoint ||
        before.directory !== server.directory ||
        before.username !== server.username);
    // No await follows, so no other call sees settings that are half changed.
    this.#keep(open);
    secrets.write(PASSWORD, server.password);
    ledger.leave(left);
    memory.set(
      'met',
      memory.get('met')?.filter((name) => !left.includes(name)),
    );
    if (isMoved) this.#forgetPlace();
    const { endpoint, directory } = server;
    memory.set('connection', { ...rest, endpoint, directory, categories: wanted });
  }

  #keep({ key, file }: OpenVault): void {
    const { memory, secrets, ledger } = this.#options;
    // After `lock` there is no key to compare, but its id is still in `memory`. On a first setup
    // both are missing, and nothing is cleared.
    const before = this.key()?.id ?? memory.get('vault');
    if (before !== undefined && before !== key.id) {
      // Another vault may know other histories of the same things.
      ledger.clear();
      this.#forgetPlace();
      memory.set('met', undefined);
      memory.set('isSettledIn', undefined);
    }
    memory.set('vault', key.id);
    secrets.write(KEY, JSON.stringify({ id: key.id, bytes: key.bytes.toString('base64') }));
    memory.set('keyFile', file);
    // Set last: if a write above throws, the field still holds the key from before.
    this.#key = key;
  }

  /**
   * Forgets what was read at one address, while the ledger itself is not cleared. It is used for a
   * move as well as for another vault.
   */
  #forgetPlace(): void {
    const { memory, ledger } = this.#options;
    for (const name of [
      'heads',
      'unread',
      'joined',
      'seen',
      'packsListedAt',
      'ownHeads',
    ] as const) {
      memory.set(name, undefined);
    }
    ledger.forgetPacks();
  }

  async unlock(password: string): Promise<void> {
    const mode = this.#options.memory.get('connection')?.remoteMode ?? 'strict';
    this.#keep(await enterVault(await this.folder(), password, mode));
  }

  /** Another device has closed the vault with another key. */
  lock(): void {
    this.#key = undefined;
    this.#options.secrets.write(KEY, '');
  }

  async changePassword(current: string, next: string): Promise<void> {
    const mode = this.#options.memory.get('connection')?.remoteMode ?? 'strict';
    const { memory } = this.#options;
    const { old, ...open } = await changeVaultPassword(await this.folder(), current, next, mode);
    this.#keep(open);
    // Added to those already listed, so a second change of the password does not lose the files of
    // the first.
    memory.set('oldKeyFiles', [...(memory.get('oldKeyFiles') ?? []), ...old]);
  }

  disconnect(): void {
    const { memory, secrets, ledger } = this.#options;
    secrets.write(KEY, '');
    secrets.write(PASSWORD, '');
    this.#key = undefined;
    memory.clear();
    ledger.clear();
  }
}
