import { vi } from 'vitest';

/** Waits until the check passes, and looks more often than usual. */
export const eventually = <Result>(check: () => Result | Promise<Result>): Promise<Result> =>
  vi.waitFor(check, { interval: 20 });
