/*
 * Plays random steps of several simulated machines that share one server, then checks that no
 * written value got lost and that all machines end with the same content. A seed becomes a list of
 * steps, and play() runs each against one History through the table STEPS, one after the other.
 * While the steps run, the History notes which values were written and which were knowingly
 * replaced. Its finish() relies on these sets, so a step that drops a value on purpose must note
 * it there. When a run fails, playOrShorten() plays ever shorter lists to find a small one that
 * still fails.
 */
import { deepStrictEqual, ok } from 'node:assert/strict';
import SqliteDatabase from 'better-sqlite3';
import type { ConfigSyncCategory, ConfigSyncRemoteMode } from '#shared/host';
import { MIGRATIONS } from '../../companions/host-core/database/migrations.ts';
import { migrate } from '../../companions/host-core/database/open.ts';
import { CATEGORIES } from '../../companions/host-core/sync/categories.ts';
import { newVaultKey } from '../../companions/host-core/sync/vault/key-file.ts';
import { copyOf, DAY_MS, Machine, pick, Server } from './sync-machines.ts';

/** A step of somebody. The numbers choose the machine, the thing and so on. */
export interface Step {
  what: keyof typeof STEPS;
  numbers: readonly number[];
}

/**
 * The part before the colon is the category. The third machine leaves out providers, so an edit of
 * 'providers:a' does nothing there.
 */
const KEYS = ['memory:a', 'memory:b', 'application:a', 'providers:a', 'mcp:a'];
const MEMBERS = ['one', 'two'];

/** The devices of some users, with all that they have done. */
class History {
  readonly server = new Server();
  readonly machines: Machine[] = [];
  readonly key = newVaultKey();
  /** Values that somebody replaced or deleted knowingly, and all that were ever written. */
  readonly replaced = new Set<string>();
  /**
   * Values of application keys are not in here, so finish() does not look for them.
   */
  readonly written = new Set<string>();
  /** Chosen in a conflict, also against changes of it that came at the same time. */
  readonly chosen = new Set<string>();
  /**
   * Counts up for each edit, so that a value such as v12 belongs to one edit alone. The sets and
   * the pattern in decide() rely on that.
   */
  edits = 0;

  constructor(readonly mode: ConfigSyncRemoteMode) {
    // Three machines with different clock errors: none, three days and minus five seconds. The
    // last also serves to pick out the machine without providers.
    for (const clockError of [0, 3 * DAY_MS, -5000]) {
      const categories = CATEGORIES.filter((name) => clockError !== -5000 || name !== 'providers');
      this.machines.push(this.newMachine(categories, clockError));
    }
  }

  newMachine(categories: readonly ConfigSyncCategory[], clockError = 0): Machine {
    const database = new SqliteDatabase(':memory:');
    migrate(database, MIGRATIONS);
    database.exec('CREATE TABLE model (key TEXT PRIMARY KEY, members TEXT NOT NULL)');
    // The machine gets the migrated database as bytes, not as an open connection, in the same
    // place where a copied machine gets its backup.
    const content = database.serialize();
    return new Machine(this.server, this.key, this.mode, categories, clockError, content);
  }

  machine(number = 0): Machine {
    // Any number from zero on fits: with three machines, 7 means the one at index 1. After a copy
    // step the same number may mean another machine.
    return this.machines[number % this.machines.length] as Machine;
  }

  /** Whoever changes a value knows the one that is in force. */
  edit(machine: Machine, key: string, member: string): void {
    if (!machine.categories.includes(key.split(':')[0] as ConfigSyncCategory)) return;
    const now = machine.things().get(key) ?? {};
    const value = `v${++this.edits}`;
    const before = now[member];
    // If the member held v2 and now gets v5, v2 may vanish everywhere without counting as lost. A
    // member set for the first time replaces nothing.
    if (before) this.replaced.add(String(before));
    // Of simultaneous changes to a preference, only the newest stands.
    if (!key.startsWith('application:')) this.written.add(value);
    machine.set(key, { ...now, [member]: value });
  }

