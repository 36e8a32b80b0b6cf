import './plugin-view.css';
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { pluginShortcutsIn } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import { type Box, Button, TooltipButton, useAnyModalOpen, watchFloating } from '#renderer/kit';
import {
  isBrowserTab,
  parsePluginViewResource,
  useAppStore,
  type WorkPanelTab,
  workPanelTabId,
} from '#renderer/store';
import type { TextKey } from '#shared/texts';
import { WorkTabEmptyState } from './work-tab-empty-state.tsx';

interface PluginViewTabProps {
  tab: WorkPanelTab;
  /** The panel is on its way out. */
  isLeaving: boolean;
}

/**
 * "shown" when the view's page lies over the panel. Where none can, it has a window of its own,
 * which is "apart" or "closed".
 */
type ViewState = 'opening' | 'shown' | 'apart' | 'closed' | 'failed' | 'lost';

const NOTES: Partial<Record<ViewState, TextKey>> = {
  apart: 'panel.pluginView.ownWindow',
  closed: 'panel.pluginView.ownWindow',
  failed: 'panel.pluginView.failed',
  lost: 'panel.pluginView.lost',
};

/** The part of a box that lies over another one; nothing when none does. */
function overlap(box: Box, area: Box): Box | undefined {
  const x = Math.max(box.x, area.x);
  const y = Math.max(box.y, area.y);
  const width = Math.min(box.x + box.width, area.x + area.width) - x;
  const height = Math.min(box.y + box.height, area.y + area.height) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : undefined;
}

/** Keeps the main process told of the surface's place, and of what floats over it. */
function useViewPlace(isShown: boolean) {
  const surface = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = surface.current;
    if (!element || !isShown) return;
    let floating: Box[] = [];
    let told = '';
    const tell = () => {
      const { x, y, width, height } = element.getBoundingClientRect();
      const bounds = { x, y, width, height };
      const holes = floating.flatMap((box) => overlap(box, bounds) ?? []);
      const place = { ...bounds, holes };
      const text = JSON.stringify(place);
      if (text === told) return;
      told = text;
      api.pluginViewSetBounds(place).catch(() => {});
    };
    const stopFloating = watchFloating((boxes) => {
      floating = boxes;
      tell();
    });
    // Called in the frame in which the panel changes, so that the view moves with its edge.
    const sizes = new ResizeObserver(tell);
    sizes.observe(element);
    window.addEventListener('resize', tell);
    // The panel slides in, which changes no size.
    window.addEventListener('animationend', tell);
    return () => {
      stopFloating();
      sizes.disconnect();
      window.removeEventListener('resize', tell);
      window.removeEventListener('animationend', tell);
    };
  }, [isShown]);
  return surface;
}

/**
 * The place in which the main process lays the page of a plugin. It stands above all of this page, so
 * it makes way for dialogs, and gets holes where something smaller floats.
 */
