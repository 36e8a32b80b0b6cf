import { beforeEach, onTestFinished, vi } from 'vitest';

/** The main process's answer to a view of the account. */
export const answer = <Value>(value: Value) => ({ ok: true, value }) as const;

export const refusal = (code: string, message = 'accountKeys.failed') =>
  ({ ok: false, code, message }) as const;

/** Gives each test of a file a window of its own, and time that stands still until it is moved. */
export function isolateViews(): void {
  beforeEach(() => {
    vi.useFakeTimers();
    vi.stubGlobal('window', new EventTarget());
    onTestFinished(() => {
      vi.unstubAllGlobals();
      vi.useRealTimers();
    });
  });
}

/** Lets everything happen that waits for no time to pass. */
export const settle = () => vi.advanceTimersByTimeAsync(0);
