import { api, translator } from '#renderer/foundation';
import type { QueueSummary } from '#shared/chat';
import { ErrorCodes, messageOf } from '#shared/errors';
import { record } from '#shared/values';
import { isAccountGateError } from '../account/account.ts';
import type { DraftText } from '../drafts/records.ts';
import { isPendingProposal } from '../rules/proposals.ts';
import { findSession } from '../rules/session-rows.ts';
import { SessionMap } from '../session-maps.ts';
import type { QueuedPromptItem } from '../state.ts';
import { optimisticUserMessage, promptAttachmentsFromDraft } from './attachments.ts';
import { ensureChatAccess } from './chat-access.ts';
import type { PromptActions } from './prompt-actions.ts';
import {
  copyDraft,
  isPendingQueuedPrompt,
  moved,
  pendingItem,
  prioritized,
  queuedItem,
  withQueue,
} from './queue.ts';
import { createSendPrompt, type SendPromptOptions } from './send.ts';

/** A prompt can be out of sight for so long. */
const UNNOTICED_MS = 300;

const codeOf = (error: unknown) => record(error)?.code;

/** Why a prompt could not be taken out of the queue. */
const removalFailure = (error: unknown) =>
  codeOf(error) === ErrorCodes.CONFLICT
    ? translator.t('chat.queuedPromptAlreadyStarted')
    : messageOf(error);

