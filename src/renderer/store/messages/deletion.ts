import { api } from '#renderer/foundation';
import type { TranscriptMessage } from '#shared/chat';
import { record } from '#shared/values';
import { withoutRecordKey } from '../keyed.ts';
import { isPendingProposal } from '../rules/proposals.ts';
import { isSessionRunning } from '../rules/running.ts';
import { SessionMap } from '../session-maps.ts';
import type { BySession } from '../state.ts';
import { readStored, writeStored } from '../storage.ts';
import type { AppStore, StateChange } from '../store-access.ts';
import { EMPTY_HISTORY_WINDOW } from '../transcripts/history-window.ts';
import type { MessageActions } from './message-actions.ts';
import type { MessageSliceOptions } from './message-slice-options.ts';

/** How long a message can be taken back, and longer while a turn runs. */
const TAKE_BACK_MS = 6000;
/** The messages that are out of sight and still stored, by their sessions. */
const STORED = 'wexa.desktop.deletedMessages';

/** The position behind a message and, for a prompt, all that has come of it. */
export function endOfExchange(messages: readonly TranscriptMessage[], position: number): number {
  if (messages[position]?.role !== 'user') return position + 1;
  const next = messages.findIndex(({ role }, index) => index > position && role === 'user');
  return next < 0 ? messages.length : next;
}

/** The transcript without a deleted prompt and everything that has come of it. */
export function withoutAnswers(
  messages: TranscriptMessage[],
  messageId: string | undefined,
): TranscriptMessage[] {
  const position = messageId ? messages.findIndex(({ id }) => id === messageId) : -1;
  if (position < 0) return messages;
  return messages.toSpliced(position + 1, endOfExchange(messages, position) - position - 1);
}

export interface DeletionOptions extends Pick<MessageSliceOptions, 'store' | 'runtime'> {
  withoutErrorOf(sessionId: string): (state: AppStore) => StateChange;
  showError(sessionId: string, error: unknown): void;
}

type DeletionActions = Pick<
  MessageActions,
  'deleteMessage' | 'deleteMessageSoon' | 'takeBackDeletion' | 'settleDeletion' | 'resumeDeletions'
>;

/**
 * Deletes messages: at once, or a little after they are out of sight. Until then they are stored as
 * they were. When the page ends before, the next one sees to it.
 */
export function createDeletion(options: DeletionOptions): DeletionActions {
  const { store, runtime, withoutErrorOf, showError } = options;
  const { transcripts } = runtime;
  const timers = new SessionMap<ReturnType<typeof setTimeout>>(runtime.sessionMaps);
  const underWay = new SessionMap<Promise<void>>(runtime.sessionMaps);

  /**
   * Deletes one of several versions of a prompt. The others stay within reach: the one before it takes
   * its place or, where the conversation has gone on, the next prompt leads to them.
   */
  async function deleteVersion(sessionId: string, prompt: TranscriptMessage): Promise<boolean> {
    const { revisionRootId, revisionCount = 1, activeRevision = revisionCount } = prompt;
    if (!revisionRootId || revisionCount < 2) return false;
    const { messages, messageStart = 0 } = await api.activateSessionRevision({
      sessionId,
      rootUserId: revisionRootId,
      revisionIndex: activeRevision > 1 ? activeRevision - 1 : 2,
      deletesCurrent: true,
    });
    const window = { messageStart, hasMoreBefore: messageStart > 0 };
    transcripts.replace(sessionId, messages, window, withoutErrorOf(sessionId));
    return true;
  }

  async function deleteStored(sessionId: string, messageId: string): Promise<void> {
    if (isSessionRunning(store.get(), sessionId)) return;
    try {
      const stored = await transcripts.loadFullSessionMessages(sessionId);
      const position = stored?.findIndex(({ id }) => id === messageId) ?? -1;
      const message = stored?.[position];
      if (!stored || !message || isSessionRunning(store.get(), sessionId)) return;
      if (await deleteVersion(sessionId, message)) return;
      const messages = stored.toSpliced(position, endOfExchange(stored, position) - position);
      transcripts.replace(sessionId, messages, EMPTY_HISTORY_WINDOW, withoutErrorOf(sessionId));
      try {
        await api.replaceSessionMessages(sessionId, messages);
      } catch (error) {
        transcripts.change(sessionId, (shown) => (shown === messages ? stored : shown));
        throw error;
      }
    } catch (error) {
      showError(sessionId, error);
    }
  }

  const setDeleted = (deletedMessages: BySession<string>) => {
    store.set({ deletedMessages });
    writeStored(STORED, deletedMessages);
  };

  const showAgain = (sessionId: string) =>
    setDeleted(withoutRecordKey(store.get().deletedMessages, sessionId));

  const settleLater = (sessionId: string) =>
    timers.set(
      sessionId,
      setTimeout(() => void settleDeletion(sessionId), TAKE_BACK_MS),
    );

  const settleDeletion: DeletionActions['settleDeletion'] = async (sessionId) => {
    const timer = timers.get(sessionId);
    const messageId = store.get().deletedMessages[sessionId];
    if (timer && messageId) {
      clearTimeout(timer);
      // The transcript of a turn can't be changed, and one may have been begun from elsewhere.
      if (isSessionRunning(store.get(), sessionId)) {
        settleLater(sessionId);
        return;
      }
      timers.delete(sessionId);
      const deletion = deleteStored(sessionId, messageId).finally(() => {
        underWay.delete(sessionId);
        showAgain(sessionId);
      });
      underWay.set(sessionId, deletion);
    }
    await underWay.get(sessionId);
  };

  return {
    async deleteMessage(messageId) {
      const { activeSessionId: sessionId } = store.get();
      if (sessionId) await deleteStored(sessionId, messageId);
    },
    async deleteMessageSoon(messageId) {
      const { activeSessionId: sessionId, pendingPlans } = store.get();
      if (!sessionId || isSessionRunning(store.get())) return;
      if (isPendingProposal(pendingPlans[sessionId])) return;
      await settleDeletion(sessionId);
      setDeleted({ ...store.get().deletedMessages, [sessionId]: messageId });
      settleLater(sessionId);
    },
    resumeDeletions() {
      const stored = Object.entries(record(readStored(STORED)) ?? {});
      const left = stored.filter(
        (entry): entry is [string, string] => typeof entry[1] === 'string',
      );
      if (left.length === 0) return;
      setDeleted({ ...Object.fromEntries(left), ...store.get().deletedMessages });
      for (const [sessionId] of left) if (!timers.has(sessionId)) settleLater(sessionId);
    },
    takeBackDeletion(sessionId) {
      if (!timers.has(sessionId)) return;
      clearTimeout(timers.get(sessionId));
      timers.delete(sessionId);
      showAgain(sessionId);
    },
    settleDeletion,
  };
}
