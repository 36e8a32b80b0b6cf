/*
 * Sends prompts, steers running turns and keeps the queues on screen in step with the main
 * process. A prompt gets its id first, goes through send, steer or enqueue, and ends in settle,
 * which turns the outcome into the caller's yes or no. That outcome is true, false, or undefined
 * when a failed call leaves open whether the prompt arrived. Queue changes are mostly shown before
 * they are confirmed; a fresh list from the main process then corrects them, and a list that it
 * announces by itself outranks one that was asked for.
 */
import { api, translator } from '#renderer/foundation';
import type { QueueSummary } from '#shared/chat';
import { ErrorCodes, messageOf } from '#shared/errors';
import { record } from '#shared/values';
import { isAccountGateError } from '../account/account.ts';
import {
  promptSettled,
  type SentPrompt,
  settlePrompt,
  takeBackPrompt,
} from '../drafts/sent-prompts.ts';
import { isSendFailure } from '../rules/message-errors.ts';
import { isPendingProposal } from '../rules/proposals.ts';
import { findSession } from '../rules/session-rows.ts';
import { SessionMap } from '../session-maps.ts';
import type { QueuedPromptItem } from '../state.ts';
import { LATEST_PAGE } from '../transcripts/history-window.ts';
import { mergeTranscripts } from '../transcripts/message-lists.ts';
import { optimisticUserMessage, promptAttachmentsFromDraft } from './attachments.ts';
import { ensureChatAccess } from './chat-access.ts';
import type { PromptActions, PromptDraft } from './prompt-actions.ts';
import {
  isPendingQueuedPrompt,
  moved,
  pendingItem,
  prioritized,
  queuedItem,
  withQueue,
} from './queue.ts';
import { type Arrival, createSend, type SendPromptOptions } from './send.ts';

/** A prompt can be out of sight for so long. */
const UNNOTICED_MS = 300;

const codeOf = (error: unknown) => record(error)?.code;

/** Why a prompt could not be taken out of the queue. */
const removalFailure = (error: unknown) =>
  codeOf(error) === ErrorCodes.CONFLICT
    ? translator.t('chat.queuedPromptAlreadyStarted')
    : messageOf(error);

/** The prompt by the id that its message gets. */
const named = (content: string, given: PromptDraft = { text: content, fileReferences: [] }) => ({
  id: crypto.randomUUID(),
  ...given,
});

