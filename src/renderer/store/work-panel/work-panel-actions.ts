import type { BrowserState } from '#shared/ipc';
import type { WorkPanelTab } from '../state.ts';

export interface WorkPanelActions {
  openWorkPanel(): void;
  collapseWorkPanel(): void;
  toggleWorkPanel(): void;
  openWorkPanelTabForSession(sessionId: string, tab: WorkPanelTab): void;
  openWorkPanelTab(tab: WorkPanelTab): void;
  openNewWorkPanelTab(): void;
  openSubagentTab(agentId: string, label?: string): void;
  openFileInWorkPanel(path: string, mimeType?: string): void;
  openUrlInWorkPanel(url: string): void;
  replaceWorkPanelTab(id: string, tab: WorkPanelTab): void;
  activateWorkPanelTab(id: string): void;
  reorderWorkPanelTabs(movedId: string, targetId: string, after: boolean): void;
  closeWorkPanelTab(id: string): void;
  /** Closes the views of a plugin that was removed, in all sessions. */
  closePluginTabs(pluginId: string): void;
  /** Puts the active session's panel away and shows an empty one. */
  resetWorkPanelContext(): void;
  setWorkPanelWidth(width: number): void;
  updateBrowserWorkPanelTab(state: BrowserState): void;
}
