import type {
  ActivatedRevision,
  SessionRecord,
  SessionWindow,
  SessionWindowRequest,
  TranscriptMessage,
  TranscriptRevision,
} from '#shared/chat';
import type {
  HostMethods,
  PluginSessionMethods,
  SessionCollaboration,
  SessionConfiguration,
  SessionSearchHit,
} from '#shared/host';

/**
 * Sessions whose id begins with "native-wexa:" belong to the agent runtime's own history. They can
 * be listed, found, read and forked; all else refuses them with "INVALID_ARGUMENT".
 */
export interface SessionRequests {
  /** Newest change first; with `ids` only those, as far as host-core has them. */
  sessionList(request?: { ids?: string[] }): { sessions: SessionRecord[] };
  sessionCreate(request: SessionConfiguration & { projectPath?: string }): {
    session: SessionRecord;
  };
  /** Answers no session for an id that nobody knows. */
  sessionGet(request: SessionWindowRequest): { session?: SessionWindow | null };
  /** The session with its newest message. "NOT_FOUND" for an unknown one. */
  sessionOpen(sessionId: string): { session?: SessionWindow | null };
  /**
   * Copies a session up to and with the named message. Without one, "AGENT_BUSY" while the session
   * runs.
   */
  sessionFork(request: { sessionId: string; title?: string; throughMessageId?: string }): {
    session?: SessionWindow | null;
  };
  sessionRename(sessionId: string, title: string): { ok: boolean };
  sessionDelete(sessionId: string): { ok: boolean };
  /** "AGENT_BUSY" while the session runs. */
  sessionMoveProject(request: { sessionId: string; projectPath: string }): {
    session: SessionRecord;
  };
  sessionConfigure(
    sessionId: string,
    configuration: SessionConfiguration,
  ): {
    session: SessionRecord;
  };
  /** The session's tasks for others, and theirs for it. */
  sessionCollaboration(request: { sessionId: string }): SessionCollaboration;

  /** One page of the sessions that hold the words, newest change first. */
  sessionSearch(request: { query: string; offset?: number }): SessionSearchPage;
  /** The messages around one that was found. */
  sessionSearchContext(
    request: Parameters<HostMethods['search.context']>[0],
  ): ReturnType<HostMethods['search.context']>;

  /** Puts other messages in the place of the transcript. "AGENT_BUSY" while the session runs. */
  sessionReplaceMessages(request: { sessionId: string; messages: TranscriptMessage[] }): {
    ok: boolean;
  };
  /** Files a version of a prompt with what followed it; `makeActive` also shows it. */
  sessionSaveRevision(request: {
    sessionId: string;
    rootUserId: string;
    messages: TranscriptMessage[];
    makeActive?: boolean;
  }): TranscriptRevision;
  sessionListRevisions(request: {
    sessionId: string;
    rootUserId: string;
  }): ReturnType<HostMethods['session.listRevisions']>;
  /** Shows another version of a prompt. "AGENT_BUSY" while the session runs. */
  sessionActivateRevision(request: {
    sessionId: string;
    rootUserId: string;
    revisionIndex: number;
    /** The version that stands there now is deleted, and can't be shown again. */
    deletesCurrent?: boolean;
    /** The messages before the root as the page knows them. */
    prefix?: TranscriptMessage[];
  }): ActivatedRevision;

  /** The folder for files that belong to no project; it may not exist yet. */
  sessionGetScratchPath(request: { sessionId: string }): { path: string };
  /** Makes that folder and shows it in the system's file manager. */
  sessionOpenScratchPath(request: { sessionId: string }): { ok: boolean; path: string };
}

/** What has become of sessions, or who has changed them. */
export type SessionsReason =
  | 'create'
  | 'fork'
  | 'rename'
  | 'configure'
  | 'import'
  | 'phone'
  | 'terminal'
  | 'probe'
  | 'session.collaboration'
  | `mcp.${'session' | 'session.open' | 'prompt' | 'project'}`
  | `remote.${'resync' | 'host.removed'}`
  | `remote.session.${'created' | 'changed' | 'archived'}`
  | `plugin.${'session' | 'session.open' | 'prompt'}`
  | keyof PluginSessionMethods;

interface SessionsChangeFacts {
  selectSessionId?: string;
  projectPath?: string | null;
  /** Set when an outside agent has gone to that project, not a plugin for the user. */
  byAgent?: true;
  pluginId?: string;
}

export interface SessionPushes {
  sessionsChanged: SessionsChangeFacts &
    (
      | { reason: 'delete' | 'move'; sessionId: string }
      /** With an id, it is the only one that is another now. */
      | { reason: SessionsReason; sessionId?: string }
    );
}

export interface SessionSearchPage {
  hits: SessionSearchHit[];
  /** The offset of the next page; null on the last one. */
  nextOffset: number | null;
}
