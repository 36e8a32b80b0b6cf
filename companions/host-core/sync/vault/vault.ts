import { setTimeout as wait } from 'node:timers/promises';
import type { ConfigSyncCategory, ConfigSyncRemoteMode } from '#shared/host';
import { SyncError } from '../failure.ts';
import type { Memory } from '../memory.ts';
import { isWithin, latest } from '../record.ts';
import type { RemoteFile, RemoteFolder, VaultFolder } from './folder.ts';
import { type Head, KEPT_MS, mergeHeads, nextHead, readHead } from './heads.ts';
import { currentKey, removeKeys } from './keys.ts';
import { randomName } from './names.ts';
import {
  MAX_PACK_BYTES,
  type PackRecord,
  type ReceivedPack,
  readPack,
  writePack,
} from './packs.ts';
import { isOfLaterFormat, openFile, sealFile, type VaultKey, vaultOf } from './seal.ts';

export interface VaultOptions {
  folder: RemoteFolder;
  memory: Memory;
  key: VaultKey;
  mode: ConfigSyncRemoteMode;
  /** Waits, as far as a test does not. */
  pause?: (ms: number) => Promise<unknown>;
}

/** The vault's content, as far as its heads tell. */
export interface Reading {
  head: Head;
  /** By the server's clock. */
  readAt: number;
}

export interface Written {
  name: string;
  category: ConfigSyncCategory;
  records: readonly PackRecord[];
}

const MAX_HEAD_BYTES = 1024 * 1024;
const SEALED_EXTRA_BYTES = 64 * 1024;
const DAY_MS = 24 * 60 * 60_000;
/** A password is changed now and then, and a backup of the server is not kept for ever. */
const MAX_OLD_KEYS = 50;
/** A server may need a moment to show what it was given. */
const LATE_LISTINGS = 3;
const MISSING_PAUSE_MS = 20_000;
/** Tries to put one file up. Names are random, so that none is ever taken. */
const MAX_PUTS = 3;
/** A run of one change asks no more than this; what is left to clear away waits for the next. */
const MAX_REQUESTS = 8;

/** The sealed files of a vault. None of them is ever written twice. */
export class Vault {
  readonly #options: VaultOptions;
  readonly #pause: (ms: number) => Promise<unknown>;
  #hasLookedForKey = false;

  constructor(options: VaultOptions) {
    this.#options = options;
    this.#pause = options.pause ?? ((ms) => wait(ms));
  }

