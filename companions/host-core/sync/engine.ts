/*
 * Brings this device and the vault together on a timer and on request, and tells the rest of the
 * program how it stands. Runs, looks for local changes, decisions and changes of the connection
 * pass through one promise queue, so they do not overlap. One timer holds the next run, and a run
 * that ends plans the following one by how it went. A second timer gathers hints of local changes,
 * which bring the next run forward only if the ledger has something unpublished. `announce`
 * compares the state with the last one told, so it can be called after any step.
 */
import { messageOf } from '#shared/errors';
import type {
  ConfigSyncConnectionInput,
  ConfigSyncMapping,
  ConfigSyncProgress,
  ConfigSyncRevision,
  ConfigSyncState,
} from '#shared/host';
import type { Core } from '../core.ts';
import type { Connection } from './connection.ts';
import { SyncError, type SyncFailure } from './failure.ts';
import type { Ledger } from './ledger.ts';
import type { Memory } from './memory.ts';
import { captureMet, type RunOptions, restore, synchronise } from './run.ts';
import type { Settler } from './settler.ts';
import { retryDelay, statusOf } from './state.ts';
import type { ProjectIds } from './things/projects.ts';
import { Vault } from './vault/vault.ts';

export interface EngineOptions extends Pick<Core, 'notify' | 'now'> {
  connection: Connection;
  ledger: Ledger;
  settler: Settler;
  memory: Memory;
  ids: ProjectIds;
  /** Told how far the server's clock is ahead: changes of all devices are dated by it. */
  onClock(aheadMs: number): void;
  /** Settles once secrets can be read. */
  opening(): Promise<void> | undefined;
}

const START_MS = 20_000;
/**
 * Hints that come within this time lead to a single look.
 */
const CHANGE_MS = 3000;
const RUN_AFTER_CHANGE_MS = 2000;
const REGULAR_MS = 5 * 60_000;
/** Longest run: the caller gives up some minutes later. */
const RUN_TIMEOUT_MS = 25 * 60_000;
/** A decision is answered after this time, also when an installation that follows goes on. */
const DECISION_MS = 60_000;
/**
 * Least time between two progress messages.
 */
const PROGRESS_MS = 250;

/** Keeps this device equal with the others, by itself and when the user asks for it. */
export class SyncEngine {
  readonly #options: EngineOptions;
  /**
   * The end of the queue. It does not reject, because `#inTurn` catches the failure before it is
   * stored here.
   */
  #queue: Promise<unknown> = Promise.resolve();
  #timer: NodeJS.Timeout | undefined;
  #looking: NodeJS.Timeout | undefined;
  /**
   * Set from the start for a run the user asked for, but only from the first download or upload
   * for one that started by itself.
   */
  #isRunning = false;
  /** Ends what runs, at once: a server that hangs must not keep the user waiting. */
  #stopping = new AbortController();
  /** How the last run failed. Kept here as well as in the store, which may be what has failed. */
  #failure: { kind: SyncFailure; message: string } | undefined;
  /**
   * Failures in a row, which `retryDelay` turns into a pause. A good run sets it back to 0.
   */
  #attempt = 0;
  /**
   * The result of the last `#countChanges`: `state` only reads it and does not count anew.
   */
  #hasLocalChanges = false;
  #told = '';
  #toldProgressAt = 0;

  constructor(options: EngineOptions) {
    this.#options = options;
    // If nothing is configured when this fires, no further run is planned until `configure` does
    // so.
    this.#schedule(START_MS);
  }

