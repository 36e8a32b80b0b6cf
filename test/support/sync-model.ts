import { deepStrictEqual, ok } from 'node:assert/strict';
import SqliteDatabase, { type Database } from 'better-sqlite3';
import type { ConfigSyncCategory, ConfigSyncRemoteMode } from '#shared/host';
import { MIGRATIONS } from '../../companions/host-core/database/migrations.ts';
import { migrate } from '../../companions/host-core/database/open.ts';
import { CATEGORIES } from '../../companions/host-core/sync/categories.ts';
import { SyncError } from '../../companions/host-core/sync/failure.ts';
import { Ledger } from '../../companions/host-core/sync/ledger.ts';
import { createMemory } from '../../companions/host-core/sync/memory.ts';
import type { Changes, Members } from '../../companions/host-core/sync/record.ts';
import { restore, synchronise } from '../../companions/host-core/sync/run.ts';
import { Settler } from '../../companions/host-core/sync/settler.ts';
import { readRecord } from '../../companions/host-core/sync/stored-record.ts';
import type { AllThings, StoredThings } from '../../companions/host-core/sync/things/things.ts';
import type { RemoteFolder, VaultFolder } from '../../companions/host-core/sync/vault/folder.ts';
import { newVaultKey } from '../../companions/host-core/sync/vault/key-file.ts';
import type { VaultKey } from '../../companions/host-core/sync/vault/seal.ts';
import { Vault } from '../../companions/host-core/sync/vault/vault.ts';

const DAY_MS = 24 * 60 * 60_000;

interface StoredFile {
  content: Buffer;
  at: number;
}

type Files = Record<VaultFolder, Map<string, StoredFile>>;

const copyOf = ({ keys, heads, packs }: Files): Files => ({
  keys: new Map(keys),
  heads: new Map(heads),
  packs: new Map(packs),
});

class Killed extends Error {}

/** A server with one folder, which forgets, lags behind, and keeps half of what it is sent. */
class Server {
  files: Files = { keys: new Map(), heads: new Map(), packs: new Map() };
  time = Date.parse('2030-01-01');
  readonly pasts: Files[] = [];

