import { api } from '#renderer/foundation';
import { ErrorCodes } from '#shared/errors';
import { isDefaultSessionTitle } from '#shared/sessions';
import { record } from '#shared/values';
import { withoutRecordKey, withRecordKey } from '../keyed.ts';
import { withoutRequests } from '../rules/pending-requests.ts';
import { isSessionRunning, withRunning } from '../rules/running.ts';
import { findSession, isKeptHere, withTitle } from '../rules/session-rows.ts';
import type { SubmittedPrompt } from '../session-runtime.ts';
import { promptFallbackSessionTitle, untitledTaskTitle } from '../sessions/titles.ts';
import { EMPTY_HISTORY_WINDOW } from '../transcripts/history-window.ts';
import { mergeTranscripts } from '../transcripts/message-lists.ts';
import { isPrompt } from '../transcripts/messages.ts';
import { classifyAbortedTurn, promptPosition, withTurnStopped } from './aborted-turn.ts';
import type { MessageSliceOptions } from './message-slice-options.ts';

/** A turn on its way to its end. */
interface StoppedTurn {
  sessionId: string;
  /** The prompt as the composer sent it, if it did. */
  submitted: SubmittedPrompt | undefined;
  /**
   * The prompt may be taken back. Not when nothing ran: then it has had its answer, if only a
   * failure. Nor when the user's last word went into the running turn, as part of what was done.
   */
  isOpen: boolean;
  /** The main process starts the next queued prompt at once: then the session is left to it. */
  hasSuccessor(): boolean;
}

/**
 * Stops the turn of the active session. A prompt that nothing has come of goes back into the
 * composer; otherwise what there is of the turn stays.
 */
export function createAbort(options: MessageSliceOptions): () => Promise<void> {
  const { store, runtime, flushPendingSessionConfiguration } = options;
  const { transcripts } = runtime;
  const isShown = (sessionId: string) => store.get().activeSessionId === sessionId;

  function observe(sessionId: string): StoppedTurn {
    const turnId = () => store.get().agentStatuses[sessionId]?.currentTurnId;
    const stoppedId = turnId();
    const submitted = runtime.submittedComposerDrafts.get(sessionId);
    const { messages } = store.get();
    const isSteered = messages[promptPosition(messages, submitted)]?.steering === true;
    return {
      sessionId,
      submitted,
      isOpen: isSessionRunning(store.get(), sessionId) && !isSteered,
      hasSuccessor() {
        if (!isSessionRunning(store.get(), sessionId)) return false;
        // The end of its turn takes a submitted prompt away.
        return submitted
          ? runtime.submittedComposerDrafts.get(sessionId) !== submitted
          : turnId() !== stoppedId;
      },
    };
  }

  /** Sends the stop. What the agent waits to be allowed is refused along with it. */
  async function sendAbort(sessionId: string): Promise<void> {
    const requests = store.get().pendingPermissions[sessionId] ?? [];
    await Promise.allSettled([
      api.abort(sessionId),
      ...requests.map(({ requestId }) => api.resolvePermission({ requestId, decision: 'deny' })),
    ]);
    store.set(({ pendingPermissions }) => ({
      pendingPermissions: withoutRequests(pendingPermissions, sessionId, (request) =>
        requests.includes(request),
      ),
    }));
  }

  /** Takes the prompt out of the stored transcript. False when another turn works on it already. */
  async function storeWithoutPrompt(...args: Parameters<typeof api.replaceSessionMessages>) {
    try {
      await api.replaceSessionMessages(...args);
      return true;
    } catch (error) {
      // After any other failure the store holds a prompt without an answer, which does no harm.
      return record(error)?.code !== ErrorCodes.AGENT_BUSY;
    }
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

  /** Gives the prompt back, if nothing has come of it and the session has not gone on meanwhile. */
  async function restorePrompt(turn: StoppedTurn): Promise<boolean> {
    const { sessionId, submitted, isOpen, hasSuccessor } = turn;
    const isOver = () => !isShown(sessionId) || hasSuccessor();
    if (!isOpen || isOver()) return false;
    if (classifyAbortedTurn(store.get().messages, submitted).kind === 'settle') return false;

    const stored = await transcripts.loadFullSessionMessages(sessionId).catch(() => undefined);
    if (!stored || isOver()) return false;
    const { messages: shown } = store.get();
    const whole = mergeTranscripts(stored, shown);
    // The prompt was counted among the messages on screen, which may be the last ones only.
    const before = (submitted?.messageCountBeforeSend ?? 0) + whole.length - shown.length;
    const aborted = classifyAbortedTurn(
      whole,
      submitted && { ...submitted, messageCountBeforeSend: before },
    );
    if (aborted.kind === 'settle') return false;

    const { kept: messages, draft } = aborted;
    const isShortened = messages.length < whole.length;
    if (isShortened && !(await storeWithoutPrompt(sessionId, messages))) return false;
    if (isOver()) return false;
    transcripts.replace(sessionId, messages, EMPTY_HISTORY_WINDOW, (state) => ({
      ...withRunning(state, sessionId, false),
      composerPrefill: { ...draft, sessionId },
    }));
    const [prompt] = whole.slice(messages.length);
    if (!messages.some(isPrompt)) unname(sessionId, prompt?.content ?? draft.text).catch(() => {});
    return true;
  }

  async function abortTurn(sessionId: string): Promise<void> {
    const stoppedAt = Date.now();
    const turn = observe(sessionId);
    const { submitted, hasSuccessor } = turn;
    if (submitted) {
      // A send that has not reached the main process yet waits for this.
      submitted.abortResolution = new Promise((resolve) => {
        submitted.resolveAbort = resolve;
      });
    }
    await sendAbort(sessionId);
    const isRestored = await restorePrompt(turn);
    if (!isRestored && !hasSuccessor()) {
      store.set((state) => withRunning(state, sessionId, false));
      transcripts.change(sessionId, (messages) => withTurnStopped(messages, stoppedAt));
    }
    if (runtime.submittedComposerDrafts.get(sessionId) === submitted) {
      runtime.submittedComposerDrafts.delete(sessionId);
    }
    submitted?.resolveAbort?.(isRestored);
    await flushPendingSessionConfiguration(sessionId);
  }

  /** Stops a turn whose session is stored elsewhere. Its prompt can't be taken back. */
  async function abortElsewhere(sessionId: string): Promise<void> {
    const { aborted } = await api.abort(sessionId);
    // The end of the turn comes as an event, and the next prompt may have been answered since.
    if (aborted) return;
    runtime.submittedComposerDrafts.delete(sessionId);
    const { session } = await api.getSession(sessionId);
    store.set((state) => withRunning(state, sessionId, false));
    if (session) transcripts.change(sessionId, () => session.messages);
  }

  /** Stops under way, by session: pressing the button twice stops once. */
  const underWay = new Map<string, Promise<void>>();

  return async () => {
    const state = store.get();
    const sessionId = state.activeSessionId;
    if (!sessionId) return;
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
      store.set(({ stoppingSessions: all }) => ({
        stoppingSessions: withoutRecordKey(all, sessionId),
      }));
    }
  };
}
