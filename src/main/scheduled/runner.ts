import type { Backends } from '#main/core';
import type { Logger } from '#main/log';
import { messageOf } from '#shared/errors';
import type { HostClient } from '#shared/host';

const POLL_MS = 30_000;

export interface ScheduledRunnerOptions {
  backends: Backends;
  /** Runs a task whose time has come. */
  execute(id: string): Promise<unknown>;
  logger: Pick<Logger, 'app'>;
}

export interface ScheduledRunner {
  /** Looks for tasks whose time has come, now and every half minute. */
  start(): void;
  /** For good: a stopped runner never starts again. */
  stop(): void;
}

/** Runs the tasks that host-core calls due. */
export function createScheduledRunner(options: ScheduledRunnerOptions): ScheduledRunner {
  const { backends, execute, logger } = options;
  /** Task to the host-core that opened its run: a new one knows nothing of that, and may run it. */
  const running = new Map<string, HostClient>();
  let timer: NodeJS.Timeout | undefined;
  let isStopped = false;
  let isPolling = false;

  function report(error: unknown): void {
    logger.app('runtime', 'warn', 'scheduled task dispatch failed', { data: messageOf(error) });
  }

  async function run(id: string, host: HostClient): Promise<void> {
    running.set(id, host);
    try {
      await execute(id);
    } catch (error) {
      report(error);
    } finally {
      if (running.get(id) === host) running.delete(id);
    }
  }

  async function tick(): Promise<void> {
    const host = backends.getHost();
    if (isPolling || !host) return;
    isPolling = true;
    try {
      const { ids } = await host.call('scheduled.due');
      if (isStopped || backends.getHost() !== host) return;
      for (const id of ids) if (running.get(id) !== host) void run(id, host);
    } catch (error) {
      report(error);
    } finally {
      isPolling = false;
    }
  }

  return {
    start() {
      if (timer || isStopped) return;
      timer = setInterval(tick, POLL_MS);
      timer.unref();
      void tick();
    },
    stop() {
      isStopped = true;
      clearInterval(timer);
    },
  };
}
