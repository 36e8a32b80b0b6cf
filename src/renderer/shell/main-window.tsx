import './main-window.css';
import {
  type CSSProperties,
  type ReactNode,
  Suspense,
  useEffect,
  useLayoutEffect,
  useRef,
} from 'react';
import { AccountDialog, AccountOnboarding, AccountPanelDialog } from '#renderer/account';
import {
  focusComposer,
  installShortcuts,
  runMenuCommand,
  shortcutLabel,
  toggleSidebar,
  useWindowState,
} from '#renderer/commands';
import { api } from '#renderer/foundation';
import {
  BrandLogo,
  CrashBoundary,
  ImagePreviewHost,
  joinClassNames,
  lazyPart,
  OverlayVisibilityProvider,
  TitleBarNav,
  ToastViewport,
} from '#renderer/kit';
import { PlatformChromeActions } from '#renderer/notice';
import { type AppState, isWorkPanelShown, useAppStore } from '#renderer/store';
import { ConversationTopBar, SessionPane } from '#renderer/transcript';
import { installAutomationHandle } from './automation/automation-handle.ts';
import { hasStarted } from './back-ends.ts';
import { Banners } from './banners.tsx';
import { ChatSurface } from './chat-surface.tsx';
import { wireShellEvents } from './events.ts';
import { ExtensionPrompts } from './extension-prompts.tsx';
import { MainPage, SettingsPage, WholePage } from './pages.tsx';
import { usePresence } from './presence.ts';
import { keepSessionInView } from './return.ts';
import { SidebarDialogs } from './sidebar/session-lists.tsx';
import { Sidebar } from './sidebar/sidebar.tsx';
import { StartUp } from './start-up/start-up.tsx';
import { UpdateNotice } from './update-notice.tsx';
import { useRestingWidth } from './use-resting-width.ts';
import { WindowControls } from './window-controls.tsx';
import { WorkPanelToggle } from './work-panel/work-panel-toggle.tsx';

function SidebarPlace() {
  const isCollapsed = useWindowState((state) => state.sidebarCollapsed);
  const { isPresent, props } = usePresence(!isCollapsed, 'sidebar-place');
  return (
    isPresent && (
      <div {...props}>
        <CrashBoundary>
          <Sidebar />
        </CrashBoundary>
      </div>
    )
  );
}

/** The sidebar before there is anything in it, as the document has drawn it already. */
function EmptySidebar() {
  const width = useWindowState((state) => state.sidebarWidth);
  return (
    <aside className="sidebar" style={{ width }}>
      <header className="sidebar-header">
        <span className="brand">
          <BrandLogo size={20} />
          Tessary
        </span>
      </header>
    </aside>
  );
}

/** Beside a page that has no bar of its own: the window can be moved, and the sidebar called back. */
function TitleBar() {
  const isCollapsed = useWindowState((state) => state.sidebarCollapsed);
  return (
    <div className="main-titlebar">
      {isCollapsed && (
        <TitleBarNav
          onToggleSidebar={toggleSidebar}
          onNewTask={() => runMenuCommand('newTask')}
          sidebarToggleShortcut={shortcutLabel('toggleSidebar') ?? ''}
        />
      )}
    </div>
  );
}

function ChatTopBar() {
  const isCollapsed = useWindowState((state) => state.sidebarCollapsed);
  const hasPanel = useAppStore(isWorkPanelShown);
  return (
    <ConversationTopBar
      sidebarCollapsed={isCollapsed}
      workPanelOpen={hasPanel}
      onToggleSidebar={toggleSidebar}
      onNewTask={() => runMenuCommand('newTask')}
      onOpenSearch={() => runMenuCommand('openSearch')}
    />
  );
}

/** Whether another page lies over the chat. The settings take the whole window instead. */
const liesOverChat = ({ page }: AppState) => page !== 'chat' && page !== 'settings';

/** The chat stays as it is while another page lies over it. */
function Pages() {
  const isOnPage = useAppStore(liesOverChat);
  const isReachable = useAppStore(({ page }) => page === 'chat');
  const sessionId = useAppStore((state) => state.activeSessionId);
  useEffect(() => {
    // The page that had the keyboard is gone.
    if (isReachable && document.activeElement === document.body) focusComposer();
  }, [isReachable]);
  return (
    <div className="main-pages">
      <OverlayVisibilityProvider visible={isReachable}>
        <div className="chat-page" inert={isOnPage}>
          <CrashBoundary subject={sessionId}>
            <ChatSurface visible={isReachable} />
          </CrashBoundary>
        </div>
      </OverlayVisibilityProvider>
      <MainPage />
    </div>
  );
}

const WorkPanel = lazyPart(async () => (await import('./work-panel/work-panel.tsx')).WorkPanel);

function WorkPanelPlace() {
  const isShown = useAppStore(isWorkPanelShown);
  const isMaximized = useWindowState((state) => state.workPanelMaximized);
  const { isPresent, isExiting, props } = usePresence(isShown, 'work-panel-place');
  return (
    isPresent && (
      <div {...props} data-maximized={isMaximized || undefined}>
        <CrashBoundary>
          <Suspense>
            <WorkPanel isExiting={isExiting} />
          </Suspense>
        </CrashBoundary>
      </div>
    )
  );
}

