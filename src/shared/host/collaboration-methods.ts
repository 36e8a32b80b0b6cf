/** Where a request of one session to another comes from. */
export interface CollaborationSource {
  pluginId: string;
  sourceSessionId: string;
  sourceTurnId?: string;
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
  'session.collaboration.status': (params: { sessionId: string }) => Record<string, unknown>;
  'session.collaboration.list': (params: { sourceSessionId?: string; pluginId?: string }) => {
    sessions: Record<string, unknown>[];
  };
  'session.collaboration.result': (params: {
    sessionId: string;
    messageId?: string;
    turnId?: string;
  }) => Record<string, unknown>;
  'session.collaboration.cancel': (params: {
    sessionId: string;
    messageId?: string;
    pluginId?: string;
    sourceSessionId?: string;
  }) => { sessionId: string; messageIds: string[]; runningTurnIds: string[] };
  'session.collaboration.fail': (params: { messageId: string; error: string }) => { ok: boolean };
  'session.collaboration.pending': () => { messages: CollaborationMessage[] };
  /** Records the end of the turn that delivered a message, and queues the completion notice. */
  'session.collaboration.settle': (params: { turnId: string }) => { settled: number };
}
