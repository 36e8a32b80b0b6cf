import { create } from 'zustand';
import { clampSidebarWidth, loadSidebarWidth, saveSidebarWidth } from '#renderer/store';
import type { HostStatus } from '#shared/ipc';

interface WindowState {
  /** What the main process last said of its back ends, while they are not well. */
  trouble: HostStatus | null;
  sidebarCollapsed: boolean;
  sidebarWidth: number;
  sessionQuery: string;
}

/** What the window itself remembers beside the application's store. */
export const useWindowState = create<WindowState>()(() => ({
  trouble: null,
  sidebarCollapsed: false,
  sidebarWidth: loadSidebarWidth(),
  sessionQuery: '',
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
