import { createContext, useContext } from 'react';

/** Tells the list around a row which element must stay where it is while the row changes its size. */
export type DisclosureAnchorNotifier = (element: HTMLElement) => void;

export const DisclosureAnchorContext = createContext<DisclosureAnchorNotifier | undefined>(
  undefined,
);

/** Nothing outside of a list that scrolls by itself. Call it before a row opens or closes. */
export function useDisclosureAnchorNotifier(): DisclosureAnchorNotifier | undefined {
  return useContext(DisclosureAnchorContext);
}
