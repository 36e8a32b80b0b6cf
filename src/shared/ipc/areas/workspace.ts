import type { ComposerCommand } from '#shared/composer';
import type { HostMethods, ProjectGroup, Workspace } from '#shared/host';

/** The folder that the window works in, and the projects that are known. */
export interface WorkspaceRequests {
  projectGet(): { workspace: Workspace | null };
  projectList(): ReturnType<HostMethods['projects.list']>;
  /** Makes a folder the one that the window works in. */
  projectSet(path: string): { workspace: Workspace };
  projectClear(): { ok: boolean };
  /** Lets the user choose that folder. */
  projectOpen(): { workspace: Workspace | null; canceled: boolean };
  /** Lets the user choose folders, and does nothing with them. */
  projectPickFolders(): { folders: string[]; canceled: boolean };
  /** Clones a repository into a folder that the user chooses. */
  projectClone(request: { url: string }): { workspace: Workspace | null; canceled: boolean };
  /** The same into a given folder, without making it the window's. */
  projectCloneCheckout(request: { url: string; parentPath: string }): {
    path: string;
    name: string;
  };
  /** Takes a project and its sessions out of the desktop; its folder stays. */
  projectRemove(request: { path: string }): { removed: boolean; sessionsRemoved: number };
  /** Shows a known project's folder in the system's file manager. */
  projectOpenFolder(path: string): { ok: boolean; path: string };

  projectGroupList(): { groups: ProjectGroup[] };
  /** A project of one or more folders, the primary one first. */
  projectGroupCreate(request: { name: string; folders: string[] }): { group: ProjectGroup };

  /** Takes back what the agent did to a file, unless it has changed since. */
  workspaceReviewRollback(
    request: Parameters<HostMethods['review.rollback']>[0],
  ): ReturnType<HostMethods['review.rollback']>;

  /** All that can follow a slash in the composer, the first of each name. */
  composerCommands(): { commands: ComposerCommand[] };
  /** What of the project can be mentioned in a prompt. */
  fsIndex(): WorkspaceFileIndex;
}

export interface WorkspaceFileIndex {
  /** By their paths within the project. */
  entries: { path: string; kind: 'file' | 'dir' }[];
  /** There are more than are listed. */
  truncated: boolean;
}
