import type { ComposerCommand } from '#shared/composer';
import type {
  DiffHunk,
  HostMethods,
  ProjectGroup,
  ProjectMemoryEntry,
  WorkspaceRecord,
} from '#shared/host';

/** The folder that the window works in, and the projects that are known. */
export interface WorkspaceRequests {
  projectGet(): { workspace: WorkspaceRecord | null };
  projectList(): ReturnType<HostMethods['projects.list']>;
  /** Makes a folder the one that the window works in. */
  projectSet(path: string): { workspace: WorkspaceRecord };
  projectClear(): { ok: boolean };
  /** Lets the user choose that folder. */
  projectOpen(): { workspace: WorkspaceRecord | null; canceled: boolean };
  /** Lets the user choose folders, and does nothing with them. */
  projectPickFolders(): { folders: string[]; canceled: boolean };
  /** Clones a repository into a folder that the user chooses. */
  projectClone(request: { url: string }): { workspace: WorkspaceRecord | null; canceled: boolean };
  /**
   * The same into a given folder, without making it the window's. With an id it can be followed by
   * `projectCloneProgress`, and be cancelled: then it fails with "TOOL_ABORTED".
   */
  projectCloneCheckout(request: { url: string; parentPath: string; id?: string }): {
    path: string;
    name: string;
  };
  /** Ends a clone, and takes away what there is of it. `ok` is false when it has ended already. */
  projectCloneCancel(request: { id: string }): { ok: boolean };
  /** Takes a project and its sessions out of the desktop; its folder stays. */
  projectRemove(request: { path: string }): { removed: boolean; sessionsRemoved: number };
  /** Shows a known project's folder in the system's file manager. */
  projectOpenFolder(path: string): { ok: boolean; path: string };

  projectGroupList(): { groups: ProjectGroup[] };
  /** A project of one or more folders, the primary one first. */
  projectGroupCreate(request: { name: string; folders: string[] }): { group: ProjectGroup };
  /** Gives a project another name and other folders, the primary one first. */
  projectGroupUpdate(request: { groupId: string; name: string; folders: string[] }): {
    group: ProjectGroup;
  };
  projectGroupRename(request: { groupId: string; name: string }): { group: ProjectGroup };

  /** The agent's memory of a project. */
  projectMemoryGet(request: { projectPath: string }): ReturnType<HostMethods['project.memory.get']>;
  projectMemorySave(request: {
    projectPath: string;
    entries?: ProjectMemoryEntry[];
    content?: string;
  }): ReturnType<HostMethods['project.memory.set']>;
  projectGroupMemoryGet(request: {
    groupId: string;
  }): ReturnType<HostMethods['project.group.memory.get']>;
  projectGroupMemorySave(request: {
    groupId: string;
    entries: ProjectMemoryEntry[];
  }): ReturnType<HostMethods['project.group.memory.set']>;
  /** The user's instructions for all folders of a project. */
  projectGroupInstructionsGet(request: { groupId: string }): { content: string };
  projectGroupInstructionsSave(request: { groupId: string; content: string }): { content: string };

  /** How the open project differs from the last commit of its repository. */
  workspaceDiff(request?: WorkspaceDiffRequest): WorkspaceDiff;
  /**
   * The open pull requests of the current project. Never fails on account of that: `error` says
   * why.
   */
  pullsList(): PullRequestList;
  /** Takes back what the agent did to a file, unless it has changed since. */
  workspaceReviewRollback(
    request: Parameters<HostMethods['review.rollback']>[0],
  ): ReturnType<HostMethods['review.rollback']>;

