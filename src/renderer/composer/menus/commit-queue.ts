export interface CommitQueueOptions<Value> {
  send(value: Value): Promise<unknown>;
  onError?(error: unknown): void;
}

export interface CommitQueue<Value> {
  /**
   * Sends the value once the one under way has arrived. A newer value takes the place of one that
   * still waits. Resolves when nothing is left to send: false when a send failed or `invalidate` was
   * called meanwhile.
   */
  commit(value: Value): Promise<boolean>;
  /** Forgets what still waits. */
  invalidate(): void;
  /** Resolves when nothing is under way and nothing waits. */
  idle(): Promise<void>;
}

/** Sends one value at a time, and of those that come meanwhile only the last. */
export function createLatestCommitQueue<Value>(
  options: CommitQueueOptions<Value>,
): CommitQueue<Value> {
  const { send, onError } = options;
  let pending: { value: Value } | undefined;
  let isSending = false;
  let generation = 0;
  const waiting: (() => void)[] = [];

  const invalidate = () => {
    generation += 1;
    pending = undefined;
  };

  const drain = async () => {
    if (isSending) return;
    isSending = true;
    while (pending) {
      const { value } = pending;
      pending = undefined;
      try {
        await send(value);
      } catch (error) {
        invalidate();
        onError?.(error);
      }
    }
    isSending = false;
    for (const resolve of waiting.splice(0)) resolve();
  };

  const idle = () =>
    isSending || pending
      ? new Promise<void>((resolve) => waiting.push(resolve))
      : Promise.resolve();

  return {
    async commit(value) {
      const started = generation;
      pending = { value };
      void drain();
      await idle();
      return generation === started;
    },
    invalidate,
    idle,
  };
}
