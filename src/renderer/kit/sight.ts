/** Handles of the page may reach so far over the edges of an element, in pixels. */
const EDGE = 8;
const PASSING_MS = 500;

/** So fine that the part of an element in view is known to a hundredth of its size. */
const HUNDREDTHS = Array.from({ length: 101 }, (_, share) => share / 100);

/** What Chromium adds to observers of this kind: it tells whether somebody can see an element. */
interface SightOptions extends IntersectionObserverInit {
  trackVisibility: true;
  /** In ms, at least 100. */
  delay: number;
}
type SightEntry = IntersectionObserverEntry & { isVisible: boolean };

/** Masks and the like also hide an element, but are not counted by the observer. */
function isCutOut(element: Element): boolean {
  for (let outer = element.parentElement; outer; outer = outer.parentElement) {
    const { clipPath, maskImage, webkitMaskBoxImageSource } = getComputedStyle(outer);
    if ([clipPath, maskImage, webkitMaskBoxImageSource].some((cut) => cut !== 'none')) return true;
  }
  return false;
}

export interface Sight {
  /** Nothing lies over the element, and it is neither transparent nor distorted. */
  isClear(): boolean;
  /** It has not been clear for a while: this is no tooltip that fades away. */
  isHidden(): boolean;
  end(): void;
}

/**
 * Watches whether an element is seen as it is, as far as it is scrolled into view. `onClear` is
 * called each time that it has become so.
 */
export function watchSight(element: Element, onClear: () => void): Sight {
  /** Not known before the browser has looked. */
  let isClear: boolean | undefined;
  let changedAt = 0;
  // The observer would also find what lies over the part that is scrolled out of view. So it looks
  // at a pane that lies over the rest.
  const pane = document.createElement('i');
  pane.style.cssText = 'position: absolute; z-index: 2147483647; pointer-events: none';
  // The first, as styles know some elements by being the last.
  element.prepend(pane);

  const place = new IntersectionObserver(
    (entries) => {
      const entry = entries.at(-1);
      if (!entry) return;
      const { boundingClientRect: box, intersectionRect: part } = entry;
      const within = (distance: number, size: number) =>
        `${distance > 0 ? distance + size / 100 + 1 : EDGE}px`;
      pane.style.inset = [
        within(part.top - box.top, box.height),
        within(box.right - part.right, box.width),
        within(box.bottom - part.bottom, box.height),
        within(part.left - box.left, box.width),
      ].join(' ');
    },
    { threshold: HUNDREDTHS },
  );
  place.observe(element);

  const options: SightOptions = { trackVisibility: true, delay: 100, threshold: [0, 1] };
  const sight = new IntersectionObserver((entries) => {
    const { isVisible, intersectionRatio } = entries.at(-1) as SightEntry;
    // The pane has yet to follow the element.
    if (intersectionRatio < 1 && intersectionRatio > 0) return;
    if (isVisible === isClear) return;
    isClear = isVisible;
    changedAt = performance.now();
    if (isClear) onClear();
  }, options);
  sight.observe(pane);

  // The content of a dialog moves in it, and the pane must not.
  const stay = () => {
    pane.style.translate = `${element.scrollLeft}px ${element.scrollTop}px`;
  };
  element.addEventListener('scroll', stay, { passive: true });

  return {
    isClear: () => isClear === true && !isCutOut(element),
    isHidden: () =>
      isCutOut(element) || (isClear === false && performance.now() - changedAt > PASSING_MS),
    end() {
      place.disconnect();
      sight.disconnect();
      element.removeEventListener('scroll', stay);
      pane.remove();
    },
  };
}
