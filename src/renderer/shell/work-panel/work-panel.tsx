import './work-panel.css';
import { Minimize2 } from 'lucide-react';
import {
  type CSSProperties,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import {
  reopenSidebar,
  runMenuCommand,
  shortcutLabel,
  toggleSidebar,
  useWindowState,
} from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import {
  CrashBoundary,
  ExpandIcon,
  joinClassNames,
  NewTaskIcon,
  PlusIcon,
  ResizeHandle,
  scaledIcon,
  TitleBarNav,
  TooltipButton,
  useKeptFocus,
} from '#renderer/kit';
import {
  defaultWorkPanelWidth,
  isBrowserTab,
  MIN_CHAT_WIDTH,
  MIN_WORK_PANEL_WIDTH,
  useAppStore,
  type WorkPanelTab,
  workPanelLayout,
  workPanelSurfaceId,
  workPanelTabId,
} from '#renderer/store';
import { useRestingWidth } from '../use-resting-width.ts';
import { Launcher, TAB_KINDS } from './tab-kinds.tsx';
import { TabStrip, wantedTabsWidth } from './tab-strip.tsx';

const RestoreIcon = scaledIcon(Minimize2);

/** Takes the keyboard from what made way in a panel, such as a list of files for one of them. */
function focusPane(panel: HTMLElement | null): void {
  const next =
    panel?.querySelector<HTMLElement>('.work-panel-pane :is(button:enabled, [tabindex="0"])') ??
    panel?.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]');
  next?.focus({ preventScroll: true });
}

/** How wide the panel is, and how wide it can be. The sidebar gives way before the chat does. */
function useWidths(isExiting: boolean) {
  const containerWidth = useWindowState((state) => state.shellWidth);
  const sidebarWidth = useWindowState((state) => state.sidebarWidth);
  const sidebarCollapsed = useWindowState((state) => state.sidebarCollapsed);
  const maximized = useWindowState((state) => state.workPanelMaximized);
  const stored = useAppStore((state) => state.workPanelWidth);
  const [preview, setPreview] = useState<number>();
  const requestedPanelWidth = preview ?? stored;
  const layout = workPanelLayout({
    containerWidth: containerWidth || requestedPanelWidth + sidebarWidth + MIN_CHAT_WIDTH,
    sidebarWidth,
    sidebarCollapsed,
    requestedPanelWidth,
    maximized,
  });
  const mustCollapse = layout.shouldCollapseSidebar && !isExiting;
  useLayoutEffect(() => {
    if (mustCollapse) useWindowState.setState({ sidebarCollapsed: true, isMakingRoom: true });
  }, [mustCollapse]);
  const least = Math.min(requestedPanelWidth, MIN_WORK_PANEL_WIDTH);
  return {
    width: layout.panelWidth,
    min: least,
    // Beyond what is free the sidebar makes room.
    max: maximized ? layout.panelWidth : Math.max(least, containerWidth - MIN_CHAT_WIDTH),
    isResizing: preview !== undefined,
    setPreview,
  };
}

function PanelResize({ width, min, max, setPreview }: ReturnType<typeof useWidths>) {
  const { t } = useTranslator();
  const { setWorkPanelWidth } = useAppStore.getState();
  return (
    <ResizeHandle
      edge="left"
      value={width}
      min={min}
      max={max}
      label={t('panel.resize')}
      valueText={`${Math.round(width)} px`}
      rootAttribute="data-work-panel-resizing"
      onChange={setPreview}
      onCommit={setWorkPanelWidth}
      onEnd={() => setPreview(undefined)}
      onDoubleClick={() => setWorkPanelWidth(defaultWorkPanelWidth(min, max))}
    />
  );
}

/** Whether the tabs have no room beside the buttons of the window: then they get a row of their own. */
function useIsCrowded(
  header: RefObject<HTMLElement | null>,
  tabs: readonly WorkPanelTab[],
  width: number,
): boolean {
  const [isCrowded, setCrowded] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: both change what is measured
  useLayoutEffect(() => {
    if (header.current) setCrowded(wantedTabsWidth(header.current) > roomForTabs(header.current));
  }, [header, tabs, width]);
  return isCrowded;
}

/** The room in the header beside its buttons. */
function roomForTabs(header: HTMLElement): number {
  const { paddingLeft, paddingRight } = getComputedStyle(header);
  const buttons = [...header.querySelectorAll<HTMLElement>('.icon-btn')];
  const taken = buttons.reduce((sum, { offsetWidth }) => sum + offsetWidth + 2, 0);
  return (
    header.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight) - taken
  );
}

