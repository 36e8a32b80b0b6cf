/** Rows of the first commit: what fills the window, so that the newest stand at once. */
export const HYDRATION_INITIAL_ENTRIES = 15;
export const HISTORY_WINDOW_MIN = 60;
const HISTORY_WINDOW_STEP = 40;

interface HistoryExtent {
  historyLength: number;
  windowSize: number;
  /** The very first rows of a transcript are being made. */
  initialCommit: boolean;
}

/** How much of the history is drawn. The rest of it is above, and comes when somebody gets there. */
export function historyWindow({ historyLength, windowSize, initialCommit }: HistoryExtent) {
  const room = initialCommit ? HYDRATION_INITIAL_ENTRIES : Math.max(HISTORY_WINDOW_MIN, windowSize);
  const mounted = Math.min(Math.max(0, historyLength), room);
  const hiddenAbove = Math.max(0, historyLength - mounted);
  return { mounted, hiddenAbove, bounded: hiddenAbove > 0 };
}

/** The window once somebody has come to its top; the same when all of the history is drawn. */
export function nextHistoryWindow(windowSize: number, historyLength: number): number {
  const size = Math.max(HISTORY_WINDOW_MIN, windowSize);
  return size >= historyLength ? size : Math.min(historyLength, size + HISTORY_WINDOW_STEP);
}
