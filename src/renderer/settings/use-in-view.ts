import { useEffect, useRef } from 'react';

/**
 * Scrolls to what answers the user, as the button that they have pressed may stand far below, and to
 * what has been chosen elsewhere.
 */
export function useInView<Shown extends HTMLElement>(isWanted: unknown) {
  const shown = useRef<Shown>(null);
  useEffect(() => {
    if (isWanted) shown.current?.scrollIntoView({ block: 'nearest' });
  }, [isWanted]);
  return shown;
}