  /**
   * The new controller is needed at once, or work that is still waiting in the queue would start
   * out aborted. What runs now keeps the old signal that it took.
   */
  #endRun(): void {
    this.#stopping.abort();
    this.#stopping = new AbortController();
  }

  stop(): void {
    this.#endRun();
    clearTimeout(this.#timer);
    clearTimeout(this.#looking);
  }

  /** The user may have changed something that is shared. */
  readonly noticed = (): void => {
    // The store is in the middle of a write, and answers nothing now.
    this.#looking ??= setTimeout(() => {
      // Cleared before the look starts, so a hint that comes during the look plans another one.
      this.#looking = undefined;
      if (!this.#isReady) return;
      void this.#inTurn(() => this.#look()).catch((error) => {
        console.error(`warning: changes were not taken up: ${messageOf(error)}`);
      });
    }, CHANGE_MS).unref();
  };

  get #isReady(): boolean {
    return this.#options.connection.isConfigured;
  }

  async #look(): Promise<void> {
    const { connection, ledger, memory } = this.#options;
    if (!connection.key()) return;
    await captureMet({ ledger, memory, categories: connection.categories() });
    const isChanged = this.#countChanges();
    this.announce();
    // After other failures the planned time stays as it is: a run two seconds after each change
    // would undo the pause that `retryDelay` has set.
    const mayTry = !this.#failure || this.#failure.kind === 'NETWORK';
    if (isChanged && mayTry) this.#schedule(RUN_AFTER_CHANGE_MS);
  }

  #countChanges(): boolean {
    const { connection, ledger, memory } = this.#options;
    const heads = Object.values(memory.get('heads') ?? {});
    // A pack counts as listed when any known head names it. One that was sent but stands in no
    // head does not.
    const listed = new Set(heads.flatMap(({ packs }) => Object.keys(packs)));
    const left = ledger.unpublished(connection.categories(), (pack) => listed.has(pack));
    this.#hasLocalChanges = left.size > 0;
    return this.#hasLocalChanges;
  }

  /**
   * Both have to go, since `state` falls back on the stored text when the field is empty.
   */
  #forgetFailure(): void {
    this.#failure = undefined;
    this.#options.memory.set('lastError', undefined);
  }

  /**
   * Starts the work once all that was queued before has ended, well or badly. The caller gets the
   * result or the failure. Work must not wait for another `#inTurn` of its own: that one would
   * stand behind it in the queue, and neither would end.
   */
  #inTurn<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    const done = this.#queue.then(work);
    this.#queue = done.catch(() => {});
    return done;
  }

  /**
   * There is one planned run at most, and the last call wins: after a change, 2 seconds replace
   * what is left of the 5 minutes.
   */
  #schedule(ms: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      // Asked when the timer fires, since a pause may have come after the planning. A run that is
      // skipped here plans no other; `pause(false)` does.
      if (!this.#isReady || this.#options.memory.get('isPaused')) return;
      // How it ended is told with the state.
      void this.#inTurn(() => this.#run(false)).catch(() => {});
    }, ms).unref();
  }

  async #runOptions(isAsked = false): Promise<RunOptions> {
    const { connection, ledger, settler, memory } = this.#options;
    const { signal } = this.#stopping;
    const key = connection.requireKey();
    const folder = await connection.folder(signal);
    const mode = memory.get('connection')?.remoteMode ?? 'strict';
    return {
      folder,
      ledger,
      settler,
      memory,
      isAsked,
      vault: new Vault({ folder, memory, key, mode }),
      categories: connection.categories(),
      // The signal ends requests by itself; between them the work has to ask.
      assertGoesOn: () => signal.throwIfAborted(),
      tell: (progress) => this.#tell(progress),
    };
  }

  #tell(progress: ConfigSyncProgress): void {
    // A regular run that finds nothing to transfer does not show up as running.
    if (!this.#isRunning && /^(download|upload)$/.test(progress.phase)) {
      this.#isRunning = true;
      this.announce();
    }
    const now = Date.now();
    // Messages that come too early are dropped and not told later: after one at 1000 ms, one at
    // 1200 is lost and one at 1250 goes out.
    if (now - this.#toldProgressAt < PROGRESS_MS) return;
    this.#toldProgressAt = now;
    this.#options.notify('configSync.progress', progress);
  }

  /**
   * `work` is what differs between a plain run and `restore`; the state, failures and the next
   * date are handled here for both.
   */
  async #run(isAsked: boolean, work = synchronise): Promise<void> {
    const { connection, memory, settler, now } = this.#options;
    // Has to come before `key()`, which finds nothing while secrets can't be read.
    await this.#options.opening();
    // A locked device stays quiet by itself. When the user asks, the run goes on and fails in
    // `requireKey`, so that they are told.
    if (!connection.isConfigured || (!isAsked && !connection.key())) return;
    // Held here because `#endRun` puts a new controller in place: asked later, the field would
    // give a signal that was not aborted.
    const { signal } = this.#stopping;
    this.#isRunning = isAsked;
    // The first word of a run is told, however short ago the last one was said.
    this.#toldProgressAt = 0;
    let next: number | undefined = REGULAR_MS;
    try {
      if (isAsked) {
        settler.retry();
        this.#forgetFailure();
        this.announce();
      }
      const options = await this.#runOptions(isAsked);
      const { wasSetBack } = await work(options);
      // Above zero when the server's clock is ahead of this one.
      this.#options.onClock(options.folder.now() - Date.now());
      this.#failure = undefined;
      this.#attempt = 0;
      memory.set('lastSuccessAt', now().toISOString());
      if (wasSetBack) {
        // Unlike other messages, this one outlives later runs that go well. `#forgetFailure`
        // removes it, for example when the user asks for a run.
        const { message } = new SyncError('SET_BACK', 'the vault was set back, and is mended');
        memory.set('lastError', message);
      } else if (!memory.get('lastError')?.startsWith('CONFIG_SYNC_SET_BACK')) {
        memory.set('lastError', undefined);
      }
      // The first run that leaves no question open ends the preview in `state`. Questions that
      // come up later do not bring it back.
      if (settler.approvals().length === 0) memory.set('isSettledIn', true);
      this.#countChanges();
    } catch (error) {
      // Ended on purpose, so it is no failure: the call settles without an error, and `finally`
      // still plans the next run.
      if (signal.aborted) return;
      const kind = error instanceof SyncError ? error.failure : 'DEVICE';
      const message = messageOf(error);
      if (kind === 'LOCKED') connection.lock();
      // A failure is logged once: without a network, the same is found again and again.
      if (message !== this.#failure?.message) {
        console.error(`warning: devices were not brought together: ${message}`);
      }
      this.#failure = { kind, message };
      const wait = error instanceof SyncError ? error.retryAfterMs : undefined;
      // A server that was not reached needs no sparing: the pauses stay below five minutes.
      if (/^(NETWORK|TIMEOUT)$/.test(kind)) this.#attempt = Math.min(this.#attempt, 2);
      // The count is used before this failure is added, so the first one has 0. For a server out
      // of reach it goes 0, 1, 2, 2 and stays there.
      next = retryDelay(kind, this.#attempt, wait);
      this.#attempt += 1;
      // A `DEVICE` failure may come from the store itself. Writing to it here could throw again
      // and hide the first error.
      if (kind !== 'DEVICE') memory.set('lastError', message);
      throw error;
    } finally {
      this.#isRunning = false;
      // No delay means that no run is planned: the next one needs a step such as `syncNow` or
      // `unlock`.
      if (next !== undefined && !memory.get('isPaused')) this.#schedule(next);
      this.announce();
    }
  }

  state(): ConfigSyncState {
    const { connection, memory, ledger, settler, ids } = this.#options;
    const isOpen = connection.key() !== undefined;
    const approvals = settler.approvals();
    const isPaused = memory.get('isPaused') ?? false;
    const status = statusOf({
      isConfigured: connection.isConfigured,
      isOpen,
      isRunning: this.#isRunning,
      isPaused,
      failure: this.#failure?.kind,
      approvals,
      hasLocalChanges: this.#hasLocalChanges,
    });
    const stored = memory.get('connection');
    // Until a vault is set up there is nothing more to tell than these four fields.
    if (!stored) return { configured: false, locked: false, paused: false, status };
    // The failure held in the field goes first, as the stored text may be missing or older.
    const lastError = this.#failure?.message ?? memory.get('lastError');
    const lastSuccessAt = memory.get('lastSuccessAt');
    const { records, secrets, excluded } = ledger.counts();
    const { leftOut } = ledger;
    const count = (...reasons: string[]) =>
      approvals.filter(({ reason }) => reasons.includes(reason)).length;
    const { endpoint, username, directory, deviceLabel, remoteMode, categories } = stored;
    const { includeSecrets, includeMemory } = stored;
    return {
      configured: true,
      locked: !isOpen,
      paused: isPaused,
      status,
      ...(lastError && { lastError }),
      ...(lastSuccessAt && { lastSuccessAt }),
      endpoint,
      username,
      directory,
      deviceLabel,
      remoteMode,
      categories,
      includeSecrets,
      includeMemory,
      pendingApprovals: approvals,
      leftOut,
      ...(!memory.get('isSettledIn') && {
        preview: {
          supported: records - excluded,
          excluded,
          secretBearing: secrets,
          mappingRequired: count('mapping'),
          pendingActivation: count('newDevice', 'securityChange', 'dependency'),
          conflicts: count('conflict'),
        },
      }),
      mappings: categories.projects
        ? ids.list().map(({ id, paths }) => ({ logicalId: id, path: paths[0], paths }))
        : [],
    };
  }

  /** Tells the state when it has changed, and that something has arrived. */
  announce(): void {
    const { settler, notify } = this.#options;
    if (settler.arrived.size > 0) {
      // The ids are told without their prefix: `plugin:tidy` becomes `tidy`.
      const pluginIds = settler.arrived.get('plugins')?.map((key) => key.slice('plugin:'.length));
      notify('configSync.arrived', {
        categories: [...settler.arrived.keys()],
        pluginIds: pluginIds ?? [],
      });
      // Emptied once told, so each arrival is announced one time.
      settler.arrived.clear();
    }
    const state = this.state();
    const text = JSON.stringify(state);
    if (text === this.#told) return;
    this.#told = text;
    notify('configSync.changed', state);
  }

  async configure(given: ConfigSyncConnectionInput, password: string): Promise<void> {
    // Without this, the new settings would wait in the queue until the current run is through.
    this.#endRun();
    await this.#inTurn(() => this.#options.connection.configure(given, password));
    // Reached only when the vault has opened. If `configure` throws, the earlier failure stays on
    // show.
    this.#forgetFailure();
    this.#schedule(RUN_AFTER_CHANGE_MS);
  }

  async unlock(password: string): Promise<void> {
    await this.#inTurn(() => this.#options.connection.unlock(password));
    this.#forgetFailure();
    this.#schedule(0);
  }

  changePassword(current: string, next: string): Promise<void> {
    return this.#inTurn(() => this.#options.connection.changePassword(current, next));
  }

  async disconnect(): Promise<void> {
    this.#endRun();
    await this.#inTurn(async () => this.#options.connection.disconnect());
    // The field is enough here: `disconnect` has already cleared the store with its `lastError`.
    this.#failure = undefined;
    this.#hasLocalChanges = false;
  }

  pause(isPaused: boolean): void {
    // Written before the run is ended, so that its `finally` finds the pause and plans nothing.
    this.#options.memory.set('isPaused', isPaused);
    if (isPaused) this.#endRun();
    else this.#schedule(0);
  }

  /** The run goes on when it takes longer than anybody waits. */
  async syncNow(): Promise<void> {
    const run = this.#inTurn(() => this.#run(true));
    await within(run, RUN_TIMEOUT_MS, () => {
      throw new SyncError('TIMEOUT', 'it takes longer, and goes on');
    });
  }

  async restore(revisionId: string): Promise<void> {
    // Both steps take one place in the queue, so nothing comes between going back and bringing the
    // result to the vault.
    await this.#inTurn(() =>
      this.#run(true, async (options) => {
        await restore(options, revisionId);
        return synchronise(options);
      }),
    );
  }

  async decide(id: string, digest: string, answer: 'approve' | 'reject'): Promise<void> {
    const { ledger, settler, connection, memory } = this.#options;
    const work = this.#inTurn(async () => {
      const categories = connection.categories();
      await captureMet({ ledger, memory, categories });
      // A question that is another one by now is asked anew, and shown at once.
      await settler.settle(categories);
      this.announce();
      const keys = settler.decide(id, digest, answer);
      // The settling before was for what had changed meanwhile; this one acts on the answer.
      await settler.settle(categories);
      this.#countChanges();
      this.announce();
      const why = answer === 'approve' && settler.failureOf(keys);
      if (why) throw new SyncError('UNUSABLE', why);
    });
    try {
      // Here `late` does nothing, so after a minute the call counts as done. A failure that comes
      // later no longer reaches the caller.
      await within(work, DECISION_MS, () => {});
    } finally {
      this.#schedule(RUN_AFTER_CHANGE_MS);
    }
  }

  async mapProject({ logicalId, path, paths }: ConfigSyncMapping): Promise<void> {
    const { ledger, settler, connection, ids } = this.#options;
    // A filled `paths` wins over `path`. With neither, the project is bound to an empty list.
    const folders = paths?.length ? paths : path ? [path] : [];
    await this.#inTurn(async () => {
      ledger.atOnce(() => {
        const isShared = (id: string) => ledger.knows(`project:${id}`);
        const { kept, other } = ids.bind(logicalId, folders, isShared);
        if (other) ledger.change(`project:${other}`, 'same', kept);
        ledger.rescope(logicalId);
      });
      await settler.settle(connection.categories());
    });
    // Not reached when the binding or the settling throws.
    this.#schedule(RUN_AFTER_CHANGE_MS);
  }

  history(): Promise<ConfigSyncRevision[]> {
    return this.#inTurn(async () => {
      const { vault } = await this.#runOptions();
      const { revisions } = (await vault.read()).head;
      // The last revision in the head is the current one. The index is compared before the list is
      // turned round, so the caller gets it first.
      return revisions
        .map(({ name, at, records }, index) => ({
          revisionId: name,
          createdAt: new Date(at).toISOString(),
          entityCount: records,
          current: index === revisions.length - 1,
        }))
        .reverse();
    });
  }
}

/** Waits for the work, but no longer than `ms`. What `late` does then counts as its outcome. */
async function within(work: Promise<void>, ms: number, late: () => void): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  // A plain return of `late` ends the wait well, and a throw makes it fail. The work itself is not
  // stopped in either case.
  const patience = new Promise<void>((resolve, reject) => {
    timer = setTimeout(() => {
      try {
        resolve(late());
      } catch (error) {
        reject(error);
      }
    }, ms).unref();
  });
  try {
    await Promise.race([work, patience]);
  } finally {
    // Once the work has settled in time, `late` must not be called any more.
    clearTimeout(timer);
    work.catch(() => {});
  }
}
