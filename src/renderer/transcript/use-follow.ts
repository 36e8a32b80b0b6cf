import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';

/** How near the end counts as being there, in pixels. */
const NEAR = 48;

/**
 * Keeps the end of what grows in view as long as the reader is there. Whoever scrolls away stays
 * where they are, also when something is put before what they read: `firstId` tells what is first.
 */
export function useFollow(area: RefObject<HTMLElement | null>, firstId: string | undefined) {
  const follows = useRef(true);
  const height = useRef(0);
  const [isAway, setAway] = useState(false);

  const scrollToEnd = useCallback(() => {
    follows.current = true;
    setAway(false);
    const element = area.current;
    if (element) element.scrollTop = element.scrollHeight;
  }, [area]);

  /** The page itself has led the reader somewhere: they stay there, unless it is the end. */
  const settle = useCallback(() => {
    const element = area.current;
    if (!element) return;
    const rest = element.scrollHeight - element.scrollTop - element.clientHeight;
    follows.current = rest < NEAR;
    setAway(!follows.current);
  }, [area]);

  useEffect(() => {
    const element = area.current;
    const content = element?.firstElementChild;
    if (!element || !content) return;
    // The event comes late, when more may have been added: only who scrolls up goes away, from the
    // first pixel on, or the next word would pull them back.
    let top = 0;
    const note = () => {
      const rest = element.scrollHeight - element.scrollTop - element.clientHeight;
      if (element.scrollTop < top && rest > 1) follows.current = false;
      else if (rest < NEAR) follows.current = true;
      top = element.scrollTop;
      setAway(!follows.current);
    };
    const grow = () => {
      if (follows.current) element.scrollTop = element.scrollHeight;
      height.current = element.scrollHeight;
      top = element.scrollTop;
    };
    const sizes = new ResizeObserver(grow);
    sizes.observe(content);
    sizes.observe(element);
    element.addEventListener('scroll', note, { passive: true });
    return () => {
      sizes.disconnect();
      element.removeEventListener('scroll', note);
    };
  }, [area]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: something new stands before the rest
  useLayoutEffect(() => {
    const element = area.current;
    if (!element || follows.current || height.current === 0) return;
    element.scrollTop += element.scrollHeight - height.current;
    height.current = element.scrollHeight;
  }, [area, firstId]);

  return { isAway, scrollToEnd, settle };
}
