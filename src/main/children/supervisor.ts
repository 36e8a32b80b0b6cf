/** The two children that are brought back when they die. */
export type ChildKind = 'host' | 'sidecar';

export interface RestartPolicy {
  maxRestartsPerWindow: number;
  windowMs: number;
  /** The wait before the first restart of a window; it doubles with each further one. */
  baseDelayMs: number;
  maxDelayMs: number;
}

const DEFAULT_RESTART_POLICY: RestartPolicy = {
  maxRestartsPerWindow: 3,
  windowMs: 120_000,
  baseDelayMs: 500,
  maxDelayMs: 4000,
};

export type RuntimeSupervisorEvent = { kind: ChildKind } & (
  | { phase: 'restarting'; attempt: number; delayMs: number }
  | { phase: 'restarted'; attempt: number }
  | { phase: 'restart_failed'; attempt: number; error: unknown }
  | { phase: 'fatal'; reason: 'limit' | 'unrecoverable'; error: unknown }
);

export interface RuntimeSupervisorOptions {
  /** Starts a new child of that kind, and is done when the child is ready. */
  start: Record<ChildKind, () => Promise<void>>;
  /** Belongs to the start: its failure is a failed restart. */
  afterRestart?(kind: ChildKind): Promise<void>;
  /** True for a failure that no further attempt can cure. */
  isUnrecoverable?(error: unknown): boolean;
  isShuttingDown?(): boolean;
  /** How long to wait after too many restarts before trying again; without it, never. */
  retryAfterFatalMs?: number;
  onEvent?(event: RuntimeSupervisorEvent): void;
  policy?: Partial<RestartPolicy>;
  sleep?(milliseconds: number): Promise<void>;
  now?(): number;
}

interface Supervision {
  /** Restarts are counted within a window of time, which outlives the loop that opened it. */
  count: number;
  windowStart: number;
  loop: Promise<void> | undefined;
  /** Ends the pause after too many restarts. */
  wake?(): void;
  /** The child has died while its loop was at work. */
  exitedAgain: boolean;
}

const supervision = (): Supervision => ({
  count: 0,
  windowStart: 0,
  loop: undefined,
  exitedAgain: false,
});

const sleepWithoutHold = (milliseconds: number) =>
  new Promise<void>((resolve) => {
    setTimeout(resolve, milliseconds).unref();
  });

/** Restarts children that have died: a few times in a row, with growing waits between. */
export class RuntimeSupervisor {
  readonly #options: RuntimeSupervisorOptions;
  readonly #policy: RestartPolicy;
  readonly #sleep: (milliseconds: number) => Promise<void>;
  readonly #now: () => number;
  readonly #children: Record<ChildKind, Supervision> = {
    host: supervision(),
    sidecar: supervision(),
  };

  constructor(options: RuntimeSupervisorOptions) {
    this.#options = options;
    this.#policy = { ...DEFAULT_RESTART_POLICY, ...options.policy };
    this.#sleep = options.sleep ?? sleepWithoutHold;
    this.#now = options.now ?? Date.now;
  }

  /** Brings a child back; done when it is up or given up. Joins the loop that is at it already. */
  superviseRestart(kind: ChildKind): Promise<void> {
    const child = this.#children[kind];
    if (child.loop) {
      child.exitedAgain = true;
      return child.loop;
    }
    child.loop = this.#restart(kind, child).finally(() => {
      child.loop = undefined;
    });
    return child.loop;
  }

  /** Tries again now what waits for its next attempts after too many. */
  retryNow(): void {
    for (const child of Object.values(this.#children)) child.wake?.();
  }

  delayForAttempt(attempt: number): number {
    const { baseDelayMs, maxDelayMs } = this.#policy;
    return Math.min(baseDelayMs * 2 ** (attempt - 1), maxDelayMs);
  }

  async #restart(kind: ChildKind, child: Supervision): Promise<void> {
    const { start, afterRestart, isUnrecoverable, retryAfterFatalMs } = this.#options;
    const { maxRestartsPerWindow, windowMs } = this.#policy;
    const openWindow = () => {
      child.windowStart = this.#now();
      child.count = 0;
    };
    /** Of the last attempt; none when the child was up, and has died. */
    let failure: unknown;

    while (!this.#isShuttingDown()) {
      if (this.#now() - child.windowStart > windowMs) openWindow();
      child.count += 1;
      if (child.count > maxRestartsPerWindow) {
        this.#report({ kind, phase: 'fatal', reason: 'limit', error: failure });
        if (!retryAfterFatalMs || this.#isShuttingDown()) return;
        const woken = new Promise<void>((resolve) => {
          child.wake = resolve;
        });
        await Promise.race([this.#sleep(retryAfterFatalMs), woken]);
        child.wake = undefined;
        openWindow();
        continue;
      }

      const attempt = child.count;
      const delayMs = this.delayForAttempt(attempt);
      this.#report({ kind, phase: 'restarting', attempt, delayMs });
      await this.#sleep(delayMs);
      if (this.#isShuttingDown()) return;

      child.exitedAgain = false;
      failure = undefined;
      try {
        await start[kind]();
        await afterRestart?.(kind);
      } catch (error) {
        // A quit takes the children away under a start that is on its way.
        if (this.#isShuttingDown()) return;
        if (isUnrecoverable?.(error)) {
          this.#report({ kind, phase: 'fatal', reason: 'unrecoverable', error });
          return;
        }
        failure = error;
        this.#report({ kind, phase: 'restart_failed', attempt, error });
        continue;
      }
      if (!child.exitedAgain) {
        this.#report({ kind, phase: 'restarted', attempt });
        return;
      }
    }
  }

  #isShuttingDown(): boolean {
    return this.#options.isShuttingDown?.() ?? false;
  }

  /** A listener that fails must not end the supervision. */
  #report(event: RuntimeSupervisorEvent): void {
    try {
      this.#options.onEvent?.(event);
    } catch {}
  }
}
