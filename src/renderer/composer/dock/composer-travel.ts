import { type RefObject, useLayoutEffect } from 'react';
import { travelDown } from '#renderer/kit';
import { useAppStore } from '#renderer/store';

/** The last place of the home page's field, kept until the next frame. */
let leftTop: number | undefined;

const topOf = (dock: Element) =>
  dock.querySelector('.composer-shell')?.getBoundingClientRect().top ?? 0;

/** With the first prompt, the composer travels from the middle of the window to its lower edge. */
export function useComposerTravel(dock: RefObject<HTMLElement | null>, isHome: boolean): void {
  useLayoutEffect(() => {
    const element = dock.current;
    if (!element) return undefined;
    if (isHome) {
      return () => {
        leftTop = topOf(element);
        requestAnimationFrame(() => {
          leftTop = undefined;
        });
      };
    }
    // Another conversation appears at once, without the travel.
    const hasBegun = useAppStore.getState().messages.every(({ role }) => role === 'user');
    if (leftTop !== undefined && hasBegun) travelDown(element, topOf(element) - leftTop);
    return undefined;
  }, [dock, isHome]);
}