  remove(machine: Machine, key: string): void {
    const now = machine.things().get(key);
    if (!now) return;
    // All members go at once, so each of their values counts as replaced. This has to be read
    // before the thing is gone.
    for (const value of Object.values(now)) this.replaced.add(String(value));
    machine.set(key, undefined);
  }

  /**
   * Answers one open question of this machine and tells whether there was one. The loops in
   * finish() end on the false.
   */
  async decide(machine: Machine, number: number): Promise<boolean> {
    await machine.capture();
    await machine.settler.settle(machine.categories);
    const approvals = machine.settler.approvals();
    // Without approvals, the 1 avoids a remainder by zero, and index 0 of the empty list gives
    // undefined.
    const shown = approvals[number % (approvals.length || 1)];
    if (!shown) return false;
    const key = shown.id.split('#')[0] ?? '';
    const now = Object.values(machine.things().get(key) ?? {}).map(String);
    // What a third device wants is not shown yet, and stays.
    const seen = `${shown.sides?.here} ${shown.sides?.there}`.match(/v\d+/g) ?? [];
    // In a conflict only the values on the two sides shown are at stake. For other reasons it is
    // everything the machine knows for the key.
    const all = shown.reason === 'conflict' ? seen : machine.valuesOf(key);
    // What one user forbids on one device stays different there.
    const mayReject = shown.reason === 'conflict' && number % 2 === 0;
    // Even numbers reject a conflict and odd ones approve it. Whatever is not a conflict is
    // approved with either.
    machine.settler.decide(shown.id, shown.digest, mayReject ? 'reject' : 'approve');
    await machine.settler.settle(machine.categories);
    const after = new Set(Object.values(machine.things().get(key) ?? {}).map(String));
    // Compares the values from before the decision with those after it. If v3 stood against v5 and
    // only v5 is left, v3 becomes replaced, and finish() accepts that it is gone.
    for (const value of [...now, ...all]) {
      if (after.has(value)) this.chosen.add(value);
      else this.replaced.add(value);
    }
    return true;
  }

  /**
   * The order matters: losses are checked before the open questions are decided, since decisions
   * replace values. Only then must all machines be equal and quiet.
   */
  async finish(): Promise<void> {
    const { machines } = this;
    // Lost files are looked for once a day.
    this.server.time += 2 * DAY_MS;
    // One round is not enough: the first machine has synchronised before the others send what they
    // have.
    for (let round = 0; round < 4; round += 1) {
      for (const machine of machines) await machine.synchronise();
    }
    // Has to pass before the next check, which takes the states of the first machine as those of
    // all.
    this.compareStates();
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
      // With three machines, the first gets the numbers 0, 3, 6 and so on, and thus rejects and
      // approves conflicts in turn.
      const machine = this.machine(number);
      await machine.synchronise();
      while (await this.decide(machine, number));
      await machine.synchronise();
    }
    for (let round = 0; round < 4; round += 1) {
      for (const machine of machines) await machine.synchronise();
    }
    // Starts with an empty database and all categories, so what it holds in the end came from the
    // server. That makes it the measure for the others.
    const newcomer = this.newMachine(CATEGORIES);
    machines.push(newcomer);
    await newcomer.synchronise();
    // An odd number, so the newcomer approves whatever it is asked.
    while (await this.decide(newcomer, 1));
    this.compareStates();
    for (const machine of machines) {
      deepStrictEqual(machine.settler.approvals(), [], 'something is asked without end');
      // Compared within the categories of the machine alone, as the newcomer has more than some.
      // The lists are arrays, so the order of the things has to agree too.
      const shared = [...newcomer.things()].filter(([key]) =>
        machine.categories.includes(key.split(':')[0] as ConfigSyncCategory),
      );
      const own = [...machine.things()].filter(([key]) =>
        machine.categories.includes(key.split(':')[0] as ConfigSyncCategory),
      );
      deepStrictEqual(own, shared, 'machines differ');
      const { requests } = await machine.synchronise();
      // Nothing has changed since the last rounds, so another one may cost next to nothing.
      ok(requests <= 3, `${requests} requests for nothing`);
    }
    this.edit(newcomer, 'memory:a', 'one');
    const { requests } = await newcomer.synchronise();
    ok(requests <= 8, `${requests} requests for one change`);
  }

  /**
   * Each state of a machine must equal that of the first. Keys that only the first has are not
   * compared, which lets a machine with fewer categories pass.
   */
  compareStates(): void {
    const [first] = this.machines;
    for (const machine of this.machines) {
      for (const [key, state] of machine.states()) {
        deepStrictEqual(state, first?.states().get(key), `histories of ${key} differ`);
      }
    }
  }
}

