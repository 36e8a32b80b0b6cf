/*
 * Runs the sync code of simulated devices against one server held in memory, whose clock moves
 * only with requests and pauses. Each Machine keeps its things and its sync state in a single
 * SQLite database in memory, and puts a new ledger and settler on it at each start. Its
 * synchronise method takes a folder from the shared Server, builds a Vault on it and hands both to
 * the sync run. The folder can break off at a chosen request; the machine then starts again from
 * what its database holds.
 */
import SqliteDatabase, { type Database } from 'better-sqlite3';
import type { ConfigSyncCategory, ConfigSyncRemoteMode } from '#shared/host';
import { CATEGORIES } from '../../companions/host-core/sync/categories.ts';
import { SyncError } from '../../companions/host-core/sync/failure.ts';
import { Ledger } from '../../companions/host-core/sync/ledger.ts';
import { createMemory } from '../../companions/host-core/sync/memory.ts';
import type { Changes, Members } from '../../companions/host-core/sync/record.ts';
import { restore, synchronise } from '../../companions/host-core/sync/run.ts';
import { Settler } from '../../companions/host-core/sync/settler.ts';
import { readRecord } from '../../companions/host-core/sync/stored-record.ts';
import {
  type AllThings,
  found,
  type StoredThings,
} from '../../companions/host-core/sync/things/things.ts';
import type { RemoteFolder, VaultFolder } from '../../companions/host-core/sync/vault/folder.ts';
import type { VaultKey } from '../../companions/host-core/sync/vault/seal.ts';
import { Vault } from '../../companions/host-core/sync/vault/vault.ts';

export const DAY_MS = 24 * 60 * 60_000;

interface StoredFile {
  content: Buffer;
  at: number;
}

type Files = Record<VaultFolder, Map<string, StoredFile>>;

/**
 * The maps are new but the entries are shared, which is enough because put sets a new entry
 * instead of changing an old one.
 */
export const copyOf = ({ keys, heads, packs }: Files): Files => ({
  keys: new Map(keys),
  heads: new Map(heads),
  packs: new Map(packs),
});

/**
 * Wraps round by remainder, so any whole number from 0 up will do: of 3 items, number 4 gives the
 * second. An empty list gives undefined, whatever the type says.
 */
export const pick = <Item>(items: readonly Item[], number = 0): Item =>
  items[number % items.length] as Item;

/**
 * A class of its own lets Machine.synchronise tell a planned kill from a real failure, which it
 * throws on.
 */
class Killed extends Error {}

/** A server with one folder, which forgets, lags behind, and keeps half of what it is sent. */
export class Server {
  files: Files = { keys: new Map(), heads: new Map(), packs: new Map() };
  time = Date.parse('2030-01-01');
  /**
   * A lagging folder lists from the last of these, or from a copy of the present files if there
   * are none.
   */
  readonly pasts: Files[] = [];

  /** The folder as one program sees it, which is killed at its nth request. */
  folderFor(killAt: number, isLagging: boolean): RemoteFolder {
    const server = this;
    let requests = 0;
    // Copied at the start, so that what is put later in the run does not show in the lagging list.
    let lag = isLagging ? copyOf(server.pasts.at(-1) ?? server.files) : undefined;
    /** Answers whether the request is the last one. */
    const ask = () => {
      // Counting starts at 1, so a killAt of 0 never kills.
      requests += 1;
      server.time += 50;
      return requests === killAt;
    };
    // Called after the request has done its work: the server may have changed although the program
    // gets no answer.
    const dying = <Answer>(isLast: boolean, answer: Answer): Answer => {
      if (isLast) throw new Killed();
      return answer;
    };
    return {
      // A getter, because the count goes on rising after the folder is handed out.
      get requests() {
        return requests;
      },
      now: () => server.time,
      async create() {
        return dying(ask(), true);
      },
      async list(folder) {
        const isLast = ask();
        const files = (lag ?? server.files)[folder];
        // Only the first listing lags, whichever folder it is of. Reading a file by name never
        // does.
        lag = undefined;
        const listed = [...files].map(([name, { content, at }]) => ({
          name,
          bytes: content.length,
          modifiedAt: at,
        }));
        return dying(isLast, listed);
      },
      async get(folder, name) {
        return dying(ask(), server.files[folder].get(name)?.content);
      },
      async put(folder, name, content) {
        const isLast = ask();
        // Some servers keep what came before the connection ended.
        const kept = isLast && killAt % 2 ? content.subarray(0, content.length / 2) : content;
        // The number of the fatal request decides what a last put leaves behind: 3 or 6 stores
        // nothing, 4 the whole file, 5 its first half. Earlier puts are stored whole.
        if (!isLast || killAt % 3) {
          server.files[folder].set(name, { content: kept, at: server.time });
        }
        return dying(isLast, true);
      },
      async remove(folder, name) {
        const isLast = ask();
        server.files[folder].delete(name);
        dying(isLast, undefined);
      },
    };
  }
}