export function createPromptSlice(options: SendPromptOptions): PromptActions {
  const { store, runtime } = options;
  /** The queues as the main process has told them last, without having been asked. */
  const told = new SessionMap<readonly QueueSummary[]>(runtime.sessionMaps);

  const showError = (text: string) => store.get().showToast(text, { variant: 'error' });

  // The change gets the items as they are when the store is set. After an await, callers must
  // therefore work on that argument and not on a list read earlier.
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
    const listed = entries.map(queuedItem);
    // Compared by message id, since a pending item and its listed counterpart share that one. With
    // m1 listed and m1 and m2 pending, the result is the listed m1 followed by the pending m2.
    // Items that are neither listed nor pending disappear.
    const isTaken = ({ messageId }: QueuedPromptItem) =>
      listed.some((item) => item.messageId === messageId);
    changeQueue(sessionId, (items) => [
      ...listed,
      ...items.filter((item) => isPendingQueuedPrompt(item) && !isTaken(item)),
    ]);
  };

  /**
   * Has a prompt stand in the queue while it can neither start nor be queued, as when host-core is
   * being started anew. Answers how to end that.
   */
  const showWaiting = (sessionId: string, content: string, prompt: SentPrompt) => {
    const item = pendingItem(sessionId, content, prompt);
    const late = setTimeout(
      () => changeQueue(sessionId, (items) => [...items, item]),
      UNNOTICED_MS,
    );
    // Both steps are needed: the timer may still be running, or it may have added the item
    // already. Removing an item that isn't there changes nothing.
    return () => {
      clearTimeout(late);
      removeItem(sessionId, item.id);
    };
  };

  const refreshQueuedPrompts = async (sessionId: string) => {
    // Remembered to notice an announcement during the request. The lists are compared by identity,
    // so a new one with equal entries counts as newer too. If the request fails, the queue stays
    // as it is.
    const toldBefore = told.get(sessionId);
    const answer = await api.listQueuedPrompts(sessionId).catch(() => undefined);
    // A list that was told meanwhile is newer.
    if (answer && told.get(sessionId) === toldBefore) replaceQueue(sessionId, answer.entries);
  };

  /** Shows a prompt that has arrived, although its sender has heard of a failure. */
  const showArrived = async (sessionId: string, id: string) => {
    void refreshQueuedPrompts(sessionId);
    const { session } = await api.getSession(sessionId, LATEST_PAGE);
    // Only the latest page is read. If the message is not on it, the transcript stays untouched.
    if (!session?.messages.some((message) => message.id === id)) return;
    // The failure notices are dropped because the stored message proves them wrong.
    runtime.transcripts.change(sessionId, (messages) =>
      mergeTranscripts(
        session.messages,
        messages.filter((message) => !isSendFailure(message)),
      ),
    );
  };

  /** Leaves the text where the prompt is by now. */
  const settle = ({ id }: SentPrompt, arrival: Arrival): boolean => {
    if (arrival !== undefined) promptSettled(id, arrival);
    else {
      // The outcome is unknown here, so it is looked up in the background while the caller hears
      // false at once. Nobody awaits this chain, hence the catch at its end.
      void settlePrompt(id)
        .then((sessionId) => (sessionId ? showArrived(sessionId, id) : undefined))
        .catch(() => {});
    }
    return arrival === true;
  };

  /** Another machine has an account of its own. */
  const mayPrompt = async (sessionId: string | undefined) =>
    findSession(store.get(), sessionId)?.source === 'remote' || ensureChatAccess();

  const itemOf = (sessionId: string, id: string) =>
    store.get().queuedPrompts[sessionId]?.find((item) => item.id === id);

  /** The session and the item, for what can still be done about it. */
  const findItem = (id: string, { alsoPrioritized = false } = {}) => {
    // Pending items are passed over because the main process has not listed them yet, so a request
    // about them would have no entry to work on. Prioritized ones can still be removed, but not
    // edited, moved or sent again.
    const { activeSessionId: sessionId } = store.get();
    const item = sessionId && itemOf(sessionId, id);
    if (!item || isPendingQueuedPrompt(item)) return undefined;
    return item.priority === undefined || alsoPrioritized ? { sessionId, item } : undefined;
  };

  const enqueue = async (
    sessionId: string,
    content: string,
    prompt: SentPrompt,
  ): Promise<Arrival> => {
    // Comes before the placeholder and the request, so false is certain here: nothing was sent,
    // and the text can go back to its field.
    if (!(await mayPrompt(sessionId))) return false;
    const item = pendingItem(sessionId, content, prompt);
    changeQueue(sessionId, (items) => [...items, item]);
    try {
      const attachments = promptAttachmentsFromDraft(prompt.fileReferences);
      await api.queuePrompt({
        sessionId,
        content,
        messageId: prompt.id,
        ...(attachments.length > 0 && { attachments }),
      });
      // The placeholder has done its work once the call succeeds; the list requested next brings
      // the entry of the main process.
      removeItem(sessionId, item.id);
      void refreshQueuedPrompts(sessionId);
      return true;
    } catch (error) {
      removeItem(sessionId, item.id);
      const isFull = codeOf(error) === ErrorCodes.AGENT_BUSY;
      const text = isFull ? translator.t('chat.queueFull') : messageOf(error);
      if (!isAccountGateError(error)) showError(text);
      // Not false: the call may have failed after the prompt was taken, so settle has to find out.
      return undefined;
    }
  };

  const steer = async (content: string, prompt: SentPrompt): Promise<Arrival> => {
    const { activeSessionId: sessionId } = store.get();
    // The access check takes time, in which the user may have changed sessions. The words were
    // meant for the turn on screen before, so they are not sent to another one.
    if (!(await mayPrompt(sessionId)) || store.get().activeSessionId !== sessionId) return false;
    const state = store.get();
    // Read after the wait, so it names the turn that runs now. It goes along with the request, so
    // that words meant for this turn don't end up in a later one.
    const expectedTurnId = sessionId && state.agentStatuses[sessionId]?.currentTurnId;
    if (
      !expectedTurnId ||
      !state.runningSessions[sessionId] ||
      isPendingProposal(state.pendingPlans[sessionId])
    ) {
      state.showToast(translator.t('chat.steeringUnavailable'));
      return false;
    }
    const { id: messageId, fileReferences } = prompt;
    const shown = optimisticUserMessage(messageId, content, fileReferences);
    const message = { ...shown, steering: true as const };
    // Shown before the request is made. If that fails, the same message object is handed back to
    // be retracted.
    runtime.transcripts.insertOptimisticUserMessage(sessionId, message);
    try {
      const attachments = promptAttachmentsFromDraft(fileReferences);
      await api.steer({ sessionId, expectedTurnId, content, messageId, attachments });
      return true;
    } catch (error) {
      runtime.transcripts.retractOptimisticUserMessage(sessionId, message);
      if (!isAccountGateError(error)) {
        // The turn ended between the check above and the request, so the user reads the same text
        // as when no turn was running.
        const isOver = codeOf(error) === ErrorCodes.TURN_NOT_FOUND;
        showError(isOver ? translator.t('chat.steeringUnavailable') : messageOf(error));
      }
      return undefined;
    }
  };

  // Gets the queue functions from here, since a send can itself end in the queue or have to wait.
  const send = createSend({
    ...options,
    onQueued: ({ sessionId }) => void refreshQueuedPrompts(sessionId),
    showWaiting,
    enqueue,
  });

  return {
    async sendPrompt(content, draft, target) {
      const prompt = named(content, draft);
      // Whether a draft was given must be read from the argument, because the named prompt has
      // text and files in either case.
      return settle(prompt, await send(content, prompt, target, draft !== undefined));
    },

    async steerPrompt(content, draft) {
      const prompt = named(content, draft);
      return settle(prompt, await steer(content, prompt));
    },

    async enqueuePrompt(content, draft, sessionId = store.get().activeSessionId) {
      const prompt = named(content, draft);
      // Without a session nothing is sent, and the plain false lets settle leave the text with its
      // field.
      return settle(prompt, sessionId !== undefined && (await enqueue(sessionId, content, prompt)));
    },

    async removeQueuedPrompt(id) {
      const found = findItem(id, { alsoPrioritized: true });
      if (!found) return;
      try {
        await api.removeQueuedPrompt(id);
        removeItem(found.sessionId, id);
      } catch (error) {
        showError(removalFailure(error));
      }
      // Runs after success and failure alike. After a conflict, the prompt has started and the row
      // on screen is out of date.
      await refreshQueuedPrompts(found.sessionId);
    },

    async editQueuedPrompt(id) {
      const found = findItem(id);
      if (!found) return;
      const { sessionId, item } = found;
      // Handed to takeBackPrompt, which thereby learns how the removal went: true when the prompt
      // is out of the queue, false when it has already started, and an error when that is
      // uncertain.
      const take = async () => {
        try {
          await api.removeQueuedPrompt(id);
          removeItem(sessionId, id);
          return true;
        } catch (error) {
          showError(removalFailure(error));
          void refreshQueuedPrompts(sessionId);
          if (codeOf(error) === ErrorCodes.CONFLICT) return false;
          throw error;
        }
      };
      // The error was already shown inside take, so it is swallowed here.
      await takeBackPrompt(item.messageId, sessionId, item.draft, take).catch(() => {});
    },

    async moveQueuedPrompt(id, direction) {
      const found = findItem(id);
      if (!found) return;
      const { sessionId } = found;
      const items = store.get().queuedPrompts[sessionId] ?? [];
      const next = moved(items, id, direction);
      // The same array means that nothing moved, as with the first item going up, so no request is
      // made.
      if (next === items) return;
      // The list was read just above with no await in between, so putting it in whole loses no
      // change. If the request fails, a refresh restores the real order.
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
      // Tells the two requests apart for the catch below: once it is true, the prompt is next in
      // line and only the stopping has failed.
      let isNext = false;
      try {
        await api.prioritizeQueuedPrompt(id);
        isNext = true;
        // With no running turn there is nothing to stop. If the item has left the queue, its own
        // turn may be the one running, and stopping would hit the very prompt that was to be sent.
        if (!store.get().runningSessions[sessionId] || !itemOf(sessionId, id)) return;
        const { requested } = await api.stop(sessionId);
        if (requested !== false) return;
        await refreshQueuedPrompts(sessionId);
        // The refusal matters only while the prompt still waits. If the turn ended by itself
        // meanwhile, the refreshed queue lacks the item and no message is needed.
        if (itemOf(sessionId, id)) store.get().showToast(stopFailed);
      } catch (error) {
        await refreshQueuedPrompts(sessionId);
        const stillWaits = isNext && itemOf(sessionId, id);
        showError(stillWaits ? `${stopFailed} ${messageOf(error)}` : messageOf(error));
      }
    },

    refreshQueuedPrompts,
    applyQueueChanged({ sessionId, entries }) {
      // Stored before the queue is replaced, and it also makes any refresh still under way discard
      // its older answer.
      told.set(sessionId, entries);
      replaceQueue(sessionId, entries);
    },
  };
}
