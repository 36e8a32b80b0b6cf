import { vi } from 'vitest';

const PATIENCE = 15_000;

/** Waits until the check passes: real programs take their time on a busy machine. */
export const eventually = <Result>(check: () => Result | Promise<Result>): Promise<Result> =>
  vi.waitFor(check, { timeout: PATIENCE, interval: 20 });