/** A category whose things lie in a table of the test. */
function modelThings(database: Database, category: ConfigSyncCategory): StoredThings {
  const prefix = `${category}:`;
  const all = database.prepare<[string], { key: string; members: string }>(
    "SELECT key, members FROM model WHERE key LIKE ? || '%' ORDER BY key",
  );
  const find = database
    .prepare<[string], string>('SELECT members FROM model WHERE key = ?')
    .pluck();
  const put = database.prepare<[string, string]>('INSERT OR REPLACE INTO model VALUES (?, ?)');
  const remove = database.prepare<[string]>('DELETE FROM model WHERE key = ?');
  return {
    isStored: true,
    mayYield: () => category === 'application',
    // Only mcp guards anything, and then each wanted member; only application may yield. The
    // choice of categories thus decides which of these paths a test takes.
    guarded: (wanted) => (category === 'mcp' ? Object.keys(wanted) : []),
    label: (key, values) => `${key} ${JSON.stringify(values)}`,
    lacks: () => undefined,
    read: () => all.all(prefix).map(({ key, members }) => [key, found(JSON.parse(members))]),
    // A key without a row becomes the text 'null', then null, then undefined, so found is given
    // undefined and not null.
    look: (key) => found(JSON.parse(find.get(key) ?? 'null') ?? undefined),
    // No members means that the row goes. An empty object still counts as a thing and is stored as
    // '{}'.
    write(key, wanted) {
      if (wanted) put.run(key, JSON.stringify(wanted));
      else remove.run(key);
    },
  };
}

const RUN_LETTERS = 'abcdefghijklmnopqrstuvwxyz234567';

/** A device that shares its things, and can be killed, copied and brought back from a backup. */
export class Machine {
  ledger!: Ledger;
  settler!: Settler;
  #database!: Database;
  /**
   * Shared by all machines, so that two started from copies of one store still get different runs.
   */
  static #runs = 0;

  constructor(
    readonly server: Server,
    readonly key: VaultKey,
    readonly mode: ConfigSyncRemoteMode,
    readonly categories: readonly ConfigSyncCategory[],
    readonly clockError: number,
    content?: Buffer,
  ) {
    this.start(content);
  }

