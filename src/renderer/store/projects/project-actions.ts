import type { WorkspaceRecord } from '#shared/host';
import type { SessionSort } from '#shared/sessions';
import type { NavigationOptions } from '../navigation/navigation-actions.ts';
import type { SessionRow, SessionView } from '../state.ts';

export interface ProjectActions {
  /** null when that failed or the user went elsewhere meanwhile. */
  activateProject(path: string, options?: NavigationOptions): Promise<WorkspaceRecord | null>;
  refreshProject(path: string): Promise<WorkspaceRecord | null>;
  openProjectPath(path: string): Promise<WorkspaceRecord | null>;
  switchProjectPath(path: string): Promise<WorkspaceRecord | null>;
  closeProjectPath(path: string): Promise<void>;
  closeProject(path: string): Promise<void>;
  cloneProject(url: string): Promise<WorkspaceRecord | null>;
  /** Opens the dialog for a new project, as the next one closes it. */
  openProject(): void;
  closeProjectDialog(): void;
  createProjectFromFolders(request: {
    name: string;
    folders: string[];
    primaryPath?: string;
  }): Promise<void>;
  /** Clones a repository into a new project. By its id, the clone can be followed and cancelled. */
  createProjectFromGit(request: {
    name: string;
    url: string;
    parentPath: string;
    cloneId?: string;
  }): Promise<void>;
  clearProject(options?: NavigationOptions): Promise<void>;
  /** Stays in the project on screen, after somebody else has sent the main process to another. */
  stayInProject(): Promise<void>;
  deleteProject(path: string): Promise<void>;

  toggleSessionPinned(sessionId: string): void;
  toggleSessionArchived(sessionId: string): void;
  archiveSession(sessionId: string): void;
  restoreSession(sessionId: string): void;
  renameSession(sessionId: string, title: string): Promise<void>;
  moveSessionProject(sessionId: string, projectPath: string): Promise<boolean>;
  deleteSession(sessionId: string): Promise<void>;
  /** Shows a new task in place of a session that somebody else has deleted, with what was written. */
  leaveDeletedSession(sessionId: string): Promise<void>;

  setSessionSort(sort: SessionSort): void;
  setSessionArchiveVisibility(visible: boolean): void;
  setSessionView(view: Partial<SessionView> | boolean): void;
  setShowArchived(visible: boolean): void;
  archiveProject(path: string): void;
  toggleProjectPinned(path: string, pinned?: boolean): void;
  renameProject(path: string, name: string): void;
  toggleProjectArchived(path: string): void;
  restoreProject(path: string): void;
  /** Shows projects in the sidebar, whether they were archived or never open. */
  restoreProjects(paths: string[]): void;
  setProjectCollapsed(path: string, collapsed?: boolean): void;
  toggleProjectCollapsed(path: string): void;
  setProjectSort(sort: SessionSort): void;
  reorderProjects(paths: string[]): void;
  getVisibleSessions(options?: {
    projectPath?: string | null;
    includeArchived?: boolean;
  }): SessionRow[];
  getSortedProjects(): WorkspaceRecord[];
}
