/** The calls that run in each session, so that Stop reaches them. */
export class McpCallRegistry {
  readonly #running = new Map<string | undefined, Set<AbortController>>();

  /** Runs work that ends with its session's calls, and with `parent`. */
  async run<Result>(
    sessionId: string | undefined,
    work: (signal: AbortSignal) => Promise<Result>,
    parent?: AbortSignal,
  ): Promise<Result> {
    const call = new AbortController();
    const calls = this.#running.get(sessionId) ?? new Set();
    const cancel = () => call.abort();
    this.#running.set(sessionId, calls.add(call));
    parent?.addEventListener('abort', cancel);
    if (parent?.aborted) cancel();
    try {
      return await work(call.signal);
    } finally {
      parent?.removeEventListener('abort', cancel);
      calls.delete(call);
      if (calls.size === 0 && this.#running.get(sessionId) === calls) {
        this.#running.delete(sessionId);
      }
    }
  }

  cancelSession(sessionId: string): void {
    for (const call of this.#running.get(sessionId) ?? []) call.abort();
  }

  cancelAll(): void {
    for (const calls of this.#running.values()) for (const call of calls) call.abort();
  }
}
