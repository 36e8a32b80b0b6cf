import type { Logger } from '#main/log';
import { messageOf } from '#shared/errors';

/** The stages of the way out once the user wants to quit, in this order. */
const STAGES = [
  'withdrawing from the desktop',
  'settling running turns',
  'ending plugins',
  'ending the back ends',
] as const;

/**
 * All that has to end before the process may. Who makes something that must end enters it here, in
 * the same place.
 */
export interface Ends {
  /**
   * Adds a task to a stage. All tasks of a stage begin at the same time, in the order of these
   * calls.
   */
  add(stage: (typeof STAGES)[number], end: () => unknown): void;
  /** Ends all, stage by stage. A failure is logged and keeps nothing else from ending. */
  run(): Promise<void>;
}

export function createEnds(logger: Pick<Logger, 'app'>): Ends {
  const entries: { stage: string; end: () => unknown }[] = [];

  return {
    add(stage, end) {
      entries.push({ stage, end });
    },

    async run() {
      for (const stage of STAGES) {
        const ending = entries
          .filter((entry) => entry.stage === stage)
          .map(async ({ end }) => end());
        for (const result of await Promise.allSettled(ending)) {
          if (result.status === 'fulfilled') continue;
          const data = messageOf(result.reason);
          logger.app('lifecycle', 'warn', `${stage} failed while quitting`, { data });
        }
      }
    },
  };
}
