/*
 * Draws the row of tabs and turns clicks, keys and drags into store actions. The tabs come in as
 * props while changes go straight to the store, so the row follows once its parent draws again.
 * Pointer and keyboard share the functions for closing and moving, which then focus a tab in the
 * next frame or report that none is left. At most one tab is in the Tab order, and the arrow keys
 * lead to the others. The width measured here lets the panel's header decide whether the tabs need
 * their own row.
 */
import './tab-strip.css';
import { type KeyboardEvent, useEffect, useRef } from 'react';
import { useTranslator } from '#renderer/foundation';
import { ActionButton, CloseIcon, joinClassNames, useSortable } from '#renderer/kit';
import {
  useAppStore,
  type WorkPanelTab,
  workPanelSurfaceId,
  workPanelTabId,
} from '#renderer/store';
import { TAB_KINDS, tabTitles } from './tab-kinds.tsx';

export interface TabStripProps {
  tabs: readonly WorkPanelTab[];
  /**
   * Has to be one of the objects in `tabs`, not a copy: its place is found by identity.
   */
  active: WorkPanelTab | undefined;
  /** The last tab was closed, and the keyboard stands nowhere. */
  onEmpty(): void;
}

const MAX_TAB_WIDTH = 180;

/** How wide the tabs in an element would be if they had all the room, wherever they stand now. */
export function wantedTabsWidth(element: HTMLElement): number {
  const tabs = [...element.querySelectorAll<HTMLElement>('.work-panel-tab')];
  return tabs.reduce((sum, tab) => {
    const title = tab.querySelector<HTMLElement>('.truncate');
    // The part of the title that is cut off. A tab 100 px wide that shows 60 of 150 px would want
    // 190; it counts as 180, and 184 with the 4 added per tab.
    const hidden = title ? title.scrollWidth - title.clientWidth : 0;
    return sum + 4 + Math.min(tab.offsetWidth + hidden, MAX_TAB_WIDTH);
  }, 0);
}

/** The tabs of the session's panel: chosen, closed and moved with the pointer or the keyboard. */
export function TabStrip({ tabs, active, onEmpty }: TabStripProps) {
  const { t } = useTranslator();
  const views = useAppStore((state) => state.pluginViews);
  const { activateWorkPanelTab, closeWorkPanelTab, reorderWorkPanelTabs } = useAppStore.getState();
  const strip = useRef<HTMLDivElement>(null);
  const titles = tabTitles(tabs, views, t);
  const activeAt = active ? tabs.indexOf(active) : -1;

  // Waits a frame so that React can first draw what the store action changed. The tab is looked up
  // by its id then, and nothing happens if it is gone.
  const focusTab = (tabId: string | undefined) =>
    requestAnimationFrame(() => {
      if (tabId) document.getElementById(workPanelTabId(tabId))?.focus({ preventScroll: true });
    });
  const close = (index: number) => {
    const tab = tabs[index];
    if (!tab) return;
    closeWorkPanelTab(tab.id);
    // `tabs` is still the list of this render, with the closed tab in it. Of A, B and C, closing B
    // leads to C, and closing C leads to B.
    const neighbour = tabs[index + 1] ?? tabs[index - 1];
    if (neighbour) focusTab(neighbour.id);
    else onEmpty();
  };
  const move = (moved: string | undefined, target: string | undefined, isBehind: boolean) => {
    // At either end of the row, Alt with an arrow finds no target, and the tab stays where it is.
    if (!moved || !target) return;
    reorderWorkPanelTabs(moved, target, isBehind);
    focusTab(moved);
  };
  const sortable = useSortable({
    items: tabs,
    isRow: true,
    onMove: ([moved], { target, placement }) => move(moved, target, placement === 'after'),
    chip: ([moved]) => titles[tabs.findIndex((tab) => tab.id === moved)],
  });

  const handleKey = (event: KeyboardEvent, index: number) => {
    const { key, altKey } = event;
    const step = { ArrowLeft: -1, ArrowRight: 1 }[key];
    // Home gives 0, which is falsy, so `ends` is compared with undefined below.
    const ends = { Home: 0, End: tabs.length - 1 }[key];
    if (key === 'Delete' || key === 'Backspace') close(index);
    else if (altKey && step) move(tabs[index]?.id, tabs[index + step]?.id, step > 0);
    else if (step || ends !== undefined) {
      // Goes round at both ends. With three tabs, right from the last is (2 + 1 + 3) % 3 = 0, and
      // left from the first is (0 - 1 + 3) % 3 = 2; without the added length, the remainder would
      // be -1.
      const next = tabs[ends ?? (index + (step ?? 0) + tabs.length) % tabs.length];
      if (next) activateWorkPanelTab(next.id);
      focusTab(next?.id);
    } else return;
    // Reached only for keys handled above, so Enter and Space still press the button, and Tab
    // still moves on.
    event.preventDefault();
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: the chosen tab is never out of sight
  useEffect(() => {
    const element = strip.current;
    if (!element) return;
    const showChosen = () =>
      element
        .querySelector('.work-panel-tab.active')
        ?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    // It begins with the size that there is.
    const sizes = new ResizeObserver(showChosen);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [active?.id, tabs.length]);

  return (
    <div
      ref={strip}
      role="tablist"
      aria-label={t('panel.tabsLabel')}
      className="work-panel-tabs no-drag"
      onWheel={({ currentTarget, deltaX, deltaY }) => {
        // Turns an upright wheel movement into a sideways one. Movement that is mostly sideways is
        // left to the browser, which scrolls by it already.
        if (Math.abs(deltaY) > Math.abs(deltaX)) currentTarget.scrollLeft += deltaY;
      }}
    >
      {tabs.map((tab, index) => {
        const title = titles[index] ?? '';
        const TabIcon = TAB_KINDS[tab.kind].iconOf(tab, views);
        const isActive = index === activeAt;
        // These go on the tab's button, not on the span around it, so a press on the close button
        // doesn't pass through them.
        const { onPointerDown, onDragStart } = sortable.handleProps(tab.id);
        return (
          <span
            key={tab.id}
            {...sortable.itemProps(tab.id)}
            data-work-panel-tab-id={tab.id}
            className={joinClassNames(
              'work-panel-tab',
              isActive && 'active',
              sortable.classNameOf(tab.id),
            )}
          >
            <button
              type="button"
              role="tab"
              id={workPanelTabId(tab.id)}
              aria-selected={isActive}
              aria-controls={isActive ? workPanelSurfaceId(tab.id) : undefined}
              aria-keyshortcuts="Delete Alt+ArrowLeft Alt+ArrowRight"
              tabIndex={isActive ? 0 : -1}
              title={(tab.kind !== 'subagent' && tab.resource) || title}
              onPointerDown={onPointerDown}
              onDragStart={onDragStart}
              onClick={() => activateWorkPanelTab(tab.id)}
              onAuxClick={({ button }) => button === 1 && close(index)}
              onKeyDown={(event) => handleKey(event, index)}
            >
              <TabIcon size={14} />
              <span className="truncate">{title}</span>
            </button>
            <ActionButton
              className="work-panel-tab-close"
              visibleLabel={t('common.close')}
              aria-label={t('panel.closeTab', { name: title })}
              title={t('panel.closeTab', { name: title })}
              tabIndex={-1}
              onClick={() => close(index)}
            >
              <CloseIcon size={12} />
            </ActionButton>
          </span>
        );
      })}
      {sortable.chip}
    </div>
  );
}