/** What stands in the title bar of the conversation, while the panel covers that. */
function WindowNav() {
  const { t } = useTranslator();
  const isSidebarCollapsed = useWindowState((state) => state.sidebarCollapsed);
  const startTask = () => runMenuCommand('newTask');
  return isSidebarCollapsed ? (
    <TitleBarNav
      onToggleSidebar={toggleSidebar}
      onNewTask={startTask}
      sidebarToggleShortcut={shortcutLabel('toggleSidebar') ?? ''}
    />
  ) : (
    <TooltipButton
      className="icon-btn no-drag"
      data-nav="new-task"
      tooltip={t('nav.newTask')}
      onClick={startTask}
    >
      <NewTaskIcon size={15} />
    </TooltipButton>
  );
}

/** The panel beside the conversation: the session's tabs, and the content of the chosen one. */
export function WorkPanel({ isExiting }: { isExiting: boolean }) {
  const { t } = useTranslator();
  const panel = useRef<HTMLElement>(null);
  const newTab = useRef<HTMLButtonElement>(null);
  useKeptFocus(panel, { byKeys: true, otherwise: () => focusPane(panel.current) });
  const widths = useWidths(isExiting);
  const restingWidth = useRestingWidth(widths.width);
  const isMaximized = useWindowState((state) => state.workPanelMaximized);
  const sessionId = useAppStore((state) => state.activeSessionId);
  const tabs = useAppStore((state) => state.workPanelTabs);
  const activeId = useAppStore((state) => state.activeWorkPanelTabId);
  const active = tabs.find((tab) => tab.id === activeId) ?? tabs.at(-1);
  const header = useRef<HTMLElement>(null);
  const isCrowded = useIsCrowded(header, tabs, widths.width);

  // Over another page than the chat, it would hide what was just opened.
  const isBesideChat = useAppStore(({ page }) => page === 'chat' || page === 'settings');
  useEffect(() => {
    if (!isBesideChat) useWindowState.setState({ workPanelMaximized: false });
  }, [isBesideChat]);

  // The room goes back to the sidebar, and the next panel begins beside the chat.
  useEffect(
    () => () => {
      const { isMakingRoom } = useWindowState.getState();
      useWindowState.setState({ workPanelMaximized: false });
      if (isMakingRoom) reopenSidebar();
    },
    [],
  );

  return (
    <aside
      ref={panel}
      className={joinClassNames(
        'work-panel',
        isExiting && 'is-exiting',
        isMaximized && 'is-maximized',
      )}
      style={{ width: widths.width, '--work-panel-width': `${restingWidth}px` } as CSSProperties}
      aria-label={t('panel.title')}
      data-exiting={isExiting || undefined}
      data-resizing={widths.isResizing || undefined}
    >
      {!isMaximized && <PanelResize {...widths} />}
      <header
        ref={header}
        className={joinClassNames('work-panel-header', isCrowded && 'is-crowded')}
      >
        {isMaximized && <WindowNav />}
        <div className="work-panel-tabbar">
          <TabStrip
            key={sessionId}
            tabs={tabs}
            active={active}
            onEmpty={() => newTab.current?.focus()}
          />
          <TooltipButton
            ref={newTab}
            className="icon-btn no-drag"
            tooltip={t('panel.new.open')}
            onClick={() => useAppStore.getState().openNewWorkPanelTab()}
          >
            <PlusIcon size={15} />
          </TooltipButton>
          {isBesideChat && (
            <TooltipButton
              className="icon-btn no-drag"
              tooltip={t(isMaximized ? 'panel.restore' : 'panel.maximize')}
              aria-pressed={isMaximized}
              onClick={() => useWindowState.setState({ workPanelMaximized: !isMaximized })}
            >
              {isMaximized ? <RestoreIcon size={15} /> : <ExpandIcon size={15} />}
            </TooltipButton>
          )}
        </div>
      </header>
      {!active && <Launcher replaced={undefined} />}
      {active && (
        <div
          // All tabs of the browser show in one view, which stays while another of them is chosen.
          key={isBrowserTab(active) ? active.resource : active.id}
          id={workPanelSurfaceId(active.id)}
          role="tabpanel"
          aria-labelledby={workPanelTabId(active.id)}
          className="work-panel-pane"
        >
          <CrashBoundary>{TAB_KINDS[active.kind].content(active, isExiting)}</CrashBoundary>
        </div>
      )}
    </aside>
  );
}
