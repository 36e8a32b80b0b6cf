import { api } from '#renderer/foundation';
import type { TranscriptMessage } from '#shared/chat';
import { showFailure } from '../failures.ts';
import { isSettledView } from '../navigation/navigation-tokens.ts';
import { isSessionRunning } from '../rules/running.ts';
import type { SessionRuntime } from '../session-runtime.ts';
import type { AppStore, StoreAccess } from '../store-access.ts';
import { EMPTY_HISTORY_WINDOW } from '../transcripts/history-window.ts';

/** A message of the active session, read whole. */
export interface FoundMessage {
  /** The store when it was found: an action that has waited compares it. */
  state: AppStore;
  sessionId: string;
  message: TranscriptMessage;
  /** The message's place in the whole transcript. */
  position: number;
}

/** Whether older messages are missing on screen, or parts of long ones. */
function isPartial({ sessionHistory, activeSessionId }: AppStore): boolean {
  const window = sessionHistory[activeSessionId ?? ''];
  return window?.hasMoreBefore === true || window?.contentLimited === true;
}

/**
 * Finds a message of the user; nothing while the session runs, or when the user goes on meanwhile.
 */
export async function findUserMessage(
  store: StoreAccess,
  messageId: string,
  signal?: AbortSignal,
): Promise<FoundMessage | null> {
  const state = store.get();
  const { activeSessionId: sessionId, messages, selectingSessionId } = state;
  if (signal?.aborted || !sessionId || isSessionRunning(state) || selectingSessionId) return null;
  const position = messages.findIndex(({ id }) => id === messageId);
  const shown = messages[position];
  if (shown && !isPartial(state)) {
    return shown.role === 'user' ? { state, sessionId, message: shown, position } : null;
  }
  const isWanted = () => !signal?.aborted && isSettledView(state, store.get());
  try {
    const options = { messageAround: messageId, messageLimit: 1 };
    const { session } = await api.getSession(sessionId, options);
    const message = session?.messages.find(({ id, role }) => id === messageId && role === 'user');
    if (!message || !isWanted()) return null;
    return { state: store.get(), sessionId, message, position: session?.messageStart ?? 0 };
  } catch (error) {
    if (isWanted()) showFailure(store, error);
    return null;
  }
}

/** Finds a message that the user may rewrite. Messages of other sessions are none. */
export async function findEditableUserMessage(
  store: StoreAccess,
  messageId: string,
  signal?: AbortSignal,
): Promise<FoundMessage | null> {
  const found = await findUserMessage(store, messageId, signal);
  return found?.message.sessionMessage ? null : found;
}

/**
 * Brings the whole transcript of the active session on screen as it is stored: every message in
 * full, and none that only the page knows. What is written back begins with it. Answers the store
 * then; null when the user went on meanwhile. Fails when the transcript cannot be read.
 */
export async function showWholeTranscript(
  store: StoreAccess,
  { transcripts }: SessionRuntime,
): Promise<AppStore | null> {
  const before = store.get();
  const { activeSessionId: sessionId } = before;
  if (!sessionId || isSessionRunning(before)) return null;
  const messages = await transcripts.loadFullSessionMessages(sessionId);
  if (!messages || !isSettledView(before, store.get())) return null;
  transcripts.replace(sessionId, messages, EMPTY_HISTORY_WINDOW);
  return store.get();
}
