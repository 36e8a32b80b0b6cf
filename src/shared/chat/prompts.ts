import type { PermissionMode } from './modes.ts';

/** The page's request for a new turn. */
export interface AgentPromptRequest {
  sessionId: string;
  content: string;
  /** The prompt's own id, which it keeps in the queue and in the transcript. */
  messageId?: string;
  viewingSessionId?: string;
  attachments?: PromptAttachment[];
  /**
   * Whether the prompt waits or is refused while the session is busy; without this, it fails with
   * "AGENT_BUSY".
   */
  admission?: 'queue' | 'reject_if_busy';
  /** Regenerate: the transcript is cut from this message on before the new prompt. */
  truncateFromMessageId?: string;
  truncateBefore?: number;
  /** The turn may do no more than this without asking, even where its session may. */
  permissionMode?: PermissionMode;
  /** The queued message of another session that this turn delivers. */
  sessionMessageId?: string;
  /** The entry of the session's queue that this prompt was: it goes when the prompt is stored. */
  queuedId?: string;
  /** It was ready to wait: who asks for something else just now may not have seen it begin. */
  mayHaveWaited?: true;
  /** See `TranscriptMessage`. */
  interrupts?: true;
}

export interface PromptAttachment {
  /** An absolute path, "attachments/<sha256>", or a path within the session's project. */
  path: string;
  name: string;
  kind?: 'image' | 'file';
  mimeType?: string;
  size?: number;
}

export interface AgentPromptResult {
  turnId: string;
  accepted?: boolean;
  /** Set when another prompt came first, and this one has gone to the session's queue. */
  queued?: QueueSummary;
}

/** Ends whatever runs in a session; a turn that is named must be the one that runs. */
export interface AgentAbortRequest {
  sessionId: string;
  turnId?: string;
  /** The session is put away: its queue waits until the user goes on there. */
  queueRests?: boolean;
}

/** Names a prompt that the page has sent. */
export interface SentPromptRequest {
  sessionId: string;
  messageId: string;
}

/** The page's message to the turn that runs. */
export interface AgentSteerRequest {
  sessionId: string;
  /** The message reaches this turn or none. */
  expectedTurnId: string;
  content: string;
  /** Id of the message that the page already shows. */
  messageId?: string;
  attachments?: PromptAttachment[];
}

export interface QueuePushRequest {
  sessionId: string;
  content: string;
  /** The prompt's own id. */
  messageId?: string;
  attachments?: PromptAttachment[];
  /** The message of another session that this prompt delivers. */
  sessionMessageId?: string;
  /** The same key with the same text queues the prompt once. */
  idempotencyKey?: string;
  /** The same as for a prompt. */
  permissionMode?: PermissionMode;
}

/** A prompt that waits for the session's running turn to end. */
export interface QueueSummary {
  id: string;
  sessionId: string;
  content: string;
  /** The id that its message will have; absent for what older versions have queued. */
  messageId?: string;
  sessionMessageId?: string;
  attachments?: PromptAttachment[];
  /** Place in the order of delivery, from 1; 0 for a prompt that has left the queue. */
  position: number;
  /** Set on prompts that were moved to the front. */
  priority?: number;
  createdAt: string;
}
