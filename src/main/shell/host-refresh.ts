import type { Backends } from '#main/core';
import type { HostClient } from '#shared/host';

export interface HostRefreshOptions<Answer> {
  backends: Backends;
  isQuitting(): boolean;
  read(host: HostClient): Promise<Answer>;
  apply(answer: Answer): void | Promise<void>;
  /** There is no host-core, or the application ends. */
  clear(): void | Promise<void>;
  failed(error: unknown): void;
}

/**
 * Keeps something in step with host-core. Each call of the returned function says that it may have
 * changed, and settles when what is shown is up to date. However many calls come during one
 * reading, they cost one more; an answer that was overtaken, or came from a host-core that has been
 * replaced, is never applied.
 */
export function createHostRefresh<Answer>(options: HostRefreshOptions<Answer>) {
  const { backends, isQuitting, read, apply, clear, failed } = options;
  let revision = 0;
  let running: Promise<void> | undefined;

  async function run(): Promise<void> {
    try {
      let isOvertaken = () => true;
      while (isOvertaken()) {
        const served = revision;
        const host = backends.getHost();
        isOvertaken = () => revision !== served || backends.getHost() !== host;
        try {
          if (!host || isQuitting()) await clear();
          else {
            const answer = await read(host);
            if (isQuitting()) return;
            if (!isOvertaken()) await apply(answer);
          }
        } catch (error) {
          if (isQuitting()) return;
          if (!isOvertaken()) failed(error);
        }
      }
    } finally {
      // In the same step as the last look at the revision: a later call starts anew.
      running = undefined;
    }
  }

  return function refresh(): Promise<void> {
    revision += 1;
    running ??= run();
    return running;
  };
}
