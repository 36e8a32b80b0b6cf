import { useCallback, useEffect, useRef, useState } from 'react';

interface Answer<Value> {
  key: string;
  value?: Value;
  error?: unknown;
}

/**
 * What `ask` answers for a key, such as the id of the entry whose details are open. A late answer for
 * another key is never taken for this one's. Keep the same function.
 */
export function useAnswer<Value>(key: string | undefined, ask: (key: string) => Promise<Value>) {
  const [answer, setAnswer] = useState<Answer<Value>>();
  const latest = useRef(0);
  const load = useCallback(async () => {
    latest.current += 1;
    const request = latest.current;
    if (key === undefined) return;
    const next = await ask(key).then(
      (value): Answer<Value> => ({ key, value }),
      (error: unknown): Answer<Value> => ({ key, error }),
    );
    if (latest.current === request) setAnswer(next);
  }, [key, ask]);
  useEffect(() => {
    void load();
    return () => {
      latest.current += 1;
    };
  }, [load]);

  const current = answer?.key === key ? answer : undefined;
  return {
    value: current?.value,
    error: current?.error,
    isLoading: key !== undefined && !current,
    retry() {
      setAnswer(undefined);
      void load();
    },
    /** Asks again, and shows what is known until then. */
    refresh: load,
  };
}
