import { api, translator } from '#renderer/foundation';
import type { MessageAttachment, TranscriptMessage } from '#shared/chat';
import { ErrorCodes } from '#shared/errors';
import { isAccountGateError } from '../account/account.ts';
import { withoutRecordKey } from '../keyed.ts';
import { isSettledView } from '../navigation/navigation-tokens.ts';
import { optimisticUserMessage, promptAttachmentsFromMessage } from '../prompts/attachments.ts';
import { ensureChatAccess } from '../prompts/chat-access.ts';
import { viewingSessionIdForPrompt } from '../prompts/send.ts';
import { messageErrorFromUnknown } from '../rules/message-errors.ts';
import { isPendingProposal } from '../rules/proposals.ts';
import { hasTurnBegun, withRunning, withTurnBegun, withTurnFailed } from '../rules/running.ts';
import type { SessionHistoryWindow } from '../state.ts';
import type { AppStore } from '../store-access.ts';
import { LATEST_PAGE, windowOf } from '../transcripts/history-window.ts';
import { isPrompt } from '../transcripts/messages.ts';
import { type FoundMessage, findEditableUserMessage, findUserMessage } from './loading.ts';
import type { MessageActions } from './message-actions.ts';
import type { MessageSliceOptions } from './message-slice-options.ts';

/**
 * The messages that stay on screen before this one, and the part of the transcript that they are.
 */
function partBefore({ state, sessionId, message, position }: FoundMessage): {
  kept: TranscriptMessage[];
  window: SessionHistoryWindow;
} {
  const view = state.transcriptViews[sessionId];
  const sources = [
    { messages: state.messages, window: state.sessionHistory[sessionId] },
    { messages: view?.messages ?? [], window: view },
  ];
  const holdsMessage = ({ messages }: { messages: TranscriptMessage[] }) =>
    messages.some(({ id }) => id === message.id);
  const source = sources.find(holdsMessage);
  const at = source?.messages.findIndex(({ id }) => id === message.id) ?? 0;
  const kept = source?.messages.slice(0, at) ?? [];
  return {
    kept,
    window:
      kept.length > 0
        ? windowOf(source?.window ?? {}, true)
        : windowOf({ messageStart: position, hasMoreBefore: position > 0 }, true),
  };
}

/**
 * Asks again from an earlier prompt on. The main process cuts the transcript there, and keeps what
 * it cuts as an earlier version of the prompt.
 */
