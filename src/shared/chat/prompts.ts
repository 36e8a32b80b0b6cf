import type { PermissionMode } from './modes.ts';

/** What the page sends to start a turn. */
export interface AgentPromptRequest {
  sessionId: string;
  content: string;
  /** Id of the message that the page already shows. */
  messageId?: string;
  viewingSessionId?: string;
  attachments?: PromptAttachment[];
  /** Regenerate: the transcript is cut from this message on before the new prompt. */
  truncateFromMessageId?: string;
  truncateBefore?: number;
  /** What the agent may do without asking during this turn. */
  permissionMode?: PermissionMode;
  /** The queued message of another session that this turn delivers. */
  sessionMessageId?: string;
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
}

/** A prompt that waits for the running turn to end. */
export interface QueuedPrompt {
  id: string;
  sessionId: string;
  content: string;
  attachments?: PromptAttachment[];
  permissionMode?: PermissionMode;
  sessionMessageId?: string;
  priority?: number;
}
