/*
 * Builds the actions that change messages already in a transcript, or ask the agent again from one
 * of them. Asking again, deleting and stopping come from their own factories, while compaction,
 * reading whole, revisions and rollback are done here. An action that rewrites what is stored
 * first settles a waiting deletion, then reads the full transcript, and only then works on a
 * position in it. After a wait, errors and results are put into the store only where they still
 * belong to the session they came from.
 */
import { api, translator } from '#renderer/foundation';
import { ErrorCodes, messageOf } from '#shared/errors';
import { isSettledView } from '../navigation/navigation-tokens.ts';
import { isSendFailure, messageErrorFromUnknown } from '../rules/message-errors.ts';
import { isPendingProposal } from '../rules/proposals.ts';
import { isSessionRunning, withRunning, withTurnBegun } from '../rules/running.ts';
import { withReviewState } from '../rules/workspace-changes.ts';
import type { AppStore } from '../store-access.ts';
import { isPrompt } from '../transcripts/messages.ts';
import { createAbort } from './abort.ts';
import { createDeletion } from './deletion.ts';
import { findEditableUserMessage, showWholeTranscript } from './loading.ts';
import type { MessageActions } from './message-actions.ts';
import type { MessageSliceOptions } from './message-slice-options.ts';
import { createRegeneration } from './regenerate.ts';

const NO_ERROR = { error: null, errorCode: null } as const;

/** The error of the chat is that of the session in it. */
const withoutErrorOf = (sessionId: string) => (state: AppStore) =>
  state.activeSessionId === sessionId ? NO_ERROR : {};

/**
 * An unknown reply gives position -1, which `Math.max` turns into an empty slice and so into
 * undefined; a bare `slice(0, -1)` would search nearly the whole list. With u1, a1, u2, t2, a2 and
 * the reply a2, the first four are searched from the end and u2 is found.
 */
function promptOfReply(messages: AppStore['messages'], replyId: string) {
  const position = messages.findIndex(({ id, role }) => id === replyId && role === 'assistant');
  return messages.slice(0, Math.max(0, position)).findLast(isPrompt);
}

