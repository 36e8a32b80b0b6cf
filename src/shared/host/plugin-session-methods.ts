import type { TokenUsage } from '#shared/chat';
import type { TurnStatus } from './session-methods.ts';

/** A message of a chat that a plugin brings from elsewhere. Times are written as in RFC 3339. */
export interface ImportedMessage {
  role: 'user' | 'assistant' | 'tool';
  content: string;
  createdAt: string;
  /** These belong to tools. */
  toolName?: string;
  toolCallId?: string;
  toolStatus?: 'success' | 'error';
  toolArgs?: unknown;
  toolResult?: unknown;
}

export interface ImportedSession {
  title: string;
  /** Its name in the source. A chat that is here already is not imported again. */
  externalId: string;
  createdAt: string;
  updatedAt: string;
  messages: ImportedMessage[];
  /** As "projects.create" answers it. */
  projectId?: number | null;
}

/** A plugin's view of a session that it has imported. */
export interface PluginSession {
  sessionId: string;
  title: string;
  source: string;
  externalId: string;
  projectId?: number;
  messageCount: number;
  createdAt: string;
  updatedAt: string;
}

/** The counters of one completed turn, without a word of what was said. */
export interface PluginTurn {
  turnId: string;
  sessionId: string;
  sessionTitle: string;
  projectId?: number;
  providerId: string;
  modelId: string;
  status: TurnStatus | 'interrupted';
  startedAt: string;
  endedAt: string;
  usage?: TokenUsage;
}

interface Caller {
  /** The plugin that asks; set by the desktop, whatever the plugin sends. */
  pluginId: string;
}

type SessionOfCaller = Caller & { sessionId: string };

/** The turns that a plugin asks about. */
export interface UsageQuery {
  fromMs?: number;
  toMs?: number;
  sessionId?: string;
  projectId?: number;
  cursor?: string;
  limit?: number;
}

/**
 * Calls of plugins about sessions: each reaches only those that it has imported. Others don't exist
 * for it, and fail with "SESSION_NOT_FOUND".
 */
export interface PluginSessionMethods {
  'plugin.session.import': (
    params: Caller & ImportedSession & { source: string; sourceLabel?: string },
  ) => { imported: boolean; sessionId: string };
  /** All or none. `imported` counts the new ones. */
  'plugin.session.importBatch': (
    params: Caller & { source: string; sourceLabel?: string; sessions: ImportedSession[] },
  ) => {
    imported: number;
    sessions: { externalId: string; sessionId: string; imported: boolean }[];
  };
  /** Newest change first. */
  'plugin.session.list': (params: Caller & { source?: string }) => { sessions: PluginSession[] };
  'plugin.session.get': (params: SessionOfCaller) => { session: PluginSession };
  'plugin.session.listMessages': (
    params: SessionOfCaller & { cursor?: string; limit?: number },
  ) => {
    messages: (ImportedMessage & { id: string })[];
    /** For the next part; absent at the end. */
    nextCursor?: string;
  };
  'plugin.session.rename': (params: SessionOfCaller & { title: string }) => { updated: boolean };
  'plugin.session.delete': (params: SessionOfCaller) => { deleted: boolean };
  /** Oldest first. Without bounds, the last 30 days. */
  'plugin.usage.listTurns': (params: Caller & UsageQuery) => {
    turns: PluginTurn[];
    nextCursor?: string;
  };
}
