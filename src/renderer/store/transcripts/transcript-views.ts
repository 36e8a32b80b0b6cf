/*
 * Keeps a view of its own for a session whose user has paged through it or gone to one message,
 * while the live transcript goes on elsewhere in the state. An action first puts a loading view
 * into `transcriptViews`, then reads a page, and writes the outcome only if that very object is
 * still there. Reconciling removes views that no longer fit their session, and drawing joins the
 * remaining ones with the live messages. A session without an entry shows its latest messages.
 */
import { api } from '#renderer/foundation';
import type { SessionWindow, TranscriptMessage } from '#shared/chat';
import { showFailure } from '../failures.ts';
import { withoutRecordKey } from '../keyed.ts';
import { isSessionRunning } from '../rules/running.ts';
import type { AppState, TranscriptView } from '../state.ts';
import type { StoreAccess } from '../store-access.ts';
import { EMPTY_HISTORY_WINDOW, LATEST_PAGE } from './history-window.ts';
import { dedupeMessages, mergeTranscripts } from './message-lists.ts';
import type { TranscriptNavigationActions } from './transcript-actions.ts';

/** A page of what lies around a message that was searched for. */
const FOCUSED_PAGE = { ...LATEST_PAGE, messageLimit: 60 };

export interface TranscriptNavigation {
  actions: TranscriptNavigationActions;
  /** After every change of the store: closes the views that no longer fit. */
  reconcile(next: AppState, previous: AppState): void;
}

/** The user's current view of a session, as a view of its own. */
function currentView(state: AppState, sessionId: string): TranscriptView {
  const view = state.transcriptViews[sessionId];
  if (view) return view;
  const isActive = state.activeSessionId === sessionId;
  const { messageStart, hasMoreBefore } = state.sessionHistory[sessionId] ?? EMPTY_HISTORY_WINDOW;
  return {
    messages: isActive ? state.messages : (state.retainedTranscripts[sessionId] ?? []),
    messageStart,
    hasMoreBefore,
    hasMoreAfter: false,
    focus: null,
    loading: null,
  };
}

function mergeTranscriptPage(
  view: TranscriptView,
  page: SessionWindow,
  direction: 'before' | 'after',
): TranscriptView {
  const isBefore = direction === 'before';
  // For an id that both lists hold, the first position and the last object win: paging back keeps
  // the view's copy, paging on takes the page's.
  const joined = dedupeMessages(
    isBefore ? [...page.messages, ...view.messages] : [...view.messages, ...page.messages],
  );
  // The focused message keeps its object even when a later page brings another copy.
  const focused = view.messages.find(({ id }) => id === view.focus?.messageId);
  // The bounds only widen: a view of 100 to 160 joined with a page of 40 to 100 covers 40 to 160.
  // Only the flag on the side that was read is renewed.
  return {
    ...view,
    messages: focused
      ? joined.map((message) => (message.id === focused.id ? focused : message))
      : joined,
    messageStart: Math.min(view.messageStart, page.messageStart ?? 0),
    messageEnd: Math.max(view.messageEnd ?? 0, page.messageEnd ?? 0),
    hasMoreBefore: isBefore ? page.hasMoreBefore === true : view.hasMoreBefore,
    hasMoreAfter: isBefore ? view.hasMoreAfter : page.hasMoreAfter === true,
    loading: null,
  };
}

/** Whether messages were deleted or rewritten, rather than added or read on. */
function isRewritten(next: readonly TranscriptMessage[], previous: readonly TranscriptMessage[]) {
  const byId = new Map(next.map((message) => [message.id, message]));
  // Text that grew from "Hel" to "Hello" is no rewrite; a missing id, a different beginning or
  // another revision is. Messages found only in `next` don't count.
  return previous.some((message) => {
    const now = byId.get(message.id);
    const isReadOn = now?.content.startsWith(message.content);
    return !isReadOn || now?.activeRevision !== message.activeRevision;
  });
}

/** Whether a view still shows what belongs to its session. */
function stillFits(
  view: TranscriptView,
  sessionId: string,
  next: AppState,
  previous: AppState,
): boolean {
  if (!next.retainedSessionIds.includes(sessionId)) return false;
  // A run that has just begun closes a focused view, or one still on its way to its target. A view
  // that was merely paged stays.
  const hasBegun = next.runningSessions[sessionId] && !previous.runningSessions[sessionId];
  if (hasBegun && (view.focus || view.loading === 'target')) return false;
  // Lists are compared only if the session was on screen and idle both before and after; otherwise
  // a switch of session would look like a rewrite.
  const isIdleOnScreen = [next, previous].every(
    (state) => state.activeSessionId === sessionId && !isSessionRunning(state),
  );
  return !(
    isIdleOnScreen &&
    next.messages !== previous.messages &&
    isRewritten(next.messages, previous.messages)
  );
}

/**
 * Leads the user away from a session's latest messages and back. Whatever is loaded belongs to the
 * view that was on screen when it was asked for, and is dropped when that view has gone.
 */
