import type { PowerBlockers } from '#platform';

export interface PowerSaveBlockerController {
  /** Holds the blocker exactly while this is true. A start that failed is tried again. */
  setEnabled(enabled: boolean): void;
  /** Lets go for good. */
  dispose(): void;
}

/** Keeps at most one blocker of a kind. */
export function createPowerSaveBlockerController(
  blockers: PowerBlockers,
  kind: Parameters<PowerBlockers['start']>[0],
  onError: (operation: 'start' | 'stop', error: unknown) => void,
): PowerSaveBlockerController {
  let release: (() => void) | undefined;
  let disposed = false;

  function stop(): void {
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
      if (!enabled) return stop();
      try {
        release ??= blockers.start(kind);
      } catch (error) {
        onError('start', error);
      }
    },
    dispose() {
      disposed = true;
      stop();
    },
  };
}
