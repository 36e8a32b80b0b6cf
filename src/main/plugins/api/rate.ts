import type { LoadedPlugin } from '../process/loaded-plugin.ts';

export interface CallWindow {
  start: number;
  count: number;
}

interface CallWindows<Caller> {
  get(caller: Caller): CallWindow | undefined;
  set(caller: Caller, window: CallWindow): unknown;
}

/**
 * Counts the calls of each caller, also those that are refused. Answers whether they are too many; the
 * first call after `windowMs` begins anew.
 */
export function createCallRate<Caller>(
  windows: CallWindows<Caller>,
  most: number,
  windowMs: number,
  now = Date.now,
): (caller: Caller) => boolean {
  return (caller) => {
    const time = now();
    const window = windows.get(caller);
    if (!window || time - window.start >= windowMs) {
      windows.set(caller, { start: time, count: 1 });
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
