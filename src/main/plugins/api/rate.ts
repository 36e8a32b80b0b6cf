import type { LoadedPlugin } from '../process/loaded-plugin.ts';

/**
 * Counts the calls of each plugin, also those that are refused. Answers whether they are too many; the
 * first call after `windowMs` begins anew.
 */
export function createCallWindow(
  most: number,
  windowMs: number,
  now: () => number = () => performance.now(),
): (pluginId: string) => boolean {
  const windows = new Map<string, { start: number; count: number }>();
  return (pluginId) => {
    const time = now();
    const window = windows.get(pluginId);
    if (!window || time - window.start >= windowMs) {
      windows.set(pluginId, { start: time, count: 1 });
      return false;
    }
    window.count += 1;
    return window.count > most;
  };
}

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
