import { type RefObject, useLayoutEffect } from 'react';

export type Box = Pick<DOMRect, 'x' | 'y' | 'width' | 'height'>;

/** Menus, tooltips, notices: all that floats over the page and is no dialog. */
const floating = new Set<Element>();
const listeners = new Set<(boxes: Box[]) => void>();
let frame = 0;

const boxes = (): Box[] =>
  [...floating].flatMap((element) => {
    const { x, y, width, height } = element.getBoundingClientRect();
    return width > 0 && height > 0 ? { x, y, width, height } : [];
  });

/** What floats may move by itself: a notice slides in, a menu follows its button. */
function follow(): void {
  cancelAnimationFrame(frame);
  if (listeners.size === 0) return;
  const now = boxes();
  for (const tell of listeners) tell(now);
  if (floating.size > 0) frame = requestAnimationFrame(follow);
}

/** Counts an element as floating while its component is there. */
export function useFloating(element: RefObject<Element | null>): void {
  useLayoutEffect(() => {
    const { current } = element;
    if (!current) return;
    floating.add(current);
    follow();
    return () => {
      floating.delete(current);
      follow();
    };
  }, [element]);
}

/**
 * Tells where something floats over the page: at once, and in each frame as long as anything does.
 * What lies over the page by itself, such as a view of a plugin, has to make room there.
 */
export function watchFloating(tell: (boxes: Box[]) => void): () => void {
  listeners.add(tell);
  follow();
  return () => listeners.delete(tell);
}