export function createPromptSlice(options: SendPromptOptions): PromptActions {
  const { store, runtime } = options;
  /** The drafts of queued prompts, by their id in the queue. */
  const drafts = new Map<string, DraftText>();
  /** The queues as the main process has told them last, without having been asked. */
  const told = new SessionMap<readonly QueueSummary[]>(runtime.sessionMaps);

  const showError = (text: string) => store.get().showToast(text, { variant: 'error' });

  const changeQueue = (
    sessionId: string,
    change: (items: QueuedPromptItem[]) => QueuedPromptItem[],
  ) => store.set((state) => withQueue(state, sessionId, change));

  const removeItem = (sessionId: string, id: string) =>
    changeQueue(sessionId, (items) => items.filter((item) => item.id !== id));

  /**
   * Takes over the main process's list of a queue, and keeps only the prompts that it has not taken
   * yet.
   */
  const replaceQueue = (sessionId: string, entries: readonly QueueSummary[]) => {
    const listed = new Set(entries.map(({ id }) => id));
    changeQueue(sessionId, (items) => {
      for (const { id } of items) if (!listed.has(id)) drafts.delete(id);
      return [
        ...entries.map((entry) => queuedItem(entry, drafts.get(entry.id))),
        ...items.filter(isPendingQueuedPrompt),
      ];
    });
  };

  /**
   * Has a prompt stand in the queue while it can neither start nor be queued, as when host-core is
   * being started anew. Answers how to end that.
   */
  const showWaiting = (sessionId: string, content: string, draft: DraftText) => {
    const item = pendingItem(sessionId, content, draft);
    const late = setTimeout(
      () => changeQueue(sessionId, (items) => [...items, item]),
      UNNOTICED_MS,
    );
    return () => {
      clearTimeout(late);
      removeItem(sessionId, item.id);
    };
  };

  const refreshQueuedPrompts = async (sessionId: string) => {
    const toldBefore = told.get(sessionId);
    const answer = await api.listQueuedPrompts(sessionId).catch(() => undefined);
    // A list that was told meanwhile is newer.
    if (answer && told.get(sessionId) === toldBefore) replaceQueue(sessionId, answer.entries);
  };

  const keepQueued = (
    { id, sessionId }: Pick<QueueSummary, 'id' | 'sessionId'>,
    draft: DraftText,
  ) => {
    drafts.set(id, draft);
    void refreshQueuedPrompts(sessionId);
  };

  /** Another machine has an account of its own. */
  const mayPrompt = async (sessionId: string | undefined) =>
    findSession(store.get(), sessionId)?.source === 'remote' || ensureChatAccess();

  const itemOf = (sessionId: string, id: string) =>
    store.get().queuedPrompts[sessionId]?.find((item) => item.id === id);

  /** The session and the item, for what can still be done about it. */
  const findItem = (id: string, { alsoPrioritized = false } = {}) => {
    const { activeSessionId: sessionId } = store.get();
    const item = sessionId && itemOf(sessionId, id);
    if (!item || isPendingQueuedPrompt(item)) return undefined;
    return item.priority === undefined || alsoPrioritized ? { sessionId, item } : undefined;
  };

  return {
    sendPrompt: createSendPrompt({ ...options, onQueued: keepQueued, showWaiting }),

    async steerPrompt(content, draft = { text: content, fileReferences: [] }) {
      const { activeSessionId: sessionId } = store.get();
      if (!(await mayPrompt(sessionId)) || store.get().activeSessionId !== sessionId) return false;
      const state = store.get();
      const expectedTurnId = sessionId && state.agentStatuses[sessionId]?.currentTurnId;
      if (
        !expectedTurnId ||
        !state.runningSessions[sessionId] ||
        isPendingProposal(state.pendingPlans[sessionId])
      ) {
        state.showToast(translator.t('chat.steeringUnavailable'));
        return false;
      }
      const prompt = optimisticUserMessage(crypto.randomUUID(), content, draft.fileReferences);
      const message = { ...prompt, steering: true as const };
      runtime.transcripts.insertOptimisticUserMessage(sessionId, message);
      try {
        const attachments = promptAttachmentsFromDraft(draft.fileReferences);
        const { id: messageId } = message;
        await api.steer({ sessionId, expectedTurnId, content, messageId, attachments });
        return true;
      } catch (error) {
        runtime.transcripts.retractOptimisticUserMessage(sessionId, message);
        if (!isAccountGateError(error)) {
          const isOver = codeOf(error) === ErrorCodes.TURN_NOT_FOUND;
          showError(isOver ? translator.t('chat.steeringUnavailable') : messageOf(error));
        }
        return false;
      }
    },

    async enqueuePrompt(content, draft = { text: content, fileReferences: [] }, givenSessionId) {
      const { activeSessionId } = store.get();
      if (!(await mayPrompt(givenSessionId ?? activeSessionId))) return false;
      if (!givenSessionId && store.get().activeSessionId !== activeSessionId) return false;
      const sessionId = givenSessionId ?? activeSessionId;
      if (!sessionId) return false;
      const item = pendingItem(sessionId, content, copyDraft(draft));
      changeQueue(sessionId, (items) => [...items, item]);
      try {
        const attachments = promptAttachmentsFromDraft(draft.fileReferences);
        const { id } = await api.queuePrompt({
          sessionId,
          content,
          ...(attachments.length > 0 && { attachments }),
        });
        removeItem(sessionId, item.id);
        keepQueued({ id, sessionId }, item.draft);
        return true;
      } catch (error) {
        removeItem(sessionId, item.id);
        if (!isAccountGateError(error)) showError(messageOf(error));
        return false;
      }
    },

    async removeQueuedPrompt(id) {
      const found = findItem(id, { alsoPrioritized: true });
      if (!found) return;
      try {
        await api.removeQueuedPrompt(id);
        removeItem(found.sessionId, id);
        drafts.delete(id);
      } catch (error) {
        showError(removalFailure(error));
      }
      await refreshQueuedPrompts(found.sessionId);
    },

    editQueuedPrompt(id) {
      const found = findItem(id);
      if (!found) return;
      const { sessionId, item } = found;
      removeItem(sessionId, id);
      drafts.delete(id);
      api.removeQueuedPrompt(id).catch((error) => {
        showError(removalFailure(error));
        return refreshQueuedPrompts(sessionId);
      });
      store.set({ composerPrefill: { sessionId, ...copyDraft(item.draft) } });
    },

    async moveQueuedPrompt(id, direction) {
      const found = findItem(id);
      if (!found) return;
      const { sessionId } = found;
      const items = store.get().queuedPrompts[sessionId] ?? [];
      const next = moved(items, id, direction);
      if (next === items) return;
      changeQueue(sessionId, () => next);
      try {
        await api.reorderQueuedPrompt(id, direction);
      } catch (error) {
        void refreshQueuedPrompts(sessionId);
        showError(messageOf(error));
      }
    },

    async sendQueuedNow(id) {
      const found = findItem(id);
      if (!found) return;
      const { sessionId } = found;
      changeQueue(sessionId, (items) => prioritized(items, id));
      const stopFailed = translator.t('chat.queuedPromptStopFailed');
      let isNext = false;
      try {
        await api.prioritizeQueuedPrompt(id);
        isNext = true;
        if (!store.get().runningSessions[sessionId] || !itemOf(sessionId, id)) return;
        const { requested } = await api.stop(sessionId);
        if (requested !== false) return;
        await refreshQueuedPrompts(sessionId);
        if (itemOf(sessionId, id)) store.get().showToast(stopFailed);
      } catch (error) {
        await refreshQueuedPrompts(sessionId);
        const stillWaits = isNext && itemOf(sessionId, id);
        showError(stillWaits ? `${stopFailed} ${messageOf(error)}` : messageOf(error));
      }
    },

    refreshQueuedPrompts,
    applyQueueChanged({ sessionId, entries }) {
      told.set(sessionId, entries);
      replaceQueue(sessionId, entries);
    },
  };
}
