import { create } from 'zustand';
import { clampSidebarWidth, loadSidebarWidth, saveSidebarWidth } from '#renderer/store';
import type { HostStatus } from '#shared/ipc';

interface WindowState {
  /** What the main process last said of each back end that is not well. */
  troubles: HostStatus[];
  /** False while the last messages would be lost with the application. */
  canStore: boolean;
  /** Set when the application was made for another kind of machine, until the user has read it. */
  archMismatch: HostStatus['archMismatch'];
  sidebarCollapsed: boolean;
  sidebarWidth: number;
  isSearchOpen: boolean;
}

/** What the window itself remembers beside the application's store. */
export const useWindowState = create<WindowState>()(() => ({
  troubles: [],
  canStore: true,
  archMismatch: undefined,
  sidebarCollapsed: false,
  sidebarWidth: loadSidebarWidth(),
  isSearchOpen: false,
}));

export function toggleSidebar(): void {
  useWindowState.setState(({ sidebarCollapsed }) => ({ sidebarCollapsed: !sidebarCollapsed }));
}

/** Without `keep` only for the moment, as while a handle is dragged. */
export function setSidebarWidth(width: number, { keep }: { keep: boolean }): void {
  const sidebarWidth = clampSidebarWidth(width);
  useWindowState.setState({ sidebarWidth });
  if (keep) saveSidebarWidth(sidebarWidth);
}