  async #open(
    folder: 'heads' | 'packs',
    name: string,
    sealed: Buffer,
  ): Promise<string | undefined> {
    const { key } = this.#options;
    const vault = vaultOf(sealed);
    if (isOfLaterFormat(sealed)) {
      throw new SyncError('NEWER', 'the vault was written by a newer version');
    }
    // Two devices may have begun the vault at once. The files of the one whose key does not count
    // are nobody's matter.
    if (vault && vault !== key.id) await this.keepKey();
    const max = folder === 'heads' ? MAX_HEAD_BYTES : MAX_PACK_BYTES;
    return openFile(key, { kind: folder, name }, sealed, max);
  }

  /** Reads the heads that are new, and says what all of them say together. */
  async read(): Promise<Reading> {
    const { folder, memory } = this.#options;
    for (let attempt = 1; ; attempt += 1) {
      const listed = await folder.list('heads');
      if (!listed) {
        await folder.create();
        await this.keepKey();
      }
      const readAt = folder.now();
      const before = memory.get('heads') ?? {};
      const beforeUnread = memory.get('unread') ?? {};
      const heads = new Map<string, Head>();
      const unread: Record<string, number> = {};
      let isStale = false;
      for (const { name, bytes } of listed ?? []) {
        const known = before[name];
        if (known) {
          heads.set(name, known);
          continue;
        }
        // Half a file is still on its way, or never comes.
        if (bytes !== undefined && beforeUnread[name] === bytes) {
          unread[name] = bytes;
          continue;
        }
        const sealed = await folder.get('heads', name, MAX_HEAD_BYTES + SEALED_EXTRA_BYTES);
        const text = sealed && (await this.#open('heads', name, sealed));
        const head = text === undefined ? undefined : readHead(text);
        if (head) heads.set(name, head);
        else if (sealed) unread[name] = sealed.length;
        else isStale = true;
      }
      if (isStale && attempt < LATE_LISTINGS) continue;
      memory.set('heads', Object.fromEntries(heads));
      memory.set('unread', unread);
      return { head: mergeHeads(heads), readAt };
    }
  }

  /** Remembers the heads that were read, to notice when the vault has fewer. */
  remember({ head }: Reading): void {
    const { memory } = this.#options;
    const seen = memory.get('seen') ?? {};
    if (!isWithin(head.seen, seen)) memory.set('seen', latest(seen, head.seen));
  }

  /** Whether this device has seen more than the vault has now. */
  isSetBack({ head }: Reading): boolean {
    return !isWithin(this.#options.memory.get('seen') ?? {}, head.seen);
  }

  /** Nothing for a pack that is lost or damaged. */
  async readPack(name: string): Promise<ReceivedPack | undefined> {
    const { folder } = this.#options;
    const sealed = await folder.get('packs', name, MAX_PACK_BYTES + SEALED_EXTRA_BYTES);
    const text = sealed && (await this.#open('packs', name, sealed));
    return text === undefined ? undefined : readPack(text);
  }

  /** Whether a pack does not turn up within a minute. */
  async isLost(name: string): Promise<boolean> {
    for (let attempt = 0; attempt < LATE_LISTINGS; attempt += 1) {
      if (attempt > 0) await this.#pause(MISSING_PAUSE_MS);
      if (await this.readPack(name)) return false;
    }
    return true;
  }

  /**
   * An answer that does not come may mean that the file is there: a new name is sure to be free.
   */
  async #put(folder: 'heads' | 'packs', text: string): Promise<string> {
    for (let attempt = 0; attempt < MAX_PUTS; attempt += 1) {
      const name = randomName();
      const sealed = await sealFile(this.#options.key, { kind: folder, name }, text);
      if (await this.#options.folder.put(folder, name, sealed)) return name;
    }
    throw new SyncError('UNSUPPORTED', 'the server takes no new file (412)');
  }

  /** Removes a file if it can, and says so. One that is locked or may not be deleted can wait. */
  async #remove(folder: VaultFolder, name: string): Promise<boolean> {
    try {
      await this.#options.folder.remove(folder, name);
      return true;
    } catch (error) {
      if (error instanceof SyncError && /^(SERVER|PERMISSION)$/.test(error.failure)) return false;
      throw error;
    }
  }

  putPack(category: ConfigSyncCategory, records: readonly PackRecord[]): Promise<string> {
    return this.#put('packs', writePack(category, records));
  }

  /** Says what counts from now on. Everything in it has to lie in the vault already. */
  async putHead(
    { head }: Reading,
    {
      added,
      folded,
      records,
    }: { added: readonly Written[]; folded: ReadonlySet<string>; records: number },
  ): Promise<Reading> {
    const { folder, memory, key } = this.#options;
    const device = memory.get('device') ?? randomName(10);
    memory.set('device', device);
    const seen = latest(head.seen, memory.get('seen') ?? {});
    const name = randomName();
    const next = nextHead(
      { ...head, seen },
      {
        name,
        device,
        records,
        folded,
        now: folder.now(),
        added: new Map(
          added.map((pack) => [pack.name, [pack.category, pack.records.length] as const]),
        ),
      },
    );
    const text = JSON.stringify(next);
    if (text.length > MAX_HEAD_BYTES) {
      throw new SyncError('LIMIT_EXCEEDED', 'the vault holds too much');
    }
    const sealed = await sealFile(key, { kind: 'heads', name }, text);
    if (!(await folder.put('heads', name, sealed))) {
      throw new SyncError('CONFLICT', 'a name was taken');
    }
    memory.set('heads', { ...memory.get('heads'), [name]: next });
    memory.set('ownHeads', [...(memory.get('ownHeads') ?? []), name]);
    memory.set('seen', next.seen);
    return { head: { ...next, replaces: [...next.replaces, name] }, readAt: folder.now() };
  }

  /** Takes away what no longer counts, as far as a run may ask so often. */
  async clear({ head }: Reading, current: string | undefined, since: number): Promise<void> {
    const { folder, memory, mode } = this.#options;
    const own = memory.get('ownHeads') ?? [];
    const isOurs = (name: string) => mode === 'strict' || own.includes(name);
    const heads = { ...memory.get('heads') };
    const replaced = new Set(Object.values(heads).flatMap(({ replaces }) => replaces));
    const files: [VaultFolder, string][] = Object.keys(heads)
      .filter((name) => name !== current && replaced.has(name) && isOurs(name))
      .map((name) => ['heads', name]);
    if (mode === 'strict') {
      for (const [name, at] of Object.entries(head.dropped)) {
        const age = folder.now() - at;
        // Packs that were dropped longer ago are found when all are listed.
        if (age > KEPT_MS && age < KEPT_MS + DAY_MS) files.push(['packs', name]);
      }
    }
    for (const [kind, name] of files) {
      if (folder.requests - since >= MAX_REQUESTS) break;
      if ((await this.#remove(kind, name)) && kind === 'heads') delete heads[name];
    }
    memory.set('heads', heads);
    memory.set(
      'ownHeads',
      own.filter((name) => heads[name]),
    );
  }

  /**
   * Without the key file, no other device could join: it is put back where it is lost or damaged.
   * Fails when the vault has another key now. Looks once in the life of this object.
   */
  async keepKey(): Promise<void> {
    if (this.#hasLookedForKey) return;
    this.#hasLookedForKey = true;
    const { folder, memory, key } = this.#options;
    const own = memory.get('keyFile');
    const old = memory.get('oldKeyFiles') ?? [];
    const listed = (await folder.list('keys')) ?? [];
    const length = Buffer.byteLength(own?.content ?? '');
    const isThere = own
      ? listed.some(({ name, bytes = length }) => name === own.name && bytes === length)
      : listed.length === 0;
    const others = listed.filter(({ name }) => name !== own?.name);
    if (isThere && others.length === 0) return;
    const current = await currentKey(folder, old);
    if (current && current.file.vault !== key.id) {
      throw new SyncError('LOCKED', 'the vault has another key now');
    }
    // Another device has changed the password. A server that is set back may bring this file again.
    if (current && !isThere) {
      memory.set('keyFile', current.at);
      if (own) memory.set('oldKeyFiles', [...old, own.name].slice(-MAX_OLD_KEYS));
    } else if (!current && own) {
      const name = randomName();
      await folder.put('keys', name, Buffer.from(own.content));
      memory.set('keyFile', { name, content: own.content });
      await removeKeys(
        folder,
        others.map((damaged) => damaged.name),
      );
      return;
    }
    await removeKeys(
      folder,
      others.flatMap(({ name }) => (old.includes(name) ? name : [])),
    );
  }

  /** A list of heads that was out of date would make rubbish of all that came since. */
  async #isStill(rubbish: readonly RemoteFile[]): Promise<boolean> {
    if (rubbish.length === 0) return true;
    const { folder, memory } = this.#options;
    const known = memory.get('heads') ?? {};
    const unread = memory.get('unread') ?? {};
    const listed = await folder.list('heads');
    return listed?.every(({ name }) => known[name] ?? unread[name]) ?? false;
  }

  /** Once a day: which of the packs that count are lost. Takes away those that nobody names. */
  async checkPacks({ head, readAt }: Reading): Promise<ReadonlySet<string>> {
    const { folder, memory, mode } = this.#options;
    const lost = new Set<string>();
    if (readAt - (memory.get('packsListedAt') ?? 0) < DAY_MS) return lost;
    const files = (await folder.list('packs')) ?? [];
    const there = new Set(files.map(({ name }) => name));
    for (const name of Object.keys(head.packs)) {
      if (!there.has(name) && (await this.isLost(name))) lost.add(name);
    }
    const named = new Set([
      ...Object.keys(head.packs),
      ...head.revisions.flatMap(({ packs }) => packs),
      // Another device may still read by an older head.
      ...Object.keys(head.dropped).filter((name) => readAt - (head.dropped[name] ?? 0) < KEPT_MS),
    ]);
    const since = folder.requests;
    const rubbish = files.filter(
      ({ name, modifiedAt = readAt }) => !named.has(name) && readAt - modifiedAt >= KEPT_MS,
    );
    for (const { name } of mode === 'strict' && (await this.#isStill(rubbish)) ? rubbish : []) {
      if (folder.requests - since >= MAX_REQUESTS) return lost;
      await this.#remove('packs', name);
    }
    await this.keepKey();
    memory.set('packsListedAt', readAt);
    return lost;
  }
}
