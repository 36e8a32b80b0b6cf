/**
 * Lets one operation at a time change a session, in the order in which they ask. There is no
 * time-out, and who holds a session must not ask for it again.
 */
export class SessionOperations {
  readonly #tails = new Map<string, Promise<void>>();
  /** How many keep each session from the next prompt. */
  readonly #reservations = new Map<string, number>();
  readonly #onFree: (sessionId: string) => void;

  /** `onFree` is told when an operation ends and no other waits. */
  constructor(onFree: (sessionId: string) => void) {
    this.#onFree = onFree;
  }

  isHeld(sessionId: string): boolean {
    return this.#tails.has(sessionId) || this.#reservations.has(sessionId);
  }

  /**
   * Has a session count as held, without keeping any operation from it. Answers how to end that.
   */
  reserve(sessionId: string): () => void {
    const count = (change: number) => {
      const reservations = (this.#reservations.get(sessionId) ?? 0) + change;
      if (reservations > 0) this.#reservations.set(sessionId, reservations);
      else this.#reservations.delete(sessionId);
    };
    count(1);
    return () => {
      count(-1);
      if (!this.isHeld(sessionId)) this.#onFree(sessionId);
    };
  }

  /** Takes its place in the queue at once, and answers the release when its turn has come. */
  async acquire(sessionId: string): Promise<() => void> {
    const previous = this.#tails.get(sessionId);
    let end = () => {};
    const operation = new Promise<void>((resolve) => {
      end = resolve;
    });
    const tail = Promise.resolve(previous).then(() => operation);
    this.#tails.set(sessionId, tail);
    await previous;
    return () => {
      end();
      if (this.#tails.get(sessionId) !== tail) return;
      this.#tails.delete(sessionId);
      this.#onFree(sessionId);
    };
  }
}
