import { type RefObject, useEffect, useEffectEvent, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { ResizeHandle } from '#renderer/kit';
import {
  clampSidebarSessionsHeight,
  DEFAULT_SIDEBAR_SESSIONS_HEIGHT,
  loadSidebarSessionsHeight,
  MAX_SIDEBAR_SESSIONS_HEIGHT,
  MIN_SIDEBAR_SESSIONS_HEIGHT,
  maxSidebarSessionsHeight,
  saveSidebarSessionsHeight,
} from '#renderer/store';

const heightOf = (element: Element | null | undefined) =>
  element?.getBoundingClientRect().height ?? 0;

/** How tall the list may get: the projects below it need room as well. */
function measureLimit(list: HTMLElement | null): number {
  const section = list?.parentElement;
  const body = section?.parentElement;
  if (!list || !section || !body) return MAX_SIDEBAR_SESSIONS_HEIGHT;
  const { paddingTop, paddingBottom } = getComputedStyle(body);
  const others = [...body.children].filter(
    (child) => child !== section && !child.matches('.sidebar-session-groups'),
  );
  return maxSidebarSessionsHeight({
    containerHeight:
      body.clientHeight - Number.parseFloat(paddingTop) - Number.parseFloat(paddingBottom),
    reservedHeight: others.reduce((sum, child) => sum + heightOf(child), 0),
    sessionsChromeHeight: heightOf(section) - heightOf(list),
  });
}

/**
 * The height that the user has given the list; without one, it takes what its rows need, and how
 * tall it may get is measured when its handle is reached for.
 */
export function useSessionSplit(list: RefObject<HTMLElement | null>, pinnedCount: number) {
  const [height, setHeight] = useState(loadSidebarSessionsHeight);
  const [limit, setLimit] = useState(MAX_SIDEBAR_SESSIONS_HEIGHT);
  const hasHeight = height !== undefined;
  const measure = useEffectEvent(() => setLimit(measureLimit(list.current)));
  // biome-ignore lint/correctness/useExhaustiveDependencies: pinned sessions take room above the list
  useEffect(() => {
    if (!hasHeight) return;
    measure();
    const follow = () => measure();
    window.addEventListener('resize', follow);
    return () => window.removeEventListener('resize', follow);
  }, [pinnedCount, hasHeight]);
  return {
    shownHeight: height === undefined ? undefined : clampSidebarSessionsHeight(height, limit),
    limit,
    show: setHeight,
    keep(next: number | undefined) {
      setHeight(next);
      saveSidebarSessionsHeight(next);
    },
    measure: () => setLimit(measureLimit(list.current)),
  };
}

interface SplitHandleProps {
  list: RefObject<HTMLElement | null>;
  split: ReturnType<typeof useSessionSplit>;
}

/** Between the sessions without a project and the projects. */
export function SplitHandle({ list, split }: SplitHandleProps) {
  const { shownHeight, limit, show, keep, measure } = split;
  const { t } = useTranslator();
  // The list is as tall as it is drawn unless the user has given it a height.
  const [drawnHeight, setDrawnHeight] = useState(DEFAULT_SIDEBAR_SESSIONS_HEIGHT);
  const value = shownHeight ?? clampSidebarSessionsHeight(drawnHeight, limit);
  const look = () => {
    measure();
    setDrawnHeight(heightOf(list.current));
  };
  return (
    <div className="sidebar-split">
      <ResizeHandle
        edge="bottom"
        className="sidebar-split-handle"
        data-action="resize-sessions-split"
        value={value}
        min={MIN_SIDEBAR_SESSIONS_HEIGHT}
        max={limit}
        label={t('nav.resizeSessionsArea')}
        valueText={t('nav.sessionsAreaHeight', { height: value })}
        rootAttribute="data-sidebar-split-resizing"
        onPointerEnter={look}
        onFocus={look}
        onChange={show}
        onCommit={keep}
        onDoubleClick={() => keep(undefined)}
      />
    </div>
  );
}