const STEPS = {
  edit: (history: History, [machine, key, member]: readonly number[]) =>
    history.edit(history.machine(machine), pick(KEYS, key), pick(MEMBERS, member)),
  remove: (history: History, [machine, key]: readonly number[]) =>
    history.remove(history.machine(machine), pick(KEYS, key)),
  synchronise: (history: History, [machine]: readonly number[]) =>
    history.machine(machine).synchronise(),
  // The argument lies between 1 and 9, so 13 gives 5. It is never 0, which lag and goBack pass
  // with their options.
  kill: (history: History, [machine, at = 0]: readonly number[]) =>
    history.machine(machine).synchronise(1 + (at % 9)),
  lag: (history: History, [machine]: readonly number[]) =>
    history.machine(machine).synchronise(0, { isLagging: true }),
  decide: (history: History, [machine, which = 0]: readonly number[]) =>
    history.decide(history.machine(machine), which),
  restart: (history: History, [machine]: readonly number[]) => history.machine(machine).start(),
  copy(history: History, [machine]: readonly number[]) {
    const from = history.machine(machine);
    // Starting from three, at most two copies are added, which keeps the rounds in finish() short.
    if (history.machines.length > 4) return;
    const { server, key, mode, categories } = from;
    history.machines.push(new Machine(server, key, mode, categories, 7, from.backup()));
  },
  // Takes the backup first, then makes one to three edits and shares each, and at last starts from
  // the backup. The machine thus comes back older than what it has already sent.
  async recover(history: History, [machine, when]: readonly number[]) {
    const own = history.machine(machine);
    const backup = own.backup();
    for (let round = 0; round < 1 + ((when ?? 0) % 3); round += 1) {
      history.edit(own, pick(KEYS, when), pick(MEMBERS, round));
      await own.synchronise();
    }
    // What others had deleted was not shared again, and is lost with the device.
    const shared = new Set([...own.states().keys()].flatMap((key) => own.valuesOf(key)));
    // Must happen before the start from the backup, as the things are read from the content that
    // is about to go.
    for (const value of [...own.things().values()].flatMap(Object.values)) {
      if (!shared.has(value)) history.replaced.add(value);
    }
    own.start(backup);
  },
  async goBack(history: History, [machine, when]: readonly number[]) {
    const own = history.machine(machine);
    // Values handed over here count as replaced. The function stays on the machine after this
    // step.
    own.onRestored = (before) => {
      for (const value of before) history.replaced.add(value);
    };
    await own.synchronise(0, { goBackTo: when ?? 0 });
  },
  sleep(history: History, [days = 0]: readonly number[]) {
    // Between 0 and 39 days pass, so 45 means 5.
    history.server.time += (days % 40) * DAY_MS;
  },
  remember(history: History) {
    history.server.pasts.push(copyOf(history.server.files));
  },
  setBack(history: History, [when = 0]: readonly number[]) {
    const { server } = history;
    // Copied once more, so that later changes to the files leave the remembered past as it was and
    // it can be used again.
    if (server.pasts.length > 0) server.files = copyOf(pick(server.pasts, when));
  },
  lose(history: History, [which = 0]: readonly number[]) {
    const { packs } = history.server.files;
    const names = [...packs.keys()];
    if (names.length > 0) packs.delete(pick(names, which));
  },
  damage({ server: { files } }: History) {
    // The first 40 bytes and the length stay, and the rest becomes zero. WEIGHTS leaves this step
    // out, so it comes only from lists that a caller writes for play().
    for (const file of files.packs.values()) file.content = Buffer.from(file.content).fill(0, 40);
  },
} satisfies Record<string, (history: History, numbers: readonly number[]) => unknown>;

