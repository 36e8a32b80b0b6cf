import { useEffect, useRef } from 'react';

/** Scrolls to what answers the user: the button that they have pressed may stand far below. */
export function useInView<Shown extends HTMLElement>(answer: unknown) {
  const shown = useRef<Shown>(null);
  useEffect(() => {
    if (answer) shown.current?.scrollIntoView({ block: 'nearest' });
  }, [answer]);
  return shown;
}
