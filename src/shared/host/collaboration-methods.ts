import type { PermissionMode } from '#shared/chat';

/** The origin of one session's request to another. */
export interface CollaborationSource {
  pluginId: string;
  sourceSessionId: string;
  sourceTurnId?: string;
  /** The limit of that turn, which also holds for what comes of the request. */
  permissionMode?: PermissionMode;
}

/** A message that one session sends another, from its sending to its settlement. */
export interface CollaborationMessage extends CollaborationSource {
  id: string;
  sourceTitle: string;
  targetSessionId: string;
  kind: 'task' | 'message' | 'completion';
  content: string;
  status: 'queued' | 'running' | 'completed' | 'failed' | 'cancelled' | 'interrupted';
  idempotencyKey?: string;
  notifyOnCompletion?: boolean;
  replyToMessageId?: string;
  /** The turn that delivers it. */
  turnId?: string;
  result?: string;
  error?: string;
  createdAt: string;
}

export type CollaborationStatus =
  | 'idle'
  | 'queued'
  | 'running'
  | 'waiting_permission'
  | Exclude<CollaborationMessage['status'], 'queued' | 'running'>;

/** Another session, as it is named beside a message. */
export interface SessionReference {
  sessionId: string;
  title: string;
  /** False once the session was deleted. */
  available: boolean;
}

/** How a delivered message ended, or how far it is. */
export interface CollaborationResult {
  sessionId: string;
  messageId: string;
  turnId?: string;
  status: CollaborationMessage['status'];
  /** The last reply of the turn that delivered it. */
  text?: string;
  error?: string;
}

/** A session's tasks for others, and theirs for it. */
export interface SessionCollaborationSummary {
  sessionId: string;
  title: string;
  status: CollaborationStatus;
  providerName?: string;
  modelName?: string;
  createdBySession?: SessionReference;
  createdSessions: SessionReference[];
  currentTask?: {
    messageId: string;
    status: CollaborationMessage['status'];
    turnId?: string;
    text: string;
    senderSession: SessionReference;
  };
  /** Newest first. */
  recentExchanges: {
    messageId: string;
    direction: 'incoming' | 'outgoing';
    peer: SessionReference;
    preview: string;
  }[];
  result?: CollaborationResult;
}

/** A summary as the desktop gives it. */
export interface SessionCollaboration extends SessionCollaborationSummary {
  /** When the agent itself told the status; absent on a status from the records. */
  observedAt?: string;
}

type Sent = { content: string; idempotencyKey: string; notifyOnCompletion?: boolean };

export interface CollaborationMethods {
  'session.collaboration.message': (params: { messageId: string }) => {
    message?: CollaborationMessage;
  };
  /** Creates a session and queues its first task. */
  'session.collaboration.spawn': (
    params: CollaborationSource & Sent & { providerId?: string; modelId?: string; title?: string },
  ) => { message: CollaborationMessage };
  'session.collaboration.send': (
    params: CollaborationSource & Sent & { sessionId: string; kind: 'task' | 'message' },
  ) => { message: CollaborationMessage };
  'session.collaboration.status': (params: { sessionId: string }) => SessionCollaborationSummary;
  /** The sessions that can be written to, newest change first. */
  'session.collaboration.list': () => {
    sessions: {
      sessionId: string;
      title: string;
      status: CollaborationStatus;
      projectPath?: string;
      updatedAt: string;
    }[];
  };
  /** The named delivery, else the latest. */
  'session.collaboration.result': (params: {
    sessionId: string;
    messageId?: string;
    turnId?: string;
  }) => CollaborationResult;
  'session.collaboration.cancel': (params: {
    sessionId: string;
    messageId?: string;
    pluginId?: string;
    sourceSessionId?: string;
  }) => { sessionId: string; messageIds: string[]; runningTurnIds: string[] };
  'session.collaboration.fail': (params: {
    messageId: string;
    error: string;
    /** The sender has learned of it already, and needs no notice. */
    isKnown?: boolean;
  }) => { ok: boolean };
  'session.collaboration.pending': () => { messages: CollaborationMessage[] };
  /** Records the end of the turn that delivered a message, and queues the completion notice. */
  'session.collaboration.settle': (params: { turnId: string }) => { settled: number };
}
