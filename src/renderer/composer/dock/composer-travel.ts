import { type RefObject, useLayoutEffect } from 'react';
import { travelDown } from '#renderer/kit';
import { useAppStore } from '#renderer/store';

/** Where the field of the home page stood when that went, until the next frame. */
let leftTop: number | undefined;

const topOf = (dock: Element) =>
  dock.querySelector('.composer-shell')?.getBoundingClientRect().top ?? 0;

/** With the first prompt, the composer travels from the middle of the window to its lower edge. */
export function useComposerTravel(dock: RefObject<HTMLElement | null>, isHome: boolean): void {
  useLayoutEffect(() => {
    const element = dock.current;
    if (!element) return;
    if (isHome) {
      return () => {
        leftTop = topOf(element);
        requestAnimationFrame(() => {
          leftTop = undefined;
        });
      };
    }
    // Another conversation is there at once.
    const hasBegun = useAppStore.getState().messages.every(({ role }) => role === 'user');
    if (leftTop !== undefined && hasBegun) travelDown(element, topOf(element) - leftTop);
  }, [dock, isHome]);
}
