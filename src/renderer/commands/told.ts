import { useEffect, useState } from 'react';

/**
 * A value of the main process: asked for once, and followed from then on. Give functions that stay
 * the same.
 */
export function useTold<Value>(
  ask: () => Promise<Value>,
  follow: (listener: (value: Value) => void) => () => void,
): Value | undefined {
  const [value, setValue] = useState<Value>();
  useEffect(() => {
    // Ignore the answer once a push has arrived: the push is newer.
    let isWaiting = true;
    const tell = (told: Value) => {
      isWaiting = false;
      setValue(told);
    };
    const end = follow(tell);
    ask()
      .then((answer) => isWaiting && setValue(answer))
      .catch(() => {});
    return () => {
      isWaiting = false;
      end();
    };
  }, [ask, follow]);
  return value;
}
