import type { Database } from 'better-sqlite3';
import type { ConfigSyncCategory, ConfigSyncConnectionInput } from '#shared/host';
import type { Head } from './vault/heads.ts';

/** This device's memory of its vault. */
export interface Remembered {
  connection: Omit<ConfigSyncConnectionInput, 'appPassword'>;
  isPaused: boolean;
  /** The id of the vault whose histories are kept here. */
  vault: string;
  /** Names this device's data in the heads. */
  device: string;
  /** The file with the wrapped key, to be put back where it is lost. */
  keyFile: { name: string; content: string };
  /** Key files that were replaced, with an older password perhaps. They never count again. */
  oldKeyFiles: string[];
  /** How far the server's clock is ahead of this device's. */
  clockAhead: number;
  /** The heads that were read, and those that did not open, with their length. */
  heads: Record<string, Head>;
  unread: Record<string, number>;
  /** The packs that were joined. */
  joined: string[];
  seen: Record<string, number>;
  /** The categories that have met what the others share. */
  met: ConfigSyncCategory[];
  /** The folders where things were last compared with their records, by category. */
  places: Partial<Record<ConfigSyncCategory, string>>;
  /** When the packs were last listed, by the server's clock. */
  packsListedAt: number;
  /** The heads that this device has written itself. */
  ownHeads: string[];
  lastSuccessAt: string;
  /** A run has succeeded, and nothing waited after it. */
  isSettledIn: boolean;
  lastError: string;
}

export interface Memory {
  get<Name extends keyof Remembered>(name: Name): Remembered[Name] | undefined;
  set<Name extends keyof Remembered>(name: Name, value: Remembered[Name] | undefined): void;
  clear(): void;
}

export function createMemory(database: Database): Memory {
  const find = database
    .prepare<[string], string>('SELECT value FROM sync_vault WHERE name = ?')
    .pluck();
  const put = database.prepare<[string, string]>(
    'INSERT INTO sync_vault (name, value) VALUES (?, ?) ON CONFLICT DO UPDATE SET value = excluded.value',
  );
  const remove = database.prepare<[string]>('DELETE FROM sync_vault WHERE name = ?');
  const clear = database.prepare('DELETE FROM sync_vault');
  return {
    get(name) {
      const text = find.get(name);
      return text === undefined ? undefined : JSON.parse(text);
    },
    set(name, value) {
      if (value === undefined) remove.run(name);
      else put.run(name, JSON.stringify(value));
    },
    clear: () => void clear.run(),
  };
}
