import { type RefObject, useEffect, useState } from 'react';
import { pageSelection } from './page-selection.ts';

const watched = new WeakMap<Element, (isNear: boolean) => void>();
let observer: IntersectionObserver | undefined;

function watchNearWindow(element: Element, onChange: (isNear: boolean) => void) {
  observer ??= new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) watched.get(target)?.(isIntersecting);
    },
    // The second one is for areas that scroll within the window.
    { rootMargin: '600px 0px', scrollMargin: '600px 0px' } as IntersectionObserverInit,
  );
  watched.set(element, onChange);
  observer.observe(element);
  return () => observer?.unobserve(element);
}

/**
 * Whether an element is in the window or close to it. One that holds selected text or the focus
 * stays so, and so does one in a part of the page that is not shown for now.
 */
export function useNearWindow(ref: RefObject<Element | null>, isIdle = false): boolean {
  const [isNear, setNear] = useState(false);
  useEffect(() => {
    const element = ref.current;
    if (!element || isIdle) return;
    return watchNearWindow(element, (isNow) => {
      const isUsed =
        element.contains(document.activeElement) || pageSelection()?.containsNode(element, true);
      if (isNow || (!isUsed && element.checkVisibility())) setNear(isNow);
    });
  }, [ref, isIdle]);
  return isNear;
}
