import { setTimeout as sleep } from 'node:timers/promises';
import { createInOrder } from '#main/core';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';

/**
 * Does the work of each plugin piece after piece, in the order of its calls. The next piece waits for
 * as long as `restAfter` says, by what the last one has taken and brought: so a loop in a plugin's code
 * leaves the process to everybody else.
 */
export function createSpacedWork<Brought>(
  restAfter: (tookMs: number, brought: Brought | undefined) => number,
) {
  const inOrder = createInOrder<LoadedPlugin>();
  return <Result extends Brought>(run: LoadedPlugin, work: () => Promise<Result>) =>
    new Promise<Result>((resolve, reject) => {
      void inOrder(run, async () => {
        const from = performance.now();
        const result = work();
        result.then(resolve, reject);
        const brought = await result.catch(() => undefined);
        await sleep(restAfter(performance.now() - from, brought), undefined, { ref: false });
      });
    });
}
