/**
 * The prompts that have been sent and are neither in a transcript nor in a queue yet, by the ids of
 * their messages.
 */
export class ArrivingPrompts {
  readonly #arrivals = new Map<string, Promise<unknown>>();
  readonly #stopped = new Set<string>();

  /** Follows a prompt until its turn runs, it waits in a queue, or it is refused. */
  async follow<Result>(
    messageId: string | undefined,
    take: () => Promise<Result>,
  ): Promise<Result> {
    if (!messageId) return take();
    const arrival = take();
    this.#arrivals.set(messageId, arrival);
    try {
      return await arrival;
    } finally {
      if (this.#arrivals.get(messageId) === arrival) this.#arrivals.delete(messageId);
      this.#stopped.delete(messageId);
    }
  }

  /** Stops a prompt before it has a turn. False when it does not arrive just now. */
  stop(messageId: string): boolean {
    const isArriving = this.#arrivals.has(messageId);
    if (isArriving) this.#stopped.add(messageId);
    return isArriving;
  }

  isStopped(messageId: string | undefined): boolean {
    return messageId !== undefined && this.#stopped.has(messageId);
  }

  /** Done when it is decided where the prompt is. Never fails. */
  async settled(messageId: string): Promise<void> {
    await this.#arrivals.get(messageId)?.catch(() => {});
  }
}
