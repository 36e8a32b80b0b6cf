import type { SessionWindow, SessionWindowRequest, TranscriptMessage } from '#shared/chat';
import { readFullSessionHistory } from '#shared/sessions';
import { keepKnown } from '../same-data.ts';
import type { AppState, SessionHistoryWindow } from '../state.ts';
import type { StoreAccess } from '../store-access.ts';
import { refreshRetainedTranscript } from './retained.ts';
import {
  dedupeMessages,
  isHistoryWithheld,
  mergeTranscripts,
  removeMessage,
  upsertMessage,
} from './transcripts.ts';

const TRANSCRIPT_CACHE_LIMIT = 20;

/** The window of a transcript that is loaded whole. */
export const EMPTY_HISTORY_WINDOW: SessionHistoryWindow = { messageStart: 0, hasMoreBefore: false };

/** What is read of a session that is about to be shown. */
export const LATEST_PAGE = { messageLimit: 100, contentLimit: 64 * 1024 } as const;

type PageOptions = Omit<SessionWindowRequest, 'id'>;

export interface SessionDetail {
  session?: SessionWindow | null;
}

/** Transcripts that are not on screen, as events and reads keep them. */
export interface TranscriptCache {
  /** By session, the latest last; at most 20. */
  readonly sessionTranscriptCache: Map<string, TranscriptMessage[]>;
  readonly sessionHistoryCache: Map<string, SessionHistoryWindow>;
  /** Sessions of which the page knows messages that may not be stored yet. */
  readonly liveSessionTranscripts: Set<string>;
  /** Makes it the latest. Without a window, the one that is known stays. */
  cacheSessionTranscript(
    sessionId: string,
    messages: TranscriptMessage[],
    window?: SessionHistoryWindow,
  ): void;
  /** Reads a page. The newest page is read once at a time, and goes into the cache. */
  loadSessionDetail(sessionId: string, options?: PageOptions): Promise<SessionDetail>;
  /** Reads all of a transcript; nothing for an unknown session. */
  loadFullSessionMessages(
    sessionId: string,
    cache?: boolean,
  ): Promise<TranscriptMessage[] | undefined>;
  /** Follows the store after each of its changes. */
  syncTranscriptProjection(next: AppState, previous: AppState): void;
  /**
   * Changes a transcript by what the agent or the user does, on screen or off it. A transcript that
   * the page does not know is left for its next read.
   */
  changeTranscript(
    sessionId: string,
    change: (messages: TranscriptMessage[]) => TranscriptMessage[],
  ): void;
  insertOptimisticUserMessage(sessionId: string, message: TranscriptMessage): void;
  /** Takes out that very object: a copy that was stored meanwhile stays. */
  retractOptimisticUserMessage(sessionId: string, message: TranscriptMessage): void;
  /** The transcript as far as the page knows it. */
  knownTranscript(sessionId: string, state: AppState): TranscriptMessage[] | undefined;
}

/** The window that a page covers. */
export function windowOf(
  { messageStart, hasMoreBefore }: Partial<SessionWindow>,
  contentLimited: boolean,
): SessionHistoryWindow {
  return {
    messageStart: messageStart ?? 0,
    hasMoreBefore: hasMoreBefore === true,
    ...(contentLimited && { contentLimited }),
  };
}

/** The same once the page has joined a transcript of which earlier messages were known. */
export function joinedWindow(
  page: SessionWindow,
  transcript: readonly TranscriptMessage[],
  contentLimited: boolean,
): SessionHistoryWindow {
  const window = windowOf(page, contentLimited);
  const earlier = transcript.findIndex(({ id }) => id === page.messages?.[0]?.id);
  if (earlier <= 0) return window;
  const messageStart = Math.max(0, window.messageStart - earlier);
  return { ...window, messageStart, hasMoreBefore: messageStart > 0 };
}

export interface TranscriptCacheOptions {
  store: StoreAccess;
  getSession(sessionId: string, options?: PageOptions): Promise<SessionDetail>;
}

