import type { SessionWindow, SessionWindowRequest, TranscriptMessage } from '#shared/chat';
import { ErrorCodes } from '#shared/errors';
import { readFullSessionHistory } from '#shared/sessions';
import { withRecordKey } from '../keyed.ts';
import { isSessionRunning } from '../rules/running.ts';
import { keepKnown } from '../same-data.ts';
import { SessionMap, type SessionMaps } from '../session-maps.ts';
import { withoutSession } from '../session-state.ts';
import type { AppState, SessionHistoryWindow } from '../state.ts';
import type { AppStore, StateChange } from '../store-access.ts';
import { EMPTY_HISTORY_WINDOW, joinedWindow, withKnownTexts } from './history-window.ts';
import {
  containsAllMessages,
  dedupeMessages,
  isHistoryWithheld,
  mergeTranscripts,
  removeMessage,
  upsertMessage,
} from './message-lists.ts';
import {
  emptyRetainedTranscripts,
  refreshRetainedTranscript,
  retainTranscript,
} from './retained.ts';

const TRANSCRIPT_CACHE_LIMIT = 20;

type PageOptions = Omit<SessionWindowRequest, 'id'>;

export interface SessionDetail {
  session?: SessionWindow | null;
}

/**
 * Changes to the rest of the store in the same moment, so that no screen shows one without the
 * other.
 */
type Alongside = (state: AppStore) => StateChange;
type ChangeMessages = (messages: TranscriptMessage[]) => TranscriptMessage[];

/**
 * The transcripts that the page knows, on screen and off it. Nobody else writes them, nor which one
 * is on screen; everybody may read the state.
 */
export interface Transcripts {
  /** The transcript as far as the page knows it. */
  known(sessionId: string): TranscriptMessage[] | undefined;
  /** Puts one in the place of what was known. Without a window, it covers what that covered. */
  replace(
    sessionId: string,
    messages: TranscriptMessage[],
    window?: SessionHistoryWindow,
    alongside?: Alongside,
  ): void;
  /**
   * Changes a transcript by what the agent or the user does. While the transcript is read for the
   * first time, the change waits for it; one that is not being read is left for its next read.
   */
  change(sessionId: string, change: ChangeMessages): void;
  /** Changes one message, also where the user has left the latest ones to read it. */
  changeMessage(
    sessionId: string,
    messageId: string,
    change: (message: TranscriptMessage) => TranscriptMessage,
  ): void;
  insertOptimisticUserMessage(sessionId: string, message: TranscriptMessage): void;
  /** Takes out that very object: a copy that was stored meanwhile stays. */
  retractOptimisticUserMessage(sessionId: string, message: TranscriptMessage): void;

  /** Puts what is known of a session on screen. */
  show(sessionId: string, alongside?: Alongside): void;
  /**
   * Puts a session on screen with a page that was just read. Answers the messages that it then
   * shows.
   */
  showPage(
    sessionId: string,
    page: SessionWindow | undefined,
    alongside?: Alongside,
  ): TranscriptMessage[];
  /** Leaves the screen to a draft. */
  clearScreen(alongside?: Alongside): void;
  /** Forgets all that is kept of a session. One that is on screen leaves it to a draft. */
  forget(sessionId: string, alongside?: Alongside): void;

  /** Reads a page. The newest page is read once at a time, and is known from then on. */
  loadSessionDetail(sessionId: string, options?: PageOptions): Promise<SessionDetail>;
  /** Reads all of a transcript, and leaves it to the caller; nothing for an unknown session. */
  loadFullSessionMessages(sessionId: string): Promise<TranscriptMessage[] | undefined>;
}

export interface TranscriptsOptions {
  store: {
    get(): AppStore;
    set(update: (state: AppStore) => Partial<AppState>): void;
  };
  sessionMaps: SessionMaps;
  getSession(sessionId: string, options?: PageOptions): Promise<SessionDetail>;
}

interface Known {
  messages: TranscriptMessage[];
  window: SessionHistoryWindow;
}

/** What went wrong in one chat is told there only; that the programs don't fit, everywhere. */
const withoutChatError = ({ errorCode }: AppState): StateChange =>
  errorCode === ErrorCodes.PROTOCOL_MISMATCH
    ? {}
    : { error: null, errorCode: null, errorRetriable: null };

