const SETTLE_FRAMES = 3;
const SETTLE_TIMEOUT_MS = 600;

interface Measured {
  scrollHeight: number;
  clientHeight: number;
}

/** How a layout has moved since it was first looked at. */
export interface SettleState {
  startedAt: number;
  stableFrames: number;
  last?: Measured;
}

export const initialSettleState = (now: number): SettleState => ({
  startedAt: now,
  stableFrames: 0,
});

/**
 * One more frame of a layout that has just been made. It has settled once it stays the same for a
 * few frames, and in any case after a while.
 */
export function layoutSettleStep(
  { startedAt, stableFrames, last }: SettleState,
  { scrollHeight, clientHeight }: Measured,
  now: number,
): { state: SettleState; settled: boolean; reason?: 'stable' | 'timeout' } {
  const isStable = last?.scrollHeight === scrollHeight && last.clientHeight === clientHeight;
  const state = {
    startedAt,
    stableFrames: isStable ? stableFrames + 1 : 0,
    last: { scrollHeight, clientHeight },
  };
  if (state.stableFrames >= SETTLE_FRAMES) return { state, settled: true, reason: 'stable' };
  if (now - startedAt >= SETTLE_TIMEOUT_MS) return { state, settled: true, reason: 'timeout' };
  return { state, settled: false };
}
