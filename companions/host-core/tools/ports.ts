import type { PermissionMode, SessionMode } from '#shared/chat';
import type { HostNotifications } from '#shared/host';
import type { CommandShellId } from '#shared/shells';
import type { FileChanges } from '../sessions/file-changes.ts';
import type { ReviewKeeper } from './review/keeper.ts';

/** The facts about a session that its tools need. */
export interface ToolSession {
  /** The session's project; none for a chat without one. */
  projectPath?: string;
  /** Further folders of the same project. */
  otherRoots?: readonly string[];
  /** The session's own folder. It is made when a tool first needs it. */
  scratchPath: string;
  /** Folders of other chats whose files this one names, since it was branched off: free to read. */
  inheritedFolders?(): readonly string[];
  /**
   * The folder with the files of all chats. Only those of the session's own prompts are free to
   * read.
   */
  attachments?: { folder: string; isOwn(name: string): boolean };
  /** Skills of the user and of plugins, whose documents lead to files beside them: free to read. */
  skillFolders?: readonly string[];
  /** Folders that are never a part of a project around them: they hold the application's own data. */
  privateFolders?: readonly string[];
  mode: SessionMode;
  permissionMode: PermissionMode;
  /** Whether the user has allowed the call. Before that, no server may be asked about a path. */
  isCallAllowed?: boolean;
}

/** Services of the rest of host-core for the tools. */
export interface ToolPorts {
  /** The session as it is stored now. */
  findSession(sessionId: string): ToolSession | undefined;
  /** The command shell that the user chose in the settings. */
  configuredShell(): CommandShellId | undefined;
  notify<Name extends keyof HostNotifications>(name: Name, params: HostNotifications[Name]): void;
  reviews: ReviewKeeper;
  /** For notes of the files that are being written. */
  draftFolder: string;
  fileChanges: FileChanges;
  /** Remembers whether a turn lacks an answer of the user, also beyond the end of this program. */
  noteUnanswered(turnId: string, isUnanswered: boolean): void;
  /**
   * Identifies what runs a tool of a plugin or a server at the moment: another one may take its place,
   * and its name. The same for all other tools.
   */
  runnerOf(toolName: string, projectPath: string | undefined): Promise<string>;
}
