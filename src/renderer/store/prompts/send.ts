import { api, translator } from '#renderer/foundation';
import type { QueueSummary } from '#shared/chat';
import { ErrorCodes, messageOf } from '#shared/errors';
import { isDefaultSessionTitle } from '#shared/sessions';
import { isAccountGateError } from '../account/account.ts';
import { promptGoesTo, type SentPrompt } from '../drafts/sent-prompts.ts';
import {
  assistantErrorMessage,
  isSendFailure,
  messageErrorFromUnknown,
  sendFailureMessage,
} from '../rules/message-errors.ts';
import { isPendingProposal } from '../rules/proposals.ts';
import { withRunning, withTurnBegun, withTurnFailed } from '../rules/running.ts';
import { findSession, withTitle } from '../rules/session-rows.ts';
import { newSessionScopeKey } from '../rules/session-scope.ts';
import type { SessionRuntime } from '../session-runtime.ts';
import type { NewTask, SessionPersistence } from '../sessions/persistence.ts';
import { promptFallbackSessionTitle, untitledTaskTitle } from '../sessions/titles.ts';
import type { AppState } from '../state.ts';
import type { StoreAccess } from '../store-access.ts';
import { optimisticUserMessage, promptAttachmentsFromDraft } from './attachments.ts';
import { ensureChatAccess } from './chat-access.ts';

const NO_ERROR = { error: null, errorCode: null, errorRetriable: null } as const;

/** The session that the user looks at, when it is this one. */
export function viewingSessionIdForPrompt(
  { page, activeSessionId }: Pick<AppState, 'page' | 'activeSessionId'>,
  sessionId: string,
): string | undefined {
  return page === 'chat' && activeSessionId === sessionId ? sessionId : undefined;
}

/**
 * Whether a prompt has arrived in its session. `undefined` where sending it has failed, and it may
 * be there all the same.
 */
export type Arrival = boolean | undefined;

/** Prompts go one after the other, in the order in which they were sent. */
interface SendingPrompt {
  content: string;
  /** Ends what shows the prompt until it has started or is queued. */
  stopWaiting(): void;
  /** The session that the prompt goes to, once that is known. */
  sessionId?: string;
  end?: Promise<unknown>;
}

export interface SendPromptOptions {
  store: StoreAccess;
  runtime: SessionRuntime;
  materializeDraftSession: SessionPersistence['materializeDraftSession'];
}

export interface SendOptions extends SendPromptOptions {
  /** Shows a prompt that goes to a session later than expected. Answers how to end that. */
  showWaiting(sessionId: string, content: string, prompt: SentPrompt): () => void;
  /** A prompt waits in the queue of its session. */
  onQueued(entry: QueueSummary): void;
  enqueue(sessionId: string, content: string, prompt: SentPrompt): Promise<Arrival>;
}

