import { setTimeout as sleep } from 'node:timers/promises';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';

/**
 * Does the work of one plugin. It waits while too much of the same plugin's is under way, and while the
 * plugin does not read what it got before: its answers would fill the memory of this process.
 */
export type RunLimit = <Result>(run: LoadedPlugin, work: () => Promise<Result>) => Promise<Result>;

const LOOK_AGAIN_MS = 5;

export function createRunLimit(most: number): RunLimit {
  const states = new WeakMap<LoadedPlugin, { busy: number; waiting: (() => void)[] }>();
  return async (run, work) => {
    const state = states.get(run) ?? { busy: 0, waiting: [] };
    states.set(run, state);
    // A run that ends hands its place on, so `busy` does not change then.
    if (state.busy < most) state.busy += 1;
    else await new Promise<void>((resolve) => state.waiting.push(resolve));
    try {
      while (run.isBehind) await sleep(LOOK_AGAIN_MS, undefined, { signal: run.ended });
      run.ended.throwIfAborted();
      return await work();
    } finally {
      const next = state.waiting.shift();
      if (next) next();
      else state.busy -= 1;
    }
  };
}
