import type { QueueSummary } from '#shared/chat';
import type { DraftText } from '../drafts/records.ts';
import type { NewTask } from '../sessions/persistence.ts';

/**
 * The first three answer whether the prompt is on its way; the composer keeps its draft when not.
 * Without a session id they mean the active session. None of these fails: toasts and the chat say
 * what went wrong.
 */
export interface PromptActions {
  /**
   * Starts a turn, or queues the prompt when one runs. For a new task a session is made, on screen
   * unless the user has gone elsewhere; without a target that is so where no session is active.
   */
  sendPrompt(content: string, draft?: DraftText, target?: string | NewTask): Promise<boolean>;
  /** Says something to the turn that runs. */
  steerPrompt(content: string, draft?: DraftText): Promise<boolean>;
  enqueuePrompt(content: string, draft?: DraftText, sessionId?: string): Promise<boolean>;
  /** These four work on the queue of the active session. */
  removeQueuedPrompt(id: string): Promise<void>;
  editQueuedPrompt(id: string): void;
  moveQueuedPrompt(id: string, direction: 'up' | 'down'): Promise<void>;
  /** Lets the running turn end, and starts this prompt next. */
  sendQueuedNow(id: string): Promise<void>;
  refreshQueuedPrompts(sessionId: string): Promise<void>;
  applyQueueChanged(change: { sessionId: string; entries: QueueSummary[] }): void;
}