export function createRegeneration({ store, runtime: { transcripts } }: MessageSliceOptions) {
  /**
   * Puts the stored transcript back on screen, whatever has become of it. Answers whether the prompt
   * stands there.
   */
  async function showStored(sessionId: string, promptId: string): Promise<boolean> {
    const before = transcripts.known(sessionId);
    const { session } = await api.getSession(sessionId, LATEST_PAGE);
    if (!session) return false;
    if (transcripts.known(sessionId) === before) {
      transcripts.replace(sessionId, session.messages, windowOf(session, true));
    }
    return session.messages.some(({ id }) => id === promptId);
  }

  /** A page that was read before the cut has brought back what the new prompt took the place of. */
  function dropReplaced(sessionId: string, kept: TranscriptMessage[], promptId: string): void {
    const messages = transcripts.known(sessionId) ?? [];
    const from = messages.findIndex(({ id }) => id === kept.at(-1)?.id) + 1;
    const to = messages.findIndex(({ id }) => id === promptId);
    if (to > from) transcripts.replace(sessionId, messages.toSpliced(from, to - from));
  }

  const sayBusy = () => store.get().showToast(translator.t('errors.AGENT_BUSY'));

  async function sendAgain(
    found: FoundMessage,
    text: string,
    attachments: MessageAttachment[],
  ): Promise<boolean> {
    const { sessionId } = found;
    const prompt: TranscriptMessage = {
      ...optimisticUserMessage(crypto.randomUUID(), text),
      ...(attachments.length > 0 && { attachments }),
    };
    const { kept, window } = partBefore(found);
    const before = {
      messages: transcripts.known(sessionId) ?? [],
      window: store.get().sessionHistory[sessionId],
    };
    transcripts.replace(sessionId, [...kept, prompt], window, (state) => ({
      ...withTurnBegun(state, sessionId),
      transcriptViews: withoutRecordKey(state.transcriptViews, sessionId),
      error: null,
      errorCode: null,
      errorRetriable: null,
    }));
    try {
      await api.prompt({
        sessionId,
        content: text,
        messageId: prompt.id,
        viewingSessionId: viewingSessionIdForPrompt(store.get(), sessionId),
        attachments: promptAttachmentsFromMessage(attachments),
        truncateFromMessageId: found.message.id,
        ...(found.message.interrupts && { interrupts: true }),
      });
      dropReplaced(sessionId, kept, prompt.id);
      return true;
    } catch (error) {
      const { code, message } = messageErrorFromUnknown(error);
      if (code === ErrorCodes.AGENT_BUSY) {
        // A queued prompt was faster: the transcript comes back, with that prompt behind it.
        const isNew = ({ id }: TranscriptMessage) =>
          id !== prompt.id && !before.messages.some((known) => known.id === id);
        const since = (transcripts.known(sessionId) ?? []).filter(isNew);
        transcripts.replace(sessionId, [...before.messages, ...since], before.window);
        sayBusy();
        return false;
      }
      const isStored = await showStored(sessionId, prompt.id).catch(() => false);
      const isStopped = code === ErrorCodes.TURN_ABORTED;
      const isKnown = isStopped || isAccountGateError(error);
      store.set((state) => ({
        ...(isStopped
          ? withRunning(state, sessionId, false)
          : withTurnFailed(state, sessionId, code)),
        ...(state.activeSessionId === sessionId && {
          error: isKnown ? null : message,
          errorCode: isKnown ? null : code,
        }),
      }));
      // The agent may have been lost after that: what was rewritten is in its place.
      return isStored;
    }
  }

  /** Whether the user may ask now, and is still where the question was. */
  async function mayAsk(): Promise<boolean> {
    const before = store.get();
    const { activeSessionId: sessionId } = before;
    const isHere = ({ activeSessionId }: AppStore) => activeSessionId === sessionId;
    if (!sessionId || !(await ensureChatAccess())) return false;
    await store.get().settleDeletion(sessionId);
    if (!isHere(store.get())) return false;
    // A prompt of the queue that was answered meanwhile must not be cut off with the old answer.
    const isOvertaken = hasTurnBegun(before, store.get(), sessionId);
    if (isOvertaken) sayBusy();
    return !isOvertaken;
  }

  const isFree = ({ state, sessionId }: FoundMessage) =>
    isSettledView(state, store.get()) && !isPendingProposal(store.get().pendingPlans[sessionId]);

  const editUserMessage: MessageActions['editUserMessage'] = async (id, text, attachments) => {
    if (!(await mayAsk())) return false;
    const found = await findEditableUserMessage(store, id);
    if (!found || !isFree(found)) return false;
    const files = attachments ?? found.message.attachments ?? [];
    const content = text.trim();
    return content || files.length > 0 ? sendAgain(found, content, files) : false;
  };

  /** Asks again what was asked, in full, however much of it is on screen. */
  async function retryPrompt(id: string, find = findEditableUserMessage): Promise<void> {
    if (!(await mayAsk())) return;
    const found = await find(store, id);
    if (!found || !isFree(found)) return;
    const { content, attachments = [] } = found.message;
    await sendAgain(found, content, attachments);
  }

  return {
    editUserMessage,
    retryPrompt,
    async retryLastPrompt() {
      const prompt = store.get().messages.findLast(isPrompt);
      if (prompt) await retryPrompt(prompt.id, findUserMessage);
    },
  };
}
