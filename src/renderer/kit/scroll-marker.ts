/**
 * The attribute of an element while it scrolls and shortly after; the style sheet shows its
 * scrollbar then.
 */
export const SCROLL_MARKER_ATTRIBUTE = 'data-scrolling';
export const SCROLL_MARKER_HOLD_MS = 300;

/** Marks whatever scrolls in the document, until the returned function is called. */
export function installScrollMarker(
  page: Document,
  { holdMs = SCROLL_MARKER_HOLD_MS } = {},
): () => void {
  const timers = new Map<Element, ReturnType<typeof setTimeout>>();
  const unmark = (element: Element) => {
    clearTimeout(timers.get(element));
    timers.delete(element);
    element.removeAttribute(SCROLL_MARKER_ATTRIBUTE);
  };
  const mark = ({ target }: Event) => {
    const element = target instanceof Element ? target : page.documentElement;
    clearTimeout(timers.get(element));
    element.setAttribute(SCROLL_MARKER_ATTRIBUTE, '');
    timers.set(
      element,
      setTimeout(() => unmark(element), holdMs),
    );
  };
  page.addEventListener('scroll', mark, { capture: true, passive: true });
  return () => {
    page.removeEventListener('scroll', mark, { capture: true });
    for (const element of [...timers.keys()]) unmark(element);
  };
}