/** Keeps in mind how wide the window is: its panes share that. */
function useWindowWidth() {
  const element = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (!element.current) return;
    const sizes = new ResizeObserver(([entry]) => {
      useWindowState.setState({ shellWidth: Math.round(entry?.contentRect.width ?? 0) });
    });
    sizes.observe(element.current);
    return () => sizes.disconnect();
  }, []);
  return element;
}

/** Sidebar and page. Under the settings they are out of reach, but all there. */
function Workplace() {
  const isCovered = useAppStore((state) => state.page === 'settings');
  const isBehindPanel = useWindowState((state) => state.workPanelMaximized);
  const isOnPage = useAppStore(liesOverChat);
  return (
    <OverlayVisibilityProvider visible={!isCovered}>
      <div ref={useWindowWidth()} className="workplace" inert={isCovered}>
        <SidebarPlace />
        <main className="main-pane" inert={isBehindPanel}>
          {isOnPage ? <TitleBar /> : <ChatTopBar />}
          <Banners />
          <Pages />
        </main>
        <WorkPanelPlace />
      </div>
    </OverlayVisibilityProvider>
  );
}

const CreateProjectDialog = lazyPart(
  async () => (await import('#renderer/dialogs')).CreateProjectDialog,
);
const GlobalSearch = lazyPart(async () => (await import('./search/global-search.tsx')).default);

/** Dialogs that open from everywhere in the window, each loaded when it does. */
function WindowDialogs() {
  const isCreatingProject = useAppStore((state) => state.createProjectDialogOpen);
  const isSearching = useWindowState((state) => state.searchOpen);
  return (
    <Suspense>
      {isCreatingProject && <CreateProjectDialog />}
      {isSearching && (
        <GlobalSearch onClose={() => useWindowState.setState({ searchOpen: false })} />
      )}
      <AccountDialog />
      <ExtensionPrompts />
    </Suspense>
  );
}

/**
 * Loads the targets of shortcuts and menus before the first press: until a dialog is drawn, the keys that
 * follow would go into the composer, and until the work panel is, the window's buttons lie on those
 * of the conversation. One after the other, while the page is idle.
 */
async function preloadParts(): Promise<void> {
  const parts = [
    GlobalSearch,
    SessionPane,
    SidebarDialogs,
    WorkPanel,
    SettingsPage,
    CreateProjectDialog,
    AccountPanelDialog,
    AccountOnboarding,
  ];
  for (const part of parts) {
    await new Promise((resolve) => requestIdleCallback(resolve));
    await part.preload();
  }
}

const NOTICES = { read: api.getPlatformNotice, presented: api.platformNoticePresented };

/** The window's outermost element. Themes of plugins can tell by it how the window is laid out. */
function ShellFrame({ children }: { children: ReactNode }) {
  const ready = useAppStore((state) => state.ready);
  const isInSettings = useAppStore((state) => state.ready && state.page === 'settings');
  const isOnPage = useAppStore((state) => state.ready && liesOverChat(state));
  const { sidebarCollapsed, sidebarWidth, workPanelMaximized } = useWindowState();
  const restingWidth = useRestingWidth(sidebarWidth);
  return (
    <div
      className={joinClassNames(
        'app-shell',
        !ready && 'app-shell-boot',
        isInSettings && 'settings-mode',
        isOnPage && 'is-on-page',
        sidebarCollapsed && 'sidebar-collapsed',
        workPanelMaximized && 'work-panel-maximized',
      )}
      style={{ '--ds-sidebar-width': `${restingWidth}px` } as CSSProperties}
    >
      {children}
    </div>
  );
}

/** The window as the store has it. */
export function AppShell() {
  const isStarted = useAppStore((state) => state.ready && hasStarted(state));
  const toasts = useAppStore((state) => state.toasts);
  const { dismissToast } = useAppStore.getState();
  return (
    <ShellFrame>
      {isStarted ? <Workplace /> : <EmptySidebar />}
      {isStarted && <WholePage />}
      <StartUp />
      <div className="window-chrome">
        {isStarted && (
          <PlatformChromeActions notices={NOTICES}>
            <WorkPanelToggle />
          </PlatformChromeActions>
        )}
        <WindowControls />
      </div>
      <ImagePreviewHost />
      {isStarted && <WindowDialogs />}
      <ToastViewport toasts={toasts} onDismiss={dismissToast}>
        <UpdateNotice />
      </ToastViewport>
    </ShellFrame>
  );
}

/**
 * Sets the window to work, for as long as its page lives: it hears the main process, answers keys,
 * and reads what there is to show. The main process answers while the page draws itself.
 */
export function startMainWindow(): void {
  wireShellEvents();
  installShortcuts();
  installAutomationHandle();
  const returnToSession = keepSessionInView(useAppStore);
  void useAppStore
    .getState()
    .bootstrap()
    .then(returnToSession)
    .catch(() => {})
    .finally(preloadParts);
}

export function MainWindowRoot() {
  return (
    <CrashBoundary>
      <AppShell />
    </CrashBoundary>
  );
}
