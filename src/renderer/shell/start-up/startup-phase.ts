import { useEffect, useRef, useState } from 'react';
import { api } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';

/** How a start goes that is not over: as usual, slowly, or not at all. */
export type StartupPhase = 'starting' | 'slow' | 'stalled';

const STARTUP_SLOW_MS = 30_000;
const STARTUP_STALLED_MS = 180_000;

/** Watches a start until the page is ready. Every new try has the whole time again. */
export function useStartupPhase(ready: boolean) {
  const [phase, setPhase] = useState<StartupPhase>('starting');
  const [tries, setTries] = useState(1);
  const [retrying, setRetrying] = useState(false);
  const began = useRef(performance.now());

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new try begins the wait anew
  useEffect(() => {
    if (ready) return setPhase('starting');
    began.current = performance.now();
    const slow = setTimeout(
      () => setPhase((now) => (now === 'starting' ? 'slow' : now)),
      STARTUP_SLOW_MS,
    );
    const stalled = setTimeout(() => {
      setPhase('stalled');
      setRetrying(false);
    }, STARTUP_STALLED_MS);
    return () => {
      clearTimeout(slow);
      clearTimeout(stalled);
    };
  }, [ready, tries]);

  return {
    phase,
    retrying,
    waitedMs: () => performance.now() - began.current,
    retry() {
      if (retrying) return;
      setRetrying(true);
      setTries(tries + 1);
      // Whether the new start succeeds or not, the page then reads the state anew.
      void api
        .retryStart()
        .catch(() => {})
        .then(() => useAppStore.getState().bootstrap())
        .finally(() => setRetrying(false));
    },
  };
}