  /** Starts the program on a store, which may be a copy or a backup. */
  start(content: Buffer = this.#database.serialize()): void {
    // The default content was taken from the old database before this line replaces it. What is in
    // the tables lives on, while the state of the old ledger and settler objects is lost.
    this.#database = new SqliteDatabase(content);
    const things = Object.fromEntries(
      CATEGORIES.map((category) => [category, modelThings(this.#database, category)]),
    ) as AllThings;
    let run = '';
    let count = 0;
    const changes: Changes = {
      begin() {
        let number = ++Machine.#runs;
        run = '';
        count = 0;
        // Writes the number in base 32, last letter first, and fills up with 'a' to ten letters: 1
        // gives 'aaaaaaaaab' and 33 gives 'aaaaaaaabb'.
        for (; run.length < 10; number = Math.floor(number / 32)) {
          run = RUN_LETTERS[number % 32] + run;
        }
      },
      next: () => [run, ++count],
      // The device's own clock, off by a fixed error, whereas the folder tells the server's time.
      now: () => this.server.time + this.clockError,
    };
    // Must come before a change is numbered, as the run is an empty text until then.
    changes.begin();
    this.ledger = new Ledger({ database: this.#database, things, changes });
    this.settler = new Settler({ database: this.#database, ledger: this.ledger, things, changes });
  }

  /** Told which values stood here before an older revision came back. */
  onRestored: (before: readonly string[]) => void = () => {};

  backup(): Buffer {
    return this.#database.serialize();
  }

  things(): Map<string, Members> {
    const rows = this.#database
      .prepare<[], { key: string; members: string }>('SELECT * FROM model ORDER BY key')
      .all();
    return new Map(rows.map(({ key, members }) => [key, JSON.parse(members)]));
  }

  /**
   * Writes straight to the table, past the ledger and the settler.
   */
  set(key: string, members: Members | undefined): void {
    if (members) {
      const put = this.#database.prepare('INSERT OR REPLACE INTO model VALUES (?, ?)');
      put.run(key, JSON.stringify(members));
    } else {
      this.#database.prepare('DELETE FROM model WHERE key = ?').run(key);
    }
  }

  states(): Map<string, string> {
    const rows = this.#database
      .prepare<[], { key: string; category: string; state: string }>(
        'SELECT key, category, state FROM sync_records ORDER BY key',
      )
      .all();
    return new Map(
      rows.flatMap(({ key, category, state }) =>
        this.categories.includes(category as ConfigSyncCategory) ? [[key, state]] : [],
      ),
    );
  }

  capture(): Promise<void> {
    return this.ledger.capture(createMemory(this.#database).get('met') ?? []);
  }

  /** The values that are known of a member, apart from those that were replaced. */
  valuesOf(key: string, member?: string): string[] {
    // A key that is unknown, or whose category this machine does not share, is read as the empty
    // record '{}'.
    const state = this.states().get(key);
    const { members } = readRecord(state ?? '{}');
    return Object.entries(members).flatMap(([name, versions]) =>
      member && name !== member ? [] : versions.map(({ value }) => String(value)),
    );
  }

  async synchronise(
    killAt = 0,
    { isLagging = false, goBackTo = -1 } = {},
  ): Promise<{ requests: number; isSetBack: boolean }> {
    const memory = createMemory(this.#database);
    const folder = this.server.folderFor(killAt, isLagging);
    // Moves the shared clock instead of waiting, so time passes for every machine on this server.
    const pause = async (ms: number) => {
      this.server.time += ms;
    };
    const vault = new Vault({ folder, memory, key: this.key, mode: this.mode, pause });
    try {
      const options = {
        folder,
        vault,
        memory,
        pause,
        earlyPackBytes: 200,
        ledger: this.ledger,
        settler: this.settler,
        categories: this.categories,
        assertGoesOn() {},
      };
      // Read before the first run below, so these are the revisions known from earlier runs. With
      // 3 of them, a goBackTo of 7 picks the second.
      const revisions = Object.values(memory.get('heads') ?? {}).flatMap((head) => head.revisions);
      if (goBackTo >= 0 && revisions.length > 0) {
        await synchronise(options);
        // Noted after a run and before the restore, so values that just came from other devices
        // are included.
        const before = [...this.things().values()].flatMap((members) =>
          Object.values(members).map(String),
        );
        // A SyncError ends only the restore, and onRestored is still called. A kill is no
        // SyncError and goes on to the outer catch.
        await restore(options, pick(revisions, goBackTo).name).catch((error) => {
          if (!(error instanceof SyncError)) throw error;
        });
        this.onRestored(before);
      }
      const { wasSetBack } = await synchronise(options);
      // The count covers all the steps above, since they share one folder; killAt can therefore
      // fall in the first run, the restore or the last run.
      return { requests: folder.requests, isSetBack: wasSetBack };
    } catch (error) {
      if (!(error instanceof Killed)) throw error;
      // Starts again on the machine's own store, so the next call goes on from whatever the broken
      // run had written.
      this.start();
      return { requests: folder.requests, isSetBack: false };
    }
  }
}