export function createTranscriptCache({
  store,
  getSession,
}: TranscriptCacheOptions): TranscriptCache {
  const transcripts = new Map<string, TranscriptMessage[]>();
  const windows = new Map<string, SessionHistoryWindow>();
  const live = new Set<string>();
  const loads = new Map<string, Promise<SessionDetail>>();

  const cacheSessionTranscript: TranscriptCache['cacheSessionTranscript'] = (
    sessionId,
    messages,
    window,
  ) => {
    transcripts.delete(sessionId);
    transcripts.set(sessionId, dedupeMessages(messages));
    if (window) windows.set(sessionId, window);
    for (const oldest of transcripts.keys()) {
      if (transcripts.size <= TRANSCRIPT_CACHE_LIMIT) break;
      transcripts.delete(oldest);
      windows.delete(oldest);
      live.delete(oldest);
    }
  };

  const offScreen = (sessionId: string, state: AppState) =>
    transcripts.get(sessionId) ?? state.retainedTranscripts[sessionId];

  const knownTranscript = (sessionId: string, state: AppState) =>
    state.activeSessionId === sessionId ? state.messages : offScreen(sessionId, state);

  /** Answers the page with the objects of the messages that are known. */
  const cacheLatestPage = (
    sessionId: string,
    page: SessionWindow,
    contentLimited: boolean,
  ): SessionWindow => {
    const state = store.get();
    const existing = offScreen(sessionId, state);
    const isLive = live.has(sessionId) || state.runningSessions[sessionId];
    const messages = keepKnown(page.messages ?? [], existing);
    const transcript = isLive && existing ? mergeTranscripts(messages, existing) : messages;
    if (transcript.length > 0 || !isHistoryWithheld(page)) {
      cacheSessionTranscript(sessionId, transcript, joinedWindow(page, transcript, contentLimited));
    }
    return { ...page, messages };
  };

  const changeTranscript: TranscriptCache['changeTranscript'] = (sessionId, change) => {
    const state = store.get();
    const before = knownTranscript(sessionId, state);
    if (!before) return;
    const messages = change(before);
    if (messages === before) return;
    live.add(sessionId);
    if (state.activeSessionId === sessionId) {
      store.set({ messages, ...refreshRetainedTranscript(state, sessionId, messages) });
    } else {
      const window = windows.get(sessionId) ?? state.sessionHistory[sessionId];
      cacheSessionTranscript(sessionId, messages, window);
    }
  };

  return {
    sessionTranscriptCache: transcripts,
    sessionHistoryCache: windows,
    liveSessionTranscripts: live,
    cacheSessionTranscript,
    loadSessionDetail(sessionId, options = {}) {
      const isLatest = options.messageBefore === undefined && options.messageAround === undefined;
      if (!isLatest) return getSession(sessionId, options);
      const underWay = loads.get(sessionId);
      if (underWay) return underWay;
      const load = getSession(sessionId, options)
        .then((detail) => {
          const { session } = detail;
          const contentLimited = options.contentLimit !== undefined;
          return session
            ? { ...detail, session: cacheLatestPage(sessionId, session, contentLimited) }
            : detail;
        })
        .finally(() => {
          if (loads.get(sessionId) === load) loads.delete(sessionId);
        });
      loads.set(sessionId, load);
      return load;
    },
    async loadFullSessionMessages(sessionId, cache = true) {
      const history = await readFullSessionHistory(sessionId, getSession);
      if (!history) return undefined;
      const messages = keepKnown(history.messages, offScreen(sessionId, store.get()));
      if (cache) cacheSessionTranscript(sessionId, messages, EMPTY_HISTORY_WINDOW);
      return messages;
    },
    syncTranscriptProjection(next, previous) {
      const { activeSessionId: id, messages } = next;
      if (!id || (messages === previous.messages && id === previous.activeSessionId)) return;
      if (next.runningSessions[id] || previous.runningSessions[id]) live.add(id);
      cacheSessionTranscript(id, messages, next.sessionHistory[id]);
      // Whoever writes the messages alone leaves this to be done.
      const { retainedTranscripts } = refreshRetainedTranscript(next, id, messages);
      if (retainedTranscripts !== next.retainedTranscripts) store.set({ retainedTranscripts });
    },
    changeTranscript,
    insertOptimisticUserMessage(sessionId, message) {
      changeTranscript(sessionId, (messages) => upsertMessage(messages, message));
    },
    retractOptimisticUserMessage(sessionId, message) {
      changeTranscript(sessionId, (messages) =>
        messages.includes(message) ? removeMessage(messages, message.id) : messages,
      );
    },
    knownTranscript,
  };
}
