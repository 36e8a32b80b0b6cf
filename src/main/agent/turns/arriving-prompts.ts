import { CodedError } from '#shared/errors';

export const turnStopped = () => new CodedError('TURN_ABORTED', 'The turn was stopped');

/**
 * The prompts that have been sent and are neither in a transcript nor in a queue yet, by the ids of
 * their messages.
 */
export class ArrivingPrompts {
  readonly #arrivals = new Map<string, Promise<unknown>>();
  readonly #stops = new Map<string, AbortController>();

  /** Follows a prompt until its turn runs, it waits in a queue, or it is refused. */
  async follow<Result>(
    messageId: string | undefined,
    take: () => Promise<Result>,
  ): Promise<Result> {
    if (!messageId) return take();
    const stop = new AbortController();
    this.#stops.set(messageId, stop);
    const arrival = take();
    this.#arrivals.set(messageId, arrival);
    try {
      return await arrival;
    } finally {
      if (this.#arrivals.get(messageId) === arrival) this.#arrivals.delete(messageId);
      if (this.#stops.get(messageId) === stop) this.#stops.delete(messageId);
    }
  }

  /** Stops a prompt before it has a turn. */
  stop(messageId: string): void {
    this.#stops.get(messageId)?.abort(turnStopped());
  }

  /** Ends with "TURN_ABORTED" when the prompt is stopped. */
  stopOf(messageId: string | undefined): AbortSignal | undefined {
    return this.#stops.get(messageId ?? '')?.signal;
  }

  /** Done when it is decided where the prompt is. Never fails. */
  async settled(messageId: string): Promise<void> {
    await this.#arrivals.get(messageId)?.catch(() => {});
  }
}
