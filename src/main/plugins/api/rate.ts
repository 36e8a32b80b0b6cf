import type { LoadedPlugin } from '../process/loaded-plugin.ts';

/** Counts one thing that a plugin does to the user. False once it is too much for now. */
export type RunRate = (run: LoadedPlugin) => boolean;

export function createRunRate(most: number, windowMs: number, now = Date.now): RunRate {
  const times = new WeakMap<LoadedPlugin, number[]>();
  return (run) => {
    const time = now();
    const recent = (times.get(run) ?? []).filter((at) => time - at < windowMs);
    const isAllowed = recent.length < most;
    times.set(run, isAllowed ? [...recent, time] : recent);
    return isAllowed;
  };
}
