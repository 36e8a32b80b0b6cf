/** A child that keeps somebody waiting may be silent for so long before it is asked. */
const SILENCE_MS = 4000;

/** How long it may take over the answer. */
const ANSWER_MS = 5000;

/** One missed answer is forgiven: this process may have slept through it. */
const MAX_MISSES = 2;

export interface SilenceWatchOptions {
  /** When the child last said anything, on the clock of `performance`. */
  lastHeardAt(): number;
  /** Whether anybody waits for the child. */
  isAwaited(): boolean;
  /** Fails when the child does not answer in time. */
  ask(timeoutMs: number): Promise<unknown>;
  /** Multiplies the child's time, for one that has much to do before it can answer. */
  patience?(): number;
  /** The child does not answer. The watch is over. */
  onHang(): void;
}

/**
 * Finds out within some seconds that a child hangs which somebody waits for. One that is at work on
 * a long call still answers when it is asked. Nothing runs while nobody waits.
 */
export class SilenceWatch {
  readonly #options: SilenceWatchOptions;
  #timer: NodeJS.Timeout | undefined;
  #isActive = false;
  #isOver = false;

  constructor(options: SilenceWatchOptions) {
    this.#options = options;
  }

  get #patience(): number {
    return this.#options.patience?.() ?? 1;
  }

  /** Somebody waits for the child from now on. */
  begin(): void {
    if (this.#isActive || this.#isOver) return;
    this.#isActive = true;
    this.#wait(SILENCE_MS);
  }

  dispose(): void {
    this.#isOver = true;
    clearTimeout(this.#timer);
  }

  #wait(milliseconds: number): void {
    this.#timer = setTimeout(() => void this.#look(), milliseconds * this.#patience).unref();
  }

  async #look(): Promise<void> {
    const { lastHeardAt, isAwaited } = this.#options;
    if (!isAwaited()) {
      this.#isActive = false;
      return;
    }
    const silence = (performance.now() - lastHeardAt()) / this.#patience;
    if (silence < SILENCE_MS) return this.#wait(SILENCE_MS - silence);
    const answers = await this.#answers();
    if (this.#isOver) return;
    if (answers) return this.#wait(SILENCE_MS);
    this.dispose();
    this.#options.onHang();
  }

  async #answers(): Promise<boolean> {
    const { ask, lastHeardAt } = this.#options;
    const askedAt = performance.now();
    for (let misses = 0; misses < MAX_MISSES && !this.#isOver; misses += 1) {
      const answer = await ask(ANSWER_MS * this.#patience).then(
        () => true,
        () => lastHeardAt() > askedAt,
      );
      if (answer) return true;
    }
    return false;
  }
}
