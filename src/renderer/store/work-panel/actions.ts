import type { BrowserState } from '#shared/ipc';

export interface WorkPanelTab {
  /** Unique within a session's panel. */
  id: string;
  kind: 'new' | 'review' | 'file' | 'plugin' | 'subagent';
  /** A file's path, "<plugin>/<view>", or a subagent's id. */
  resource?: string;
  /** Where a plugin's view opens. */
  location?: string;
  label?: string;
  mimeType?: string;
}

/** The panel of one session. */
export interface WorkPanelContext {
  open: boolean;
  tabs: WorkPanelTab[];
  activeTabId: string | null;
  fileRequest: WorkPanelFileRequest | null;
}

export interface WorkPanelFileRequest {
  path: string;
  /** Higher with every request, so that the same file can be asked for again. */
  seq: number;
  mimeType?: string;
}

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
  /** Puts the active session's panel away and shows an empty one. */
  resetWorkPanelContext(): void;
  setWorkPanelWidth(width: number): void;
  updateBrowserWorkPanelTab(state: BrowserState): void;
}
