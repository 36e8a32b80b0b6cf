/** For so long, what a page does can be what its user has pressed for. */
const PRESS_COUNTS_MS = 5_000;

/** The clock may have been set back since. */
export const isRecentPress = (pressedAt: number): boolean =>
  Math.abs(Date.now() - pressedAt) < PRESS_COUNTS_MS;