export function createTranscriptNavigation(store: StoreAccess): TranscriptNavigation {
  let requestCount = 0;

  const viewOf = (sessionId: string) => store.get().transcriptViews[sessionId];
  const show = (sessionId: string, view: TranscriptView | undefined) =>
    store.set((state) => {
      const { transcriptViews } = state;
      if (view) return { transcriptViews: { ...transcriptViews, [sessionId]: view } };
      const others = withoutRecordKey(transcriptViews, sessionId);
      return others === transcriptViews ? state : { transcriptViews: others };
    });

  /**
   * Shows what is there while `load` gets the next view; nothing stands for the latest messages.
   * A failure leaves all as it was.
   */
  async function loadView(
    sessionId: string,
    loading: TranscriptView,
    load: () => Promise<TranscriptView | undefined>,
  ): Promise<void> {
    const before = viewOf(sessionId);
    // The loading view's identity serves as the ticket: once a newer request, a return to the
    // latest messages or a reconcile has replaced or removed it, the answer is dropped.
    const isAwaited = () => viewOf(sessionId) === loading;
    show(sessionId, loading);
    try {
      const view = await load();
      if (isAwaited()) show(sessionId, view);
    } catch (error) {
      if (!isAwaited()) return;
      // Without an earlier view the entry goes away again. `loading` is cleared because `before`
      // may have been waiting for a request that this one displaced, whose answer will not be
      // taken.
      show(sessionId, before && { ...before, loading: null });
      if (store.get().activeSessionId === sessionId) showFailure(store, error);
    }
  }

  const actions: TranscriptNavigationActions = {
    returnToLatestTranscript: (sessionId) => show(sessionId, undefined),

    async navigateTranscript({ sessionId, messageId, query }) {
      if (store.get().activeSessionId !== sessionId) return;
      // A new number tells apart two visits to the same message.
      requestCount += 1;
      const focus = { sessionId, messageId, ...(query && { query }), requestId: requestCount };
      const view = currentView(store.get(), sessionId);
      await loadView(sessionId, { ...view, loading: 'target' }, async () => {
        const options = { ...FOCUSED_PAGE, messageAround: messageId };
        const { session } = await api.getSession(sessionId, options);
        // The user has gone to another session meanwhile: answering nothing removes the loading
        // view.
        if (store.get().activeSessionId !== sessionId) return undefined;
        const message = session?.messages.find(({ id }) => id === messageId);
        if (!session || !message) {
          throw new Error('Message no longer exists in this conversation.');
        }
        // The parent travels beside the page, which need not contain it; `transcriptViewMessages`
        // puts it among the messages.
        const parentMessage = session.navigationParent;
        if (message.parentToolCallId && !parentMessage) {
          throw new Error('The task for this message no longer exists in this conversation.');
        }
        return {
          messages: session.messages,
          messageStart: session.messageStart ?? 0,
          messageEnd: session.messageEnd,
          hasMoreBefore: session.hasMoreBefore === true,
          hasMoreAfter: session.hasMoreAfter === true,
          ...(parentMessage && { parentMessage }),
          focus,
          loading: null,
        };
      });
    },

    async loadTranscriptPage(sessionId, direction) {
      const view = currentView(store.get(), sessionId);
      const hasMore = direction === 'before' ? view.hasMoreBefore : view.hasMoreAfter;
      if (view.loading || !hasMore) return;
      const { messageLimit, contentLimit } = view.focus ? FOCUSED_PAGE : LATEST_PAGE;
      // A request names only the upper end of its page, so reading on asks for an end one page
      // further: from 160 with a limit of 60, that is 220.
      const messageBefore =
        direction === 'before' ? view.messageStart : (view.messageEnd ?? 0) + messageLimit;
      await loadView(sessionId, { ...view, loading: direction }, async () => {
        const options = { messageBefore, messageLimit, contentLimit };
        const { session } = await api.getSession(sessionId, options);
        if (!session) throw new Error('Conversation no longer exists.');
        // `view` dates from before the read; `loadView` drops this result if the entry was
        // replaced since.
        return mergeTranscriptPage(view, session, direction);
      });
    },
  };

  return {
    actions,
    reconcile(next, previous) {
      const views = Object.entries(next.transcriptViews);
      const fitting = views.filter(([id, view]) => stillFits(view, id, next, previous));
      // Setting the store only when a view closes keeps this from calling itself forth without
      // end.
      if (fitting.length < views.length) {
        store.set({ transcriptViews: Object.fromEntries(fitting) });
      }
    },
  };
}

/** The messages to draw for a session: the latest ones, or those that the user went to. */
export function transcriptViewMessages(
  liveMessages: TranscriptMessage[],
  view: TranscriptView | undefined,
): TranscriptMessage[] {
  if (!view) return liveMessages;
  let { messages } = view;
  if (!view.focus) {
    // A paged view takes in the live messages, and their copy wins for a shared id, so a running
    // reply keeps growing in it. A focused view shows its own page alone.
    const live = new Map(liveMessages.map((message) => [message.id, message]));
    messages = mergeTranscripts(messages, liveMessages).map(
      (message) => live.get(message.id) ?? message,
    );
  }
  const { parentMessage: parent } = view;
  if (!parent) return messages;
  // The parent replaces its copy in the list, or heads the list if it has none there.
  const at = messages.findIndex(({ id }) => id === parent.id);
  return at < 0 ? [parent, ...messages] : messages.with(at, parent);
}
