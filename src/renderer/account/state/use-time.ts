import { useEffect, useReducer } from 'react';

/** The longest wait that a timer can measure. */
const MAX_DELAY_MS = 2 ** 31 - 1;

/** The time, in seconds. The component is drawn again as soon as one of the moments has come. */
export function useTime(moments: readonly (number | undefined)[]): number {
  const [drawn, redraw] = useReducer((times: number) => times + 1, 0);
  const now = Date.now() / 1000;
  const next = Math.min(
    ...(moments.filter((moment) => moment !== undefined && moment > now) as number[]),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: a long wait takes several timers
  useEffect(() => {
    if (!Number.isFinite(next)) return;
    const delay = Math.ceil(next * 1000 - Date.now());
    const timer = setTimeout(redraw, Math.min(MAX_DELAY_MS, Math.max(1, delay)));
    return () => clearTimeout(timer);
  }, [next, drawn]);
  return now;
}