/** Sends a prompt to a session, or to the one that is made for a new task. Never fails. */
export function createSend(options: SendOptions) {
  const { store, runtime, materializeDraftSession, onQueued, showWaiting, enqueue } = options;
  /** The latest prompt on its way to each session, and from the draft, which has no id yet. */
  const underWay = new Map<string, SendingPrompt>();

  const awaitsDecision = (sessionId: string) =>
    isPendingProposal(store.get().pendingPlans[sessionId]);

  /** A session without a name is called by its first words until it gets a better one. */
  const nameByPrompt = async (sessionId: string, content: string) => {
    if (!isDefaultSessionTitle(findSession(store.get(), sessionId)?.title)) return;
    const title = promptFallbackSessionTitle(content, untitledTaskTitle());
    await api.renameSession(sessionId, title);
    store.set((now) => withTitle(now, sessionId, title));
  };

  /** The prompt may stand in the transcript all the same, with the failure as its answer. */
  const fail = (sessionId: string, error: unknown, promptId: string): Arrival => {
    const failure = messageErrorFromUnknown(error);
    // No message after these: the account dialog tells what is missing, and a stopped turn was
    // stopped by the user.
    if (isAccountGateError(error) || failure.code === ErrorCodes.TURN_ABORTED) {
      store.set((state) => ({ ...withRunning(state, sessionId, false), ...NO_ERROR }));
      return undefined;
    }
    // The session runs another turn, and its queue is full.
    if (failure.code === ErrorCodes.AGENT_BUSY) {
      store.get().showToast(translator.t('errors.AGENT_BUSY'), { variant: 'error' });
      return undefined;
    }
    store.set((state) => withTurnFailed(state, sessionId, failure.code));
    const known = runtime.transcripts.known(sessionId) ?? [];
    // The agent was lost after the prompt was stored, which is told by an event, too.
    const isStored = known.some(({ id }) => id === promptId);
    if (isStored && known.at(-1)?.error) return true;
    const told = isStored ? assistantErrorMessage(failure) : sendFailureMessage(failure);
    runtime.transcripts.change(sessionId, (messages) => [...messages, told]);
    return isStored || undefined;
  };

  const startTurn = async (
    sessionId: string,
    content: string,
    { id: messageId, fileReferences }: SentPrompt,
  ): Promise<Arrival> => {
    // Why an earlier prompt could not be sent is of no interest once the next one goes off.
    runtime.transcripts.change(sessionId, (messages) =>
      messages.some(isSendFailure) ? messages.filter((one) => !isSendFailure(one)) : messages,
    );
    const state = store.get();
    store.set((now) => ({ ...withTurnBegun(now, sessionId), ...NO_ERROR }));
    const message = optimisticUserMessage(messageId, content, fileReferences);
    runtime.transcripts.insertOptimisticUserMessage(sessionId, message);
    nameByPrompt(sessionId, content).catch(() => {});
    try {
      const { queued } = await api.prompt({
        sessionId,
        content,
        admission: 'queue',
        messageId,
        viewingSessionId: viewingSessionIdForPrompt(state, sessionId),
        attachments: promptAttachmentsFromDraft(fileReferences),
      });
      if (queued) {
        // The session looked free, but another prompt came first.
        runtime.transcripts.retractOptimisticUserMessage(sessionId, message);
        onQueued(queued);
      }
      return true;
    } catch (error) {
      runtime.transcripts.retractOptimisticUserMessage(sessionId, message);
      return fail(sessionId, error, messageId);
    }
  };

  /** Has a prompt go after those that are on their way to a session, and before all later ones. */
  const lineUp = async (sending: SendingPrompt, sessionId: string) => {
    const before = underWay.get(sessionId);
    underWay.set(sessionId, sending);
    await before?.end;
  };

  const send = async (
    sending: SendingPrompt,
    prompt: SentPrompt,
    target: string | NewTask,
  ): Promise<Arrival> => {
    const { content } = sending;
    const known = typeof target === 'string' ? target : undefined;
    // The next prompt may be written in the new task as soon as that is on screen.
    const made = typeof target === 'string' ? null : await target.session?.catch(() => null);
    if (made) await lineUp(sending, made);
    const session = findSession(store.get(), known);
    const isOurs = session?.source === 'desktop';
    // Another machine has an account of its own.
    const needsAccount = session?.source !== 'remote';
    if (needsAccount && !(await ensureChatAccess({ existingLocalSession: isOurs }))) return false;
    if (known && awaitsDecision(known)) return false;

    const sessionId = typeof target === 'string' ? target : await materializeDraftSession(target);
    if (!known) {
      promptGoesTo(prompt.id, sessionId);
      if (sessionId !== made) await lineUp(sending, sessionId);
    }
    sending.sessionId = sessionId;
    if (awaitsDecision(sessionId)) return false;
    await store.get().settleDeletion(sessionId);
    sending.stopWaiting();
    if (!store.get().runningSessions[sessionId]) return startTurn(sessionId, content, prompt);
    if (findSession(store.get(), sessionId)?.source === 'wexa-native') {
      store.get().showToast(translator.t('chat.nativeSessionBusy'));
      return false;
    }
    return enqueue(sessionId, content, prompt);
  };

  const sendSafely = async (...[sending, prompt, target]: Parameters<typeof send>) => {
    try {
      return await send(sending, prompt, target);
    } catch (error) {
      if (!isAccountGateError(error)) {
        store.get().showToast(messageOf(error), { variant: 'error' });
      }
      return false;
    } finally {
      sending.stopWaiting();
    }
  };

  return async (
    content: string,
    prompt: SentPrompt,
    given: string | NewTask | undefined,
    isFromField: boolean,
  ): Promise<Arrival> => {
    const target = given ?? store.get().activeSessionId ?? store.get().homeTask();
    const key = typeof target === 'string' ? target : newSessionScopeKey(target.projectPath);
    const before = underWay.get(key);
    // A button that sends was pressed once too often. A field is empty by then.
    if (!isFromField && before?.content === content) return false;
    const stopWaiting =
      typeof target === 'string' ? showWaiting(target, content, prompt) : () => {};
    const sending: SendingPrompt = { content, stopWaiting };
    const sent = before
      ? Promise.resolve(before.end).then(() =>
          sendSafely(sending, prompt, before.sessionId ?? target),
        )
      : sendSafely(sending, prompt, target);
    sending.end = sent;
    underWay.set(key, sending);
    const arrival = await sent;
    for (const [other, latest] of underWay) if (latest === sending) underWay.delete(other);
    return arrival;
  };
}
