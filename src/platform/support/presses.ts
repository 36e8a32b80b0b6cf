/** For so long, what a page does can be what its user has pressed for. */
const PRESS_COUNTS_MS = 5_000;

/** Whether a press was just now. One in the future was before the clock was set back. */
export const isRecentPress = (pressedAt: number): boolean =>
  Math.abs(Date.now() - pressedAt) < PRESS_COUNTS_MS;
