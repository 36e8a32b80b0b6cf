import type { MessageAttachment, TranscriptMessage } from '#shared/chat';
import type { RequestAnswer } from '#shared/ipc';

/** Unless they name a session, these work on the active one, and do nothing without one. */
export interface MessageActions {
  compactContext(): Promise<void>;
  retryAssistantMessage(messageId: string): Promise<void>;
  /** The whole message, for the editor; null when it cannot be edited now. */
  prepareUserMessageEdit(
    messageId: string,
    signal?: AbortSignal,
  ): Promise<TranscriptMessage | null>;
  /**
   * Reads the text of a message of any session whole, where its page has cut it, and answers it. It
   * is shown if `isWanted` still says so then. Fails when it cannot be read.
   */
  readWholeMessage(
    sessionId: string,
    messageId: string,
    isWanted: () => boolean,
  ): Promise<string | undefined>;
  /** Asks again with another text; what followed the message becomes an earlier version. */
  editUserMessage(
    messageId: string,
    text: string,
    attachments?: MessageAttachment[],
  ): Promise<boolean>;
  retryLastPrompt(): Promise<void>;
  clearError(): void;
  activateMessageRevision(messageId: string, revisionIndex: number): Promise<void>;
  deleteMessage(messageId: string): Promise<void>;
  /** Deletes the message in a few seconds. Until then it is out of sight and can be taken back. */
  deleteMessageSoon(messageId: string): Promise<void>;
  takeBackDeletion(sessionId: string): void;
  /** Deletes at once what is out of sight: what comes next must not build on it. */
  settleDeletion(sessionId: string): Promise<void>;
  /** Deletes soon what an earlier page has left out of sight. */
  resumeDeletions(): void;
  /** Takes back what the agent did to one file. */
  rollbackWorkspaceChange(
    messageId: string,
    snapshotId: string,
  ): Promise<RequestAnswer<'workspaceReviewRollback'> | null>;
  /** Stops the turn; a prompt that nothing has come of goes back into the composer. */
  abort(): Promise<void>;
}