/**
 * A name that stands here more often is more likely: edit and synchronise four times each, kill
 * twice.
 */
const WEIGHTS: readonly (keyof typeof STEPS)[] = [
  ...['edit', 'edit', 'edit', 'edit', 'synchronise', 'synchronise', 'synchronise'],
  ...['synchronise', 'remove', 'kill', 'kill', 'lag', 'decide', 'restart', 'copy', 'sleep'],
  ...['remember', 'setBack', 'lose', 'recover', 'goBack'],
] as (keyof typeof STEPS)[];

/** The same steps for the same seed. */
export function stepsOf(seed: number): Step[] {
  let state = seed * 2_654_435_761;
  const next = () => {
    // The bit operations cut the state to 32 bits, also the large product it starts from. The
    // added constant gets seed 0 going as well.
    state = (Math.imul(state ^ (state >>> 15), 2_246_822_519) + 0x9e3779b9) | 0;
    return (state ^ (state >>> 13)) >>> 0;
  };
  // Between 10 and 69 steps. One more or one less call of next() anywhere changes what every seed
  // plays, so known failing seeds would lose their meaning.
  const count = 10 + (next() % 60);
  // What only a backup has forgotten and only the vault has can't be had again if both are lost.
  const left = seed % 2 ? ['recover'] : ['setBack', 'lose'];
  // Seed 7 plays without recover, seed 8 without setBack and lose.
  const possible = WEIGHTS.filter((what) => !left.includes(what));
  return Array.from({ length: count }, () => ({
    what: pick(possible, next() >>> 4),
    numbers: [next() >>> 4, next() >>> 4, next() >>> 4].map((number) => number % 1000),
  }));
}

export async function play(steps: readonly Step[], mode: ConfigSyncRemoteMode): Promise<void> {
  // A new server, key and machines for each run, so that the many runs of playOrShorten() do not
  // touch each other.
  const history = new History(mode);
  for (const { what, numbers } of steps) await STEPS[what](history, numbers);
  await history.finish();
}

/** Fails with the fewest steps that still fail. */
export async function playOrShorten(seed: number, mode: ConfigSyncRemoteMode): Promise<void> {
  let steps = stepsOf(seed);
  // Gives the error as a value, or undefined if the steps pass.
  const failureOf = (some: readonly Step[]) =>
    play(some, mode).then(
      () => undefined,
      (error: unknown) => error,
    );
  let failure = await failureOf(steps);
  if (!failure) return;
  // With 37 steps, pieces of 19, 9, 4, 2 and 1 are tried.
  for (let size = Math.ceil(steps.length / 2); size >= 1; size = Math.floor(size / 2)) {
    for (let at = 0; at < steps.length; ) {
      const fewer = [...steps.slice(0, at), ...steps.slice(at + size)];
      const still = await failureOf(fewer);
      // Any failure counts, even another than the first. After a cut, `at` stays, because the
      // following steps have moved up to it; otherwise the piece is kept and skipped.
      if (still) {
        failure = still;
        steps = fewer;
      } else at += size;
    }
  }
  // One step on each line, as in "edit 12 3 7", ready to be played again by hand.
  const told = steps.map(({ what, numbers }) => `${what} ${numbers.join(' ')}`).join('\n');
  throw new Error(`seed ${seed}, ${mode}: ${String(failure)}\n${told}`, { cause: failure });
}