export function createTranscripts(options: TranscriptsOptions): Transcripts {
  const { store, sessionMaps, getSession } = options;
  /** The latest last. What is on screen counts as the state has it. */
  const sessionTranscriptCache = new SessionMap<Known>(sessionMaps);
  /** Sessions of which the page may know messages that are not stored yet. */
  const liveSessionTranscripts = new SessionMap<true>(sessionMaps);
  const loads = new SessionMap<Promise<SessionDetail>>(sessionMaps);
  /** How often each was replaced: a page that was on its way then may hold what is gone. */
  const replacements = new SessionMap<number>(sessionMaps);
  /** Changes to transcripts that are being read. The answer may not have them yet. */
  const awaiting = new SessionMap<ChangeMessages[]>(sessionMaps);

  const isShown = (sessionId: string) => store.get().activeSessionId === sessionId;
  const isLive = (sessionId: string) =>
    liveSessionTranscripts.has(sessionId) || isSessionRunning(store.get(), sessionId);

  const known = (sessionId: string) =>
    isShown(sessionId)
      ? store.get().messages
      : (sessionTranscriptCache.get(sessionId)?.messages ??
        store.get().retainedTranscripts[sessionId]);

  const windowKnown = (sessionId: string) =>
    (isShown(sessionId) ? undefined : sessionTranscriptCache.get(sessionId)?.window) ??
    store.get().sessionHistory[sessionId] ??
    EMPTY_HISTORY_WINDOW;

  const cacheSessionTranscript = (sessionId: string, transcript: Known) => {
    sessionTranscriptCache.delete(sessionId);
    sessionTranscriptCache.set(sessionId, transcript);
    for (const oldest of sessionTranscriptCache.keys()) {
      if (sessionTranscriptCache.size <= TRANSCRIPT_CACHE_LIMIT) break;
      sessionTranscriptCache.delete(oldest);
      liveSessionTranscripts.delete(oldest);
    }
  };

  const keepShown = () => {
    const { activeSessionId, messages } = store.get();
    if (activeSessionId) {
      cacheSessionTranscript(activeSessionId, { messages, window: windowKnown(activeSessionId) });
    }
  };

  const write = (sessionId: string, { messages, window }: Known, alongside?: Alongside) => {
    cacheSessionTranscript(sessionId, { messages, window });
    store.set((state) => {
      if (state.activeSessionId !== sessionId) return alongside?.(state) ?? state;
      return {
        ...alongside?.(state),
        messages,
        sessionHistory: withRecordKey(state.sessionHistory, sessionId, window),
        ...refreshRetainedTranscript(state, sessionId, messages),
      };
    });
  };

  const change: Transcripts['change'] = (sessionId, changeMessages) => {
    const before = known(sessionId);
    if (!before) {
      awaiting.get(sessionId)?.push(changeMessages);
      return;
    }
    const messages = changeMessages(before);
    if (messages === before) return;
    liveSessionTranscripts.set(sessionId, true);
    write(sessionId, { messages, window: windowKnown(sessionId) });
  };

  const show = (sessionId: string, { messages, window }: Known, alongside?: Alongside) => {
    keepShown();
    cacheSessionTranscript(sessionId, { messages, window });
    if (isSessionRunning(store.get(), sessionId)) liveSessionTranscripts.set(sessionId, true);
    store.set((state) => ({
      ...(state.activeSessionId !== sessionId && withoutChatError(state)),
      ...alongside?.(state),
      ...retainTranscript(state, sessionId, messages),
      activeSessionId: sessionId,
      messages,
      sessionHistory: withRecordKey(state.sessionHistory, sessionId, window),
    }));
  };

  /** Answers the page with the objects of the messages that are known. */
  const learn = (sessionId: string, page: SessionWindow, contentLimited: boolean) => {
    const before = known(sessionId);
    const read = page.messages ?? [];
    const loaded = keepKnown(contentLimited ? withKnownTexts(read, before) : read, before);
    const messages = before && isLive(sessionId) ? mergeTranscripts(loaded, before) : loaded;
    // The transcript on screen is left alone here: the caller shows the page.
    if (!isShown(sessionId) && (messages.length > 0 || !isHistoryWithheld(page))) {
      cacheSessionTranscript(sessionId, {
        messages,
        window: joinedWindow(page, messages, contentLimited),
      });
      for (const changeMessages of awaiting.get(sessionId) ?? []) change(sessionId, changeMessages);
    }
    return { ...page, messages: loaded };
  };

  const readLatest = async (sessionId: string, request: PageOptions): Promise<SessionDetail> => {
    const before = replacements.get(sessionId);
    const detail = await getSession(sessionId, request);
    return replacements.get(sessionId) === before ? detail : readLatest(sessionId, request);
  };

  return {
    known,
    replace(sessionId, messages, window = windowKnown(sessionId), alongside) {
      replacements.set(sessionId, (replacements.get(sessionId) ?? 0) + 1);
      write(sessionId, { messages: dedupeMessages(messages), window }, alongside);
      // Until a turn goes on from it, this transcript equals that of host-core.
      if (isSessionRunning(store.get(), sessionId)) liveSessionTranscripts.set(sessionId, true);
      else liveSessionTranscripts.delete(sessionId);
    },
    change,
    changeMessage(sessionId, messageId, changeOne) {
      const withChange: ChangeMessages = (messages) => {
        const position = messages.findIndex(({ id }) => id === messageId);
        const message = messages[position];
        return message ? messages.with(position, changeOne(message)) : messages;
      };
      change(sessionId, withChange);
      store.set((state) => {
        const { [sessionId]: view, ...others } = state.transcriptViews;
        if (!view) return state;
        const messages = withChange(view.messages);
        // A page that is on its way to the view belongs to what it was.
        const changed = { ...view, messages, loading: null };
        return messages === view.messages
          ? state
          : { transcriptViews: { ...others, [sessionId]: changed } };
      });
    },
    insertOptimisticUserMessage(sessionId, message) {
      change(sessionId, (messages) => upsertMessage(messages, message));
    },
    retractOptimisticUserMessage(sessionId, message) {
      change(sessionId, (messages) =>
        messages.includes(message) ? removeMessage(messages, message.id) : messages,
      );
    },

    show(sessionId, alongside) {
      const messages = known(sessionId) ?? [];
      show(sessionId, { messages, window: windowKnown(sessionId) }, alongside);
    },
    showPage(sessionId, page, alongside) {
      const told = isLive(sessionId) ? known(sessionId) : undefined;
      const loaded = page?.messages ?? [];
      const messages = told ? mergeTranscripts(loaded, told) : loaded;
      const window = page ? joinedWindow(page, messages, true) : EMPTY_HISTORY_WINDOW;
      show(sessionId, { messages, window }, alongside);
      if (!isSessionRunning(store.get(), sessionId) && containsAllMessages(loaded, told)) {
        liveSessionTranscripts.delete(sessionId);
      }
      return messages;
    },
    clearScreen(alongside) {
      keepShown();
      store.set((state) => ({
        ...(state.activeSessionId && withoutChatError(state)),
        ...alongside?.(state),
        ...emptyRetainedTranscripts(),
        activeSessionId: undefined,
        messages: [],
      }));
    },
    forget(sessionId, alongside) {
      sessionMaps.forget(sessionId);
      store.set((state) => {
        const changed = alongside?.(state);
        return {
          ...changed,
          ...withoutSession({ ...state, ...changed }, sessionId),
          retainedSessionIds: state.retainedSessionIds.filter((id) => id !== sessionId),
          ...(state.activeSessionId === sessionId && {
            ...emptyRetainedTranscripts(),
            activeSessionId: undefined,
            messages: [],
          }),
        };
      });
    },

    loadSessionDetail(sessionId, request = {}) {
      const isLatest = request.messageBefore === undefined && request.messageAround === undefined;
      if (!isLatest) return getSession(sessionId, request);
      const underWay = loads.get(sessionId);
      if (underWay) return underWay;
      if (!known(sessionId)) awaiting.set(sessionId, []);
      const load = readLatest(sessionId, request)
        .then((detail) => {
          const { session } = detail;
          const contentLimited = request.contentLimit !== undefined;
          return session
            ? { ...detail, session: learn(sessionId, session, contentLimited) }
            : detail;
        })
        .finally(() => {
          if (loads.get(sessionId) !== load) return;
          loads.delete(sessionId);
          awaiting.delete(sessionId);
        });
      loads.set(sessionId, load);
      return load;
    },
    async loadFullSessionMessages(sessionId) {
      const history = await readFullSessionHistory(sessionId, getSession);
      return history && keepKnown(history.messages, known(sessionId));
    },
  };
}
