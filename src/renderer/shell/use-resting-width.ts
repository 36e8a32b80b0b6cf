import { useEffect, useState } from 'react';

const REST_MS = 100;

/**
 * A width for a custom property, which follows once the width rests. All that stands under the
 * property is styled anew when it changes: with every frame of a drag, that would stutter.
 */
export function useRestingWidth(width: number): number {
  const [resting, setResting] = useState(width);
  useEffect(() => {
    const timer = setTimeout(setResting, REST_MS, width);
    return () => clearTimeout(timer);
  }, [width]);
  return resting;
}
