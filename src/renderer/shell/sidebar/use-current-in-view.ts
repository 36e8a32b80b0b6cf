import { useLayoutEffect, useRef } from 'react';
import { useAppStore } from '#renderer/store';
import type { SessionTree } from './session-tree.ts';

function projectOf({ groups }: SessionTree, sessionId: string | undefined) {
  const group = groups.find(({ sessions }) => sessions.some(({ id }) => id === sessionId));
  return group && document.querySelector(`[data-sidebar-project-group=${CSS.escape(group.key)}]`);
}

/**
 * Scrolls to the current session after a switch by keyboard or search, and when its row moves up
 * because something happens in it. A row that the user has scrolled away stays away.
 */
export function useCurrentInView(tree: SessionTree): void {
  const current = useAppStore((state) => state.activeSessionId);
  const last = useRef({ current, isInView: false });
  useLayoutEffect(() => {
    const isOther = last.current.current !== current;
    const isFollowed = isOther || last.current.isInView;
    last.current = { current, isInView: isFollowed };
    const row = document.querySelector('.sidebar-body .thread-item.active');
    if (!row) {
      // Far from the window, rows are not drawn: they are once their project is there.
      if (isOther) projectOf(tree, current)?.scrollIntoView();
      return undefined;
    }
    if (isFollowed) row.scrollIntoView({ block: 'nearest' });
    const observer = new IntersectionObserver(([entry]) => {
      // Under the settings, nothing is in view: what was before still counts.
      if (row.checkVisibility()) last.current.isInView = entry?.isIntersecting ?? false;
    });
    observer.observe(row);
    return () => observer.disconnect();
  }, [current, tree]);
}