  /** The commands that hold the words, for the search over everything. */
  commandPaletteSearch(query: string): { commands: PaletteCommand[] };
  /** Carries out a command that is not the page's own. */
  commandPaletteExecute(commandId: string): { ok: boolean; commandId: string };
  /** All that can follow a slash in the composer, the first of each name. */
  composerCommands(): { commands: ComposerCommand[] };
  /** Lets the user choose files. What was chosen is known here by a token, which is good once. */
  composerPickFiles(): { token: string | null; canceled: boolean };
  /** The same for pictures. */
  composerPickPhotos(): { token: string | null; canceled: boolean };
  /** Copies what was chosen into a session's folder. */
  composerImportFiles(request: { sessionId: string; token: string }): { files: ComposerFile[] };
  /** Keeps files of the clipboard there, or of somewhere else, that have no place of their own. */
  composerPasteFiles(request: { sessionId: string; files: PastedFile[] }): {
    files: ComposerFile[];
  };
  clipboardRecordPaste(request: { text: string }): { ok: boolean };

  /** How many tokens were used on which day. */
  statsGetTokenUsageHistory(
    request?: Parameters<HostMethods['stats.getTokenUsageHistory']>[0],
  ): ReturnType<HostMethods['stats.getTokenUsageHistory']>;

  /** The files and folders of the project that a prompt can mention. */
  fsIndex(): WorkspaceFileIndex;
  /** Lists a folder of the project, folders first. The path of the project itself is empty. */
  fsList(request: { path: string }): { entries: DirEntry[] };
  /** Opens a file with the system's program for it. `ok` is false when the user would not run it. */
  fsOpen(request: { path: string; mimeType?: string | undefined }): { ok: boolean };
  fsRead(request: { path: string; mimeType?: string }): FilePreview;
}

/** The copy of a file that goes along with a prompt. */
export interface ComposerFile {
  /** Absolute. */
  path: string;
  name: string;
  kind: 'image' | 'file';
  mimeType: string;
  size: number;
}

export interface PastedFile {
  name?: string;
  mimeType?: string;
  data: Uint8Array;
  /** The clipboard's history lists it, too. */
  recordHistory?: boolean;
}

export interface FilePreview {
  kind: 'text' | 'image' | 'binary' | 'tooLarge';
  /** Of a text. */
  content?: string;
  /** Of a picture. */
  dataUrl?: string;
  size: number;
}

export interface DirEntry {
  name: string;
  kind: 'dir' | 'file';
  /** In bytes; 0 for folders. */
  size: number;
}

export interface FileDiff {
  /** From the top of the repository. */
  path: string;
  /** Of a file that was renamed. */
  oldPath?: string;
  status: 'modified' | 'added' | 'deleted' | 'renamed' | 'untracked';
  additions: number;
  deletions: number;
  binary?: boolean;
  /** There is too much to show. */
  tooLarge?: boolean;
  hunks: DiffHunk[];
  /** The file's lines are left out, and can be asked for by its paths. */
  lacksLines?: boolean;
}

export interface WorkspaceDiffRequest {
  /** Only what has become of these files. */
  paths?: string[];
  /** Only which files there are, and how much has changed in them. */
  withoutLines?: boolean;
}

export interface WorkspaceDiff {
  /** False outside of repositories, and where git can't tell. */
  repo: boolean;
  clean: boolean;
  /** By their paths. */
  files: FileDiff[];
  /** There are more than are listed. */
  truncated?: boolean;
}

export interface PullRequestSummary {
  number: number;
  title: string;
  url: string;
  /** The name that they sign in with. */
  author?: string;
  headRefName?: string;
  baseRefName?: string;
  updatedAt?: string;
  isDraft: boolean;
}

export interface PullRequestList {
  pulls: PullRequestSummary[];
  /** "NO_WORKSPACE", or a text to show. */
  error?: string;
}

export interface WorkspacePushes {
  /** How much of a clone is done, from 0 to 1. */
  projectCloneProgress: { id: string; share: number };
}

export interface PaletteCommand {
  /** Those that begin with "builtin." are the page's to carry out. */
  id: string;
  title: string;
  category: string;
  keywords: string[];
  source: 'builtin' | 'plugin' | 'extension';
  pluginId?: string;
  extensionId?: string;
}

export interface WorkspaceFileIndex {
  /** By their paths within the project. */
  entries: { path: string; kind: 'file' | 'dir' }[];
  /** There are more than are listed. */
  truncated: boolean;
}
