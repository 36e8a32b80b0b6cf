import type { PowerBlockers } from '#platform';
import { Delay } from './delay.ts';

export interface PowerSaveBlockerController {
  /** Holds the blocker exactly while this is true. One that is refused or lost is tried again. */
  setEnabled(enabled: boolean): void;
  /** Lets go for good. */
  dispose(): void;
}

const RETRY_MS = 60_000;

/** Keeps at most one blocker of a kind. */
export function createPowerSaveBlockerController(
  blockers: PowerBlockers,
  kind: Parameters<PowerBlockers['start']>[0],
  onError: (operation: 'start' | 'stop', error: unknown) => void,
): PowerSaveBlockerController {
  let release: (() => void) | undefined;
  let disposed = false;
  /** Said once for each time that the blocker is wanted, however often it fails then. */
  let isFailureKnown = false;
  const retry = new Delay(RETRY_MS, start);

  function start(): void {
    const failed = (error: unknown) => {
      release = undefined;
      if (!isFailureKnown) onError('start', error);
      isFailureKnown = true;
      retry.start();
    };
    try {
      release ??= blockers.start(kind, failed);
    } catch (error) {
      failed(error);
    }
  }

  function stop(): void {
    retry.stop();
    isFailureKnown = false;
    const held = release;
    release = undefined;
    try {
      held?.();
    } catch (error) {
      onError('stop', error);
    }
  }

  return {
    setEnabled(enabled) {
      if (disposed) return;
      if (enabled) start();
      else stop();
    },
    dispose() {
      disposed = true;
      stop();
    },
  };
}