  /** The folder as one program sees it, which is killed at its nth request. */
  folderFor(killAt: number, isLagging: boolean): RemoteFolder {
    const server = this;
    let requests = 0;
    let lag = isLagging ? copyOf(server.pasts.at(-1) ?? server.files) : undefined;
    /** Answers whether the request is the last one. */
    const ask = () => {
      requests += 1;
      server.time += 50;
      return requests === killAt;
    };
    const dying = <Answer>(isLast: boolean, answer: Answer): Answer => {
      if (isLast) throw new Killed();
      return answer;
    };
    return {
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
    guarded: (wanted) => (category === 'mcp' ? Object.keys(wanted) : []),
    label: (key, values) => `${key} ${JSON.stringify(values)}`,
    read: () => new Map(all.all(prefix).map(({ key, members }) => [key, JSON.parse(members)])),
    find: (key) => JSON.parse(find.get(key) ?? 'null') ?? undefined,
    write(key, wanted) {
      if (wanted) put.run(key, JSON.stringify(wanted));
      else remove.run(key);
    },
  };
}

const RUN_LETTERS = 'abcdefghijklmnopqrstuvwxyz234567';

class Machine {
  ledger!: Ledger;
  settler!: Settler;
  #database!: Database;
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
    this.#database = new SqliteDatabase(content);
    const things = Object.fromEntries(
      CATEGORIES.map((category) => [category, modelThings(this.#database, category)]),
    ) as AllThings;
    let number = ++Machine.#runs;
    let run = '';
    for (; run.length < 10; number = Math.floor(number / 32)) run = RUN_LETTERS[number % 32] + run;
    let count = 0;
    const changes: Changes = {
      next: () => [run, ++count],
      now: () => this.server.time + this.clockError,
    };
    this.ledger = new Ledger({ database: this.#database, things, changes });
    this.settler = new Settler({ database: this.#database, ledger: this.ledger, things, changes });
  }

  /** Told what was known before an older revision came back. */
  onRestored: (before: Map<string, string>) => void = () => {};

  backup(): Buffer {
    return this.#database.serialize();
  }

  things(): Map<string, Members> {
    const rows = this.#database
      .prepare<[], { key: string; members: string }>('SELECT * FROM model ORDER BY key')
      .all();
    return new Map(rows.map(({ key, members }) => [key, JSON.parse(members)]));
  }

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
    const pause = async (ms: number) => {
      this.server.time += ms;
    };
    const vault = new Vault({ folder, memory, key: this.key, mode: this.mode, pause });
    try {
      const options = {
        ...{ folder, vault, memory, pause, earlyPackBytes: 200 },
        ledger: this.ledger,
        settler: this.settler,
        categories: this.categories,
        assertGoesOn() {},
      };
      const revisions = Object.values(memory.get('heads') ?? {}).flatMap((head) => head.revisions);
      if (goBackTo >= 0 && revisions.length > 0) {
        await synchronise(options);
        const before = this.states();
        await restore(options, pick(revisions, goBackTo).name).catch((error) => {
          if (!(error instanceof SyncError)) throw error;
        });
        this.onRestored(before);
      }
      const { wasSetBack } = await synchronise(options);
      return { requests: folder.requests, isSetBack: wasSetBack };
    } catch (error) {
      if (!(error instanceof Killed)) throw error;
      this.start();
      return { requests: folder.requests, isSetBack: false };
    }
  }
}

/** A step of somebody. The numbers choose the machine, the thing and so on. */
export interface Step {
  what: keyof typeof STEPS;
  numbers: readonly number[];
}

const KEYS = ['memory:a', 'memory:b', 'application:a', 'providers:a', 'mcp:a'];
const MEMBERS = ['one', 'two'];

class History {
  readonly server = new Server();
  readonly machines: Machine[] = [];
  readonly key = newVaultKey();
  /** Values that somebody replaced or deleted knowingly, and all that were ever written. */
  readonly replaced = new Set<string>();
  readonly written = new Set<string>();
  /** Chosen in a conflict, also against changes of it that came at the same time. */
  readonly chosen = new Set<string>();
  edits = 0;

  constructor(readonly mode: ConfigSyncRemoteMode) {
    for (const clockError of [0, 3 * DAY_MS, -5000]) {
      const categories = CATEGORIES.filter((name) => clockError !== -5000 || name !== 'providers');
      this.machines.push(this.newMachine(categories, clockError));
    }
  }

  newMachine(categories: readonly ConfigSyncCategory[], clockError = 0): Machine {
    const database = new SqliteDatabase(':memory:');
    migrate(database, MIGRATIONS);
    database.exec('CREATE TABLE model (key TEXT PRIMARY KEY, members TEXT NOT NULL)');
    const content = database.serialize();
    return new Machine(this.server, this.key, this.mode, categories, clockError, content);
  }

  machine(number = 0): Machine {
    return this.machines[number % this.machines.length] as Machine;
  }

  /** Whoever changes a value knows the one that is in force. */
  edit(machine: Machine, key: string, member: string): void {
    if (!machine.categories.includes(key.split(':')[0] as ConfigSyncCategory)) return;
    const now = machine.things().get(key) ?? {};
    const value = `v${++this.edits}`;
    const before = now[member];
    if (before) this.replaced.add(String(before));
    // Of simultaneous changes to a preference, only the newest stands.
    if (!key.startsWith('application:')) this.written.add(value);
    machine.set(key, { ...now, [member]: value });
  }

  remove(machine: Machine, key: string): void {
    const now = machine.things().get(key);
    if (!now) return;
    for (const value of [...Object.values(now), ...machine.valuesOf(key)]) {
      this.replaced.add(String(value));
    }
    machine.set(key, undefined);
  }

  async decide(machine: Machine, number: number): Promise<boolean> {
    await machine.capture();
    const approvals = machine.settler.approvals();
    const shown = approvals[number % (approvals.length || 1)];
    if (!shown) return false;
    const key = shown.id.split('#')[0] ?? '';
    const now = Object.values(machine.things().get(key) ?? {}).map(String);
    const all = machine.valuesOf(key);
    // What one user forbids on one device stays different there.
    const mayReject = shown.reason === 'conflict' && number % 2 === 0;
    machine.settler.decide(shown.id, shown.digest, mayReject ? 'reject' : 'approve');
    await machine.settler.settle(machine.categories);
    const after = new Set(Object.values(machine.things().get(key) ?? {}).map(String));
    for (const value of [...now, ...all]) {
      if (after.has(value)) this.chosen.add(value);
      else this.replaced.add(value);
    }
    return true;
  }

  async finish(): Promise<void> {
    const { machines } = this;
    // Lost files are looked for once a day.
    this.server.time += 2 * DAY_MS;
    for (let round = 0; round < 4; round += 1) {
      for (const machine of machines) await machine.synchronise();
    }
    // What was restored there travels once it is allowed.
    this.compareStates((key) => !key.startsWith('mcp:'));
    const [first] = machines;
    // What others have deleted stays where somebody had it, until they decide.
    const standing = new Set([
      ...[...(first?.states().keys() ?? [])].flatMap((key) => first?.valuesOf(key) ?? []),
      ...machines.flatMap((machine) => [...machine.things().values()].flatMap(Object.values)),
    ]);
    for (const value of this.written) {
      const isReplaced = this.replaced.has(value);
      ok(isReplaced || standing.has(value), `${value} is lost`);
    }
    // Whatever is still open is decided, one after the other.
    for (let number = 0; number < 40; number += 1) {
      const machine = this.machine(number);
      await machine.synchronise();
      while (await this.decide(machine, number));
      await machine.synchronise();
    }
    for (let round = 0; round < 4; round += 1) {
      for (const machine of machines) await machine.synchronise();
    }
    const newcomer = this.newMachine(CATEGORIES);
    machines.push(newcomer);
    await newcomer.synchronise();
    while (await this.decide(newcomer, 1));
    this.compareStates();
    for (const machine of machines) {
      deepStrictEqual(machine.settler.approvals(), [], 'something is asked without end');
      const shared = [...newcomer.things()].filter(([key]) =>
        machine.categories.includes(key.split(':')[0] as ConfigSyncCategory),
      );
      const own = [...machine.things()].filter(([key]) =>
        machine.categories.includes(key.split(':')[0] as ConfigSyncCategory),
      );
      deepStrictEqual(own, shared, 'machines differ');
      const { requests } = await machine.synchronise();
      ok(requests <= 3, `${requests} requests for nothing`);
    }
    this.edit(newcomer, 'memory:a', 'one');
    const { requests } = await newcomer.synchronise();
    ok(requests <= 8, `${requests} requests for one change`);
  }

  compareStates(isMeant: (key: string) => boolean = () => true): void {
    const [first] = this.machines;
    for (const machine of this.machines) {
      for (const [key, state] of machine.states()) {
        if (!isMeant(key)) continue;
        deepStrictEqual(state, first?.states().get(key), `histories of ${key} differ`);
      }
    }
  }
}

const pick = <Item>(items: readonly Item[], number = 0): Item =>
  items[number % items.length] as Item;

const STEPS = {
  edit: (history: History, [machine, key, member]: readonly number[]) =>
    history.edit(history.machine(machine), pick(KEYS, key), pick(MEMBERS, member)),
  remove: (history: History, [machine, key]: readonly number[]) =>
    history.remove(history.machine(machine), pick(KEYS, key)),
  synchronise: (history: History, [machine]: readonly number[]) =>
    history.machine(machine).synchronise(),
  kill: (history: History, [machine, at = 0]: readonly number[]) =>
    history.machine(machine).synchronise(1 + (at % 9)),
  lag: (history: History, [machine]: readonly number[]) =>
    history.machine(machine).synchronise(0, { isLagging: true }),
  decide: (history: History, [machine, which = 0]: readonly number[]) =>
    history.decide(history.machine(machine), which),
  restart: (history: History, [machine]: readonly number[]) => history.machine(machine).start(),
  copy(history: History, [machine]: readonly number[]) {
    const from = history.machine(machine);
    if (history.machines.length > 4) return;
    const { server, key, mode, categories } = from;
    history.machines.push(new Machine(server, key, mode, categories, 7, from.backup()));
  },
  async recover(history: History, [machine, when]: readonly number[]) {
    const own = history.machine(machine);
    const backup = own.backup();
    for (let round = 0; round < 1 + ((when ?? 0) % 3); round += 1) {
      history.edit(own, pick(KEYS, when), pick(MEMBERS, round));
      await own.synchronise();
    }
    // What others had deleted was not shared again, and is lost with the device.
    const shared = new Set([...own.states().keys()].flatMap((key) => own.valuesOf(key)));
    for (const value of [...own.things().values()].flatMap(Object.values)) {
      if (!shared.has(value)) history.replaced.add(value);
    }
    own.start(backup);
  },
  async goBack(history: History, [machine, when]: readonly number[]) {
    const own = history.machine(machine);
    own.onRestored = (before) => {
      for (const state of before.values()) {
        const { members } = readRecord(state);
        for (const { value } of Object.values(members).flat()) {
          if (value !== undefined) history.replaced.add(String(value));
        }
      }
    };
    await own.synchronise(0, { goBackTo: when ?? 0 });
  },
  sleep(history: History, [days = 0]: readonly number[]) {
    history.server.time += (days % 40) * DAY_MS;
  },
  remember(history: History) {
    history.server.pasts.push(copyOf(history.server.files));
  },
  setBack(history: History, [when = 0]: readonly number[]) {
    const { server } = history;
    if (server.pasts.length > 0) server.files = copyOf(pick(server.pasts, when));
  },
  lose(history: History, [which = 0]: readonly number[]) {
    const { packs } = history.server.files;
    const names = [...packs.keys()];
    if (names.length > 0) packs.delete(pick(names, which));
  },
  damage({ server: { files } }: History) {
    for (const file of files.packs.values()) file.content = Buffer.from(file.content).fill(0, 40);
  },
} satisfies Record<string, (history: History, numbers: readonly number[]) => unknown>;

const WEIGHTS: readonly (keyof typeof STEPS)[] = [
  ...['edit', 'edit', 'edit', 'edit', 'synchronise', 'synchronise', 'synchronise'],
  ...['synchronise', 'remove', 'kill', 'kill', 'lag', 'decide', 'restart', 'copy', 'sleep'],
  ...['remember', 'setBack', 'lose', 'recover', 'goBack'],
] as (keyof typeof STEPS)[];

/** The same steps for the same seed. */
export function stepsOf(seed: number): Step[] {
  let state = seed * 2_654_435_761;
  const next = () => {
    state = (Math.imul(state ^ (state >>> 15), 2_246_822_519) + 0x9e3779b9) | 0;
    return (state ^ (state >>> 13)) >>> 0;
  };
  const count = 10 + (next() % 60);
  // What only a backup has forgotten and only the vault has can't be had again if both are lost.
  const left = seed % 2 ? ['recover'] : ['setBack', 'lose'];
  const possible = WEIGHTS.filter((what) => !left.includes(what));
  return Array.from({ length: count }, () => ({
    what: pick(possible, next() >>> 4),
    numbers: [next() >>> 4, next() >>> 4, next() >>> 4].map((number) => number % 1000),
  }));
}

export async function play(steps: readonly Step[], mode: ConfigSyncRemoteMode): Promise<void> {
  const history = new History(mode);
  for (const { what, numbers } of steps) await STEPS[what](history, numbers);
  await history.finish();
}

/** Fails with the fewest steps that still fail. */
export async function playOrShorten(seed: number, mode: ConfigSyncRemoteMode): Promise<void> {
  let steps = stepsOf(seed);
  const failureOf = (some: readonly Step[]) =>
    play(some, mode).then(
      () => undefined,
      (error: unknown) => error,
    );
  let failure = await failureOf(steps);
  if (!failure) return;
  for (let size = Math.ceil(steps.length / 2); size >= 1; size = Math.floor(size / 2)) {
    for (let at = 0; at < steps.length; ) {
      const fewer = [...steps.slice(0, at), ...steps.slice(at + size)];
      const still = await failureOf(fewer);
      if (still) {
        failure = still;
        steps = fewer;
      } else at += size;
    }
  }
  const told = steps.map(({ what, numbers }) => `${what} ${numbers.join(' ')}`).join('\n');
  throw new Error(`seed ${seed}, ${mode}: ${String(failure)}\n${told}`, { cause: failure });
}
