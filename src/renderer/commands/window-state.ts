import { create } from 'zustand';
import {
  clampSidebarWidth,
  isWorkPanelShown,
  loadSidebarWidth,
  MAX_SIDEBAR_WIDTH,
  MIN_CHAT_WIDTH,
  MIN_SIDEBAR_WIDTH,
  MIN_WORK_PANEL_WIDTH,
  saveSidebarWidth,
  useAppStore,
  workPanelWidthForSidebar,
} from '#renderer/store';
import type { HostStatus } from '#shared/ipc';

interface WindowState {
  /** The last status of each back end that is not well. */
  troubles: HostStatus[];
  /** False while the last messages would be lost with the application. */
  canStore: boolean;
  /** Set when the application was made for another kind of machine, until the user has read it. */
  archMismatch: HostStatus['archMismatch'];
  sidebarCollapsed: boolean;
  sidebarWidth: number;
  searchOpen: boolean;
  /** Set while the sidebar makes room for the work panel, and comes back with it. */
  isMakingRoom: boolean;
  /** The width of the whole window in pixels; 0 before it is known. */
  shellWidth: number;
  /** The work panel takes all but the sidebar. */
  workPanelMaximized: boolean;
}

/** State of this window that the application's store does not hold. */
export const useWindowState = create<WindowState>()(() => ({
  troubles: [],
  canStore: true,
  archMismatch: undefined,
  sidebarCollapsed: false,
  sidebarWidth: loadSidebarWidth(),
  searchOpen: false,
  isMakingRoom: false,
  shellWidth: 0,
  workPanelMaximized: false,
}));

/** Brings the sidebar back. Where the chat would get too narrow, the work panel gives way. */
export function reopenSidebar(): void {
  const { sidebarCollapsed, shellWidth, workPanelMaximized } = useWindowState.getState();
  if (!sidebarCollapsed) return;
  // Use the kept width: the sidebar may have been dragged narrower and narrower until it closed.
  const sidebarWidth = loadSidebarWidth();
  const state = useAppStore.getState();
  const { workPanelWidth: currentPanelWidth, setWorkPanelWidth } = state;
  if (isWorkPanelShown(state) && !workPanelMaximized && shellWidth > 0) {
    const width = workPanelWidthForSidebar({
      containerWidth: shellWidth,
      sidebarWidth,
      currentPanelWidth,
    });
    if (width !== currentPanelWidth) setWorkPanelWidth(width);
  }
  useWindowState.setState({ sidebarCollapsed: false, sidebarWidth, isMakingRoom: false });
}

export function toggleSidebar(): void {
  if (useWindowState.getState().sidebarCollapsed) reopenSidebar();
  else useWindowState.setState({ sidebarCollapsed: true, isMakingRoom: false });
}

/** How wide the sidebar can be made beside what is open. */
export function useMaxSidebarWidth(): number {
  const shellWidth = useWindowState((state) => state.shellWidth);
  const isMaximized = useWindowState((state) => state.workPanelMaximized);
  const panelWidth = useAppStore((state) => (isWorkPanelShown(state) ? state.workPanelWidth : 0));
  if (shellWidth === 0) return MAX_SIDEBAR_WIDTH;
  const others = isMaximized ? MIN_WORK_PANEL_WIDTH : MIN_CHAT_WIDTH + panelWidth;
  return Math.min(MAX_SIDEBAR_WIDTH, Math.max(MIN_SIDEBAR_WIDTH, shellWidth - others));
}

/**
 * Sets the width of the sidebar. Without `keep` it holds for the moment, as while a handle is
 * dragged.
 */
export function setSidebarWidth(width: number, { keep }: { keep: boolean }): void {
  const sidebarWidth = clampSidebarWidth(width);
  useWindowState.setState({ sidebarWidth });
  if (keep) saveSidebarWidth(sidebarWidth);
}