export function createMessageSlice(options: MessageSliceOptions): MessageActions {
  const { store, runtime } = options;
  const { transcripts } = runtime;
  const { editUserMessage, retryPrompt, retryLastPrompt } = createRegeneration(options);

  // The session is compared inside the update, since the user may have opened another one while
  // the request was under way.
  const showError = (sessionId: string, error: unknown) => {
    const { code, message } = messageErrorFromUnknown(error);
    store.set((state) =>
      state.activeSessionId === sessionId ? { error: message, errorCode: code } : state,
    );
  };

  /** Works on the whole transcript of the active session; the chat shows what goes wrong. */
  async function withMessage(
    messageId: string,
    work: (state: AppStore, sessionId: string, position: number) => Promise<void>,
  ): Promise<void> {
    const { activeSessionId: sessionId, pendingPlans } = store.get();
    if (!sessionId || isPendingProposal(pendingPlans[sessionId])) return;
    // This comes before the transcript is read, so that neither the position nor what is written
    // back counts a message that is about to go.
    await store.get().settleDeletion(sessionId);
    try {
      const state = await showWholeTranscript(store, runtime);
      const position = state?.messages.findIndex(({ id }) => id === messageId) ?? -1;
      if (state && position >= 0) await work(state, sessionId, position);
    } catch (error) {
      showError(sessionId, error);
    }
  }

  return {
    async compactContext() {
      const { activeSessionId: sessionId } = store.get();
      if (!sessionId) return;
      if (isSessionRunning(store.get())) {
        store.get().showToast(translator.t('errors.AGENT_BUSY'));
        return;
      }
      await store.get().settleDeletion(sessionId);
      // The session counts as running before the request leaves. Only the failure below clears
      // that mark here; after a success it is left as it is.
      store.set((state) => withTurnBegun(state, sessionId));
      try {
        await api.compact({ sessionId });
      } catch (error) {
        store.set((state) => withRunning(state, sessionId, false));
        const { code } = messageErrorFromUnknown(error);
        // The agent's events tell why there is no summary.
        const { CONTEXT_COMPACTION_FAILED, NOTHING_TO_COMPACT } = ErrorCodes;
        if (code === CONTEXT_COMPACTION_FAILED || code === NOTHING_TO_COMPACT) return;
        const message = messageOf(error) || translator.t('contextCompaction.failed');
        store.get().showToast(message, { variant: 'error' });
      }
    },

    async retryAssistantMessage(messageId) {
      // Without this, the search below would go back to the nearest earlier prompt, which may have
      // its answer already.
      if (isSendFailure({ id: messageId })) return;
      // Some failures are told on screen only: the stored transcript does not know them.
      const { messages, transcriptViews, activeSessionId = '' } = store.get();
      const shown = [messages, transcriptViews[activeSessionId]?.messages ?? []];
      // The active messages are searched before the view a search has opened. Only when neither
      // holds the prompt is the whole transcript read.
      const prompt = shown.map((list) => promptOfReply(list, messageId)).find(Boolean);
      if (prompt) return retryPrompt(prompt.id);
      await withMessage(messageId, async (state) => {
        const earlier = promptOfReply(state.messages, messageId);
        if (earlier) await retryPrompt(earlier.id);
      });
    },

    async prepareUserMessageEdit(messageId, signal) {
      const found = await findEditableUserMessage(store, messageId, signal);
      return found && isSettledView(found.state, store.get()) ? found.message : null;
    },
    async readWholeMessage(sessionId, messageId, isWanted) {
      const options = { messageAround: messageId, messageLimit: 1 };
      const { session } = await api.getSession(sessionId, options);
      const whole = session?.messages.find(({ id }) => id === messageId);
      // The caller gets the text even when it is no longer wanted on screen, and undefined when
      // the message is not found.
      if (!whole || !isWanted()) return whole?.content;
      // Only a text that is the beginning of the whole one is replaced: "long" grows into "long
      // long", but a text that differs stays.
      transcripts.changeMessage(sessionId, messageId, (message) =>
        whole.content.startsWith(message.content)
          ? { ...message, content: whole.content }
          : message,
      );
      return whole.content;
    },
    editUserMessage,
    retryLastPrompt,
    clearError: () => store.set({ ...NO_ERROR, errorRetriable: null }),

    activateMessageRevision: (messageId, revisionIndex) =>
      withMessage(messageId, async ({ messages: before }, sessionId, position) => {
        // Versions are kept under the id of their root; a message that names none is its own root.
        const rootUserId = before[position]?.revisionRootId ?? messageId;
        const prefix = before.slice(0, position);
        const request = { sessionId, rootUserId, revisionIndex, prefix };
        // An answer without messages leaves just the prefix on screen. A `messageStart` of 40
        // means that older messages can still be loaded, 0 that there are none.
        const { messages = prefix, messageStart = 0 } = await api.activateSessionRevision(request);
        const window = { messageStart, hasMoreBefore: messageStart > 0 };
        transcripts.replace(sessionId, messages, window, withoutErrorOf(sessionId));
      }),

    ...createDeletion({ store, runtime, withoutErrorOf, showError }),

    async rollbackWorkspaceChange(messageId, snapshotId) {
      const { activeSessionId: sessionId, showToast } = store.get();
      if (!sessionId || isSessionRunning(store.get())) return null;
      const { t } = translator;
      try {
        const answer = await api.workspaceReviewRollback({ sessionId, snapshotId });
        if (answer.status === 'conflict') {
          showToast(t('panel.review.rollbackConflict'), { variant: 'warning' });
        } else if (answer.status === 'unavailable') {
          showToast(t('panel.review.rollbackUnavailable'), { variant: 'warning' });
        } else {
          transcripts.changeMessage(sessionId, messageId, (message) =>
            withReviewState(message, 'rolledBack'),
          );
        }
        // A conflict is an answer too and is handed on; null means that nothing was asked or that
        // the request failed.
        return answer;
      } catch (error) {
        showToast(t('panel.review.rollbackError'), { variant: 'error' });
        showError(sessionId, error);
        return null;
      }
    },

    abort: createAbort(options),
  };
}
