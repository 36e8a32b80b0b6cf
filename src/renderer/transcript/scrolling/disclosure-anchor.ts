import { createContext, useCallback, useContext } from 'react';
import type { ScrollFollow } from './scroll-follow.ts';

/** Tells the list around a row which element must stay where it is while the row changes its size. */
export type DisclosureAnchorNotifier = (element: HTMLElement) => void;

export const DisclosureAnchorContext = createContext<DisclosureAnchorNotifier | undefined>(
  undefined,
);

/**
 * Tells the list around a row that the row is about to open or close; nothing outside of a list
 * that scrolls by itself.
 */
export function useDisclosureAnchorNotifier(): DisclosureAnchorNotifier | undefined {
  return useContext(DisclosureAnchorContext);
}

/** For a list that scrolls by itself: it holds the row in its place, and so do the lists around it. */
export function useHeldAnchor(follow: ScrollFollow): DisclosureAnchorNotifier {
  const notifyOuter = useDisclosureAnchorNotifier();
  return useCallback(
    (element) => {
      follow.hold(element);
      notifyOuter?.(element);
    },
    [follow, notifyOuter],
  );
}