export function PluginViewTab({ tab, isLeaving }: PluginViewTabProps) {
  const { t } = useTranslator();
  const { id: tabId, location } = tab;
  const { pluginId = '', viewId = '' } = parsePluginViewResource(tab.resource) ?? {};
  const sessionId = useAppStore((state) => state.activeSessionId) ?? undefined;
  const isCovered = useAppStore((state) => state.page === 'settings');
  const isModalOpen = useAnyModalOpen();
  const [state, setState] = useState<ViewState>('opening');
  const attempt = useRef(0);

  const isThere = state === 'shown' || state === 'apart';
  const isBlocked = isLeaving || isCovered || (isModalOpen && state === 'shown');
  const show = useEffectEvent(() => {
    const { plugins, workspace } = useAppStore.getState();
    const shortcuts = pluginShortcutsIn(plugins, workspace?.path);
    const keys = shortcuts.flatMap(({ binding }) => binding || []);
    api.pluginViewSetVisible(pluginId, viewId, true, { sessionId, keys }).catch(() => {});
  });

  const open = useEffectEvent(async (isAgain = false) => {
    attempt.current += 1;
    const own = attempt.current;
    const options = {
      tabId,
      ...(sessionId && { sessionId }),
      ...(location && { location }),
      isAgain,
    };
    const next = await api.pluginViewOpen(pluginId, viewId, options).then(
      ({ isEmbedded }): ViewState => (isEmbedded ? 'shown' : 'apart'),
      (): ViewState => 'failed',
    );
    if (own !== attempt.current) return;
    setState(next);
    // The page may be a new one, of a plugin that was loaded again.
    if (isThere && !isBlocked) show();
  });

  // The browser has an address bar of its own: where it goes is no reason to open it again.
  const isBrowser = isBrowserTab(tab);
  const subject = isBrowser ? undefined : location;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them names another view
  useEffect(() => {
    void open();
    return () => {
      attempt.current += 1;
    };
  }, [pluginId, viewId, sessionId, tabId, subject]);

  useEffect(() => {
    const endChanges = api.onPluginChanged((change) => {
      if (!change.pluginId || change.pluginId === pluginId) void open();
    });
    const endLosses = api.onPluginViewLost((lost) => {
      if (lost.pluginId === pluginId && lost.viewId === viewId) {
        setState(lost.reason === 'closed' ? 'closed' : 'lost');
      }
    });
    return () => {
      endChanges();
      endLosses();
    };
  }, [pluginId, viewId]);

  const surface = useViewPlace(state === 'shown');
  useEffect(() => {
    if (!isThere || isBlocked) return;
    show();
    return () => {
      api.pluginViewSetVisible(pluginId, viewId, false).catch(() => {});
    };
  }, [isThere, isBlocked, pluginId, viewId]);

  // Whoever chooses the browser in the list of tabs, or presses one of its tabs, goes on by typing
  // there. Keys that lead to a tab press none.
  const [chosen, setChosen] = useState<{ tabId: string; isPressed: boolean }>();
  if (chosen?.tabId !== tabId) {
    const pressed = document.activeElement;
    const isPressed =
      pressed?.id === workPanelTabId(tabId) || !!pressed?.closest('.work-panel-launcher');
    setChosen({ tabId, isPressed });
  }
  const isOpened = useAppStore((state) => state.openedWorkPanelTabId === tabId);
  useEffect(() => {
    const { activeElement, body } = document;
    // The list is gone by now, and with it the button that was pressed.
    const isStillHere = activeElement === body || !!activeElement?.closest('.work-panel');
    // A window of its own comes forward only when its user asks for it, by whatever link or button.
    const isAwaited =
      state === 'apart'
        ? chosen?.isPressed || isOpened
        : state === 'shown' && isBrowser && chosen?.isPressed && isStillHere;
    if (!isAwaited) return;
    // Once: it may show again without having been asked for.
    if (isOpened) useAppStore.setState({ openedWorkPanelTabId: null });
    api.pluginViewFocus(pluginId, viewId).catch(() => {});
  }, [state, isBrowser, chosen, isOpened, pluginId, viewId]);

  const note = NOTES[state];
  if (!note) {
    return (
      <div ref={surface} className="plugin-view">
        {/* The view lies over it, but not over its tooltip. */}
        <TooltipButton
          className="plugin-view-entrance"
          tooltip={t('panel.pluginView.enter')}
          tooltipDelayMs={0}
          onClick={() => void api.pluginViewFocus(pluginId, viewId).catch(() => {})}
        />
      </div>
    );
  }
  const openAgain = () => {
    setChosen({ tabId, isPressed: true });
    if (state !== 'apart') void open(true);
  };
  return (
    <WorkTabEmptyState title={t(note)}>
      {/* A window that is there already comes forward. */}
      <Button onClick={openAgain}>{t('panel.pluginView.openAgain')}</Button>
    </WorkTabEmptyState>
  );
}
