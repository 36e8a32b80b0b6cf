import type { QueueSummary } from '#shared/chat';
import type { DraftText } from '../drafts/records.ts';
import type { NewTask } from '../sessions/persistence.ts';

/** What a field held of a prompt. One that has left it has its id already. */
export interface PromptDraft extends DraftText {
  id?: string;
}

/**
 * The first three answer whether the prompt has arrived; when not, its text goes back to its field.
 * Without a session id they mean the active session. None of these fails: toasts and the chat say
 * what went wrong.
 */
export interface PromptActions {
  /**
   * Starts a turn, or queues the prompt when one runs. For a new task a session is made, on screen
   * unless the user has gone elsewhere; without a target that is so where no session is active.
   */
  sendPrompt(content: string, draft?: PromptDraft, target?: string | NewTask): Promise<boolean>;
  /** Says something to the turn that runs. */
  steerPrompt(content: string, draft?: PromptDraft): Promise<boolean>;
  enqueuePrompt(content: string, draft?: PromptDraft, sessionId?: string): Promise<boolean>;
  /** These four work on the queue of the active session. */
  removeQueuedPrompt(id: string): Promise<void>;
  /** Takes it out of the queue, back into the field. */
  editQueuedPrompt(id: string): Promise<void>;
  moveQueuedPrompt(id: string, direction: 'up' | 'down'): Promise<void>;
  /** Lets the running turn end, and starts this prompt next. */
  sendQueuedNow(id: string): Promise<void>;
  refreshQueuedPrompts(sessionId: string): Promise<void>;
  applyQueueChanged(change: { sessionId: string; entries: QueueSummary[] }): void;
}
