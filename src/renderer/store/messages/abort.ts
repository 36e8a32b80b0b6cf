import { api } from '#renderer/foundation';
import { isAnswer, type TranscriptMessage } from '#shared/chat';
import { isDefaultSessionTitle } from '#shared/sessions';
import { changeDraft, getDraft, isJustReturned } from '../drafts/drafts.ts';
import { takeBackPrompt } from '../drafts/sent-prompts.ts';
import { withoutRecordKey, withRecordKey } from '../keyed.ts';
import { promptAttachmentsFromMessage } from '../prompts/attachments.ts';
import { draftOf } from '../prompts/queue.ts';
import { withoutRequests } from '../rules/pending-requests.ts';
import { withResponseStats } from '../rules/response-stats.ts';
import { isSessionRunning, withRunning } from '../rules/running.ts';
import { findSession, isKeptHere, withTitle } from '../rules/session-rows.ts';
import { promptFallbackSessionTitle, untitledTaskTitle } from '../sessions/titles.ts';
import { isPrompt } from '../transcripts/messages.ts';
import { endOfExchange } from './deletion.ts';
import type { MessageSliceOptions } from './message-slice-options.ts';

/**
 * The user's prompt at which the agent works, as long as nothing has come of it. A message that went
 * into the running turn is part of what was done.
 */
function openPrompt(messages: readonly TranscriptMessage[]): TranscriptMessage | undefined {
  const at = messages.findLastIndex(({ role }) => role === 'user');
  const prompt = messages[at];
  const isOpen = !prompt?.steering && !messages.slice(at + 1).some(isAnswer);
  return isOpen && !prompt?.sessionMessage ? prompt : undefined;
}

/** The rows of a turn that was stopped at `stoppedAt`: nothing goes on in them. */
function withTurnStopped(messages: TranscriptMessage[], stoppedAt: number): TranscriptMessage[] {
  return messages.map((message) => {
    if (message.role === 'assistant' && message.status === 'streaming') {
      return { ...withResponseStats(message, stoppedAt), status: 'aborted' };
    }
    if (message.toolStatus !== 'running') return message;
    const toolCompletedAt = message.toolCompletedAt ?? new Date().toISOString();
    return { ...message, toolStatus: 'error', status: 'aborted', toolCompletedAt };
  });
}

/** All that stands in the session's field has been put back there by stops, the last one just now. */
const noteReturned = (sessionId: string) => changeDraft(sessionId, { returnedAt: Date.now() });

/**
 * Stops the turn of the active session. A prompt that nothing has come of goes back into the
 * composer; otherwise what there is of the turn stays.
 */
export function createAbort(options: MessageSliceOptions): () => Promise<void> {
  const { store, runtime, flushPendingSessionConfiguration } = options;
  const { transcripts } = runtime;

  /** Refuses what the agent waits to be allowed. */
  async function refuseRequests(sessionId: string): Promise<void> {
    const requests = store.get().pendingPermissions[sessionId] ?? [];
    await Promise.allSettled(
      requests.map(({ requestId }) => api.resolvePermission({ requestId, decision: 'deny' })),
    );
    store.set(({ pendingPermissions }) => ({
      pendingPermissions: withoutRequests(pendingPermissions, sessionId, (request) =>
        requests.includes(request),
      ),
    }));
  }

  /**
   * A task that has lost its first prompt is called as before it, so that the next one names it.
   */
  async function unname(sessionId: string, prompt: string): Promise<void> {
    const title = findSession(store.get(), sessionId)?.title;
    const isOfPrompt = title?.trim() === promptFallbackSessionTitle(prompt, '');
    // The list may not show yet that the prompt has named it.
    if (!isOfPrompt && !isDefaultSessionTitle(title)) return;
    const untitled = untitledTaskTitle();
    await api.renameSession(sessionId, untitled);
    store.set((state) => withTitle(state, sessionId, untitled));
  }

  /** Answers whether the prompt is back in the composer. */
  async function takeBack(sessionId: string, prompt: TranscriptMessage): Promise<boolean> {
    const { id: messageId, command, content, attachments } = prompt;
    const draft = draftOf({
      content: command ?? content,
      attachments: promptAttachmentsFromMessage(attachments),
    });
    let isAlone = false;
    const isBack = await takeBackPrompt(messageId, sessionId, draft, async () => {
      const { takenBack } = await api.takeBackPrompt({ sessionId, messageId });
      const { text, fileReferences, returnedAt } = getDraft(sessionId);
      isAlone = returnedAt !== undefined || (!text.trim() && fileReferences.length === 0);
      return takenBack;
    });
    if (!isBack) return false;
    if (isAlone) noteReturned(sessionId);
    const messages = transcripts.known(sessionId) ?? [];
    const at = messages.findIndex(({ id }) => id === messageId);
    const kept = at < 0 ? messages : messages.toSpliced(at, endOfExchange(messages, at) - at);
    transcripts.replace(sessionId, kept);
    if (!kept.some(isPrompt)) unname(sessionId, content).catch(() => {});
    return true;
  }

  async function abortTurn(sessionId: string): Promise<void> {
    const stoppedAt = Date.now();
    const endsBefore = runtime.turnEnds.get(sessionId);
    const isRunning = () => isSessionRunning(store.get(), sessionId);
    const prompt = isRunning() ? openPrompt(store.get().messages) : undefined;
    const [stop] = await Promise.allSettled([
      prompt ? takeBack(sessionId, prompt) : api.abort(sessionId),
      refuseRequests(sessionId),
    ]);
    const isBack = prompt !== undefined && stop.status === 'fulfilled' && stop.value === true;
    // The main process starts the next queued prompt at once: then the session is left to it.
    if (!isRunning() || runtime.turnEnds.get(sessionId) === endsBefore) {
      store.set((state) => withRunning(state, sessionId, false));
      if (!isBack)
        transcripts.change(sessionId, (messages) => withTurnStopped(messages, stoppedAt));
    }
    await flushPendingSessionConfiguration(sessionId);
  }

  /** Stops a turn whose session is stored elsewhere. Its prompt can't be taken back. */
  async function abortElsewhere(sessionId: string): Promise<void> {
    const { aborted } = await api.abort(sessionId);
    // The end of the turn comes as an event, and the next prompt may have been answered since.
    if (aborted) return;
    const { session } = await api.getSession(sessionId);
    store.set((state) => withRunning(state, sessionId, false));
    if (session) transcripts.change(sessionId, () => session.messages);
  }

  /** Stops under way, by session: pressing the button twice stops once. */
  const underWay = new Map<string, Promise<void>>();

  return async () => {
    const state = store.get();
    const sessionId = state.activeSessionId;
    if (!sessionId || isJustReturned(sessionId)) return;
    const session = findSession(state, sessionId);
    const isOurs = session?.source !== 'wexa-native' && isKeptHere(session);
    const abort =
      underWay.get(sessionId) ?? (isOurs ? abortTurn(sessionId) : abortElsewhere(sessionId));
    underWay.set(sessionId, abort);
    store.set(({ stoppingSessions: all }) => ({
      stoppingSessions: withRecordKey(all, sessionId, true),
    }));
    try {
      await abort;
    } finally {
      underWay.delete(sessionId);
      if (getDraft(sessionId).returnedAt !== undefined) noteReturned(sessionId);
      store.set(({ stoppingSessions: all }) => ({
        stoppingSessions: withoutRecordKey(all, sessionId),
      }));
    }
  };
}
