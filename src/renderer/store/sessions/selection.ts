import { api, translator } from '#renderer/foundation';
import type { SessionRecord, SessionWindow, TranscriptMessage } from '#shared/chat';
import type { SessionSelectionToken } from '../navigation/navigation-tokens.ts';
import { isPendingProposal } from '../plans/proposals.ts';
import type { SessionRuntime } from '../session-runtime.ts';
import type { AppState, SessionHistoryWindow } from '../state.ts';
import type { StoreAccess } from '../store-access.ts';
import {
  EMPTY_HISTORY_WINDOW,
  joinedWindow,
  LATEST_PAGE,
} from '../transcripts/transcript-cache.ts';
import {
  containsAllMessages,
  isHistoryWithheld,
  mergeTranscripts,
} from '../transcripts/transcripts.ts';
import type { AlignProject } from './alignment.ts';
import type { SessionCreation } from './creation.ts';
import { completeModelChoice } from './models.ts';
import { withSessionShown } from './on-screen.ts';
import { findSession, withConfiguration } from './rows.ts';
import type { SessionActions } from './session-actions.ts';
import { isSessionBlank } from './session-scope.ts';

export interface SessionSelectionOptions {
  store: StoreAccess;
  runtime: SessionRuntime;
  alignProject: AlignProject;
  rememberSessionCompactions: SessionCreation['rememberSessionCompactions'];
}

export function createSessionSelection(options: SessionSelectionOptions) {
  const { store, runtime, alignProject } = options;

  const windowKnown = (sessionId: string) =>
    runtime.sessionHistoryCache.get(sessionId) ?? EMPTY_HISTORY_WINDOW;

  const isRunning = (sessionId: string) => store.get().runningSessions[sessionId] === true;

  const isBlank = (session: SessionRecord, state: AppState) =>
    isSessionBlank(session, {
      running: state.runningSessions[session.id] === true,
      liveMessageCount: runtime.knownTranscript(session.id, state)?.length ?? 0,
      submitted: runtime.submittedComposerDrafts.has(session.id),
    });

  /** Older sessions may lack a model. They go on with the one they used last, or the usual one. */
  const fillModel = async (sessionId: string, messages: readonly TranscriptMessage[]) => {
    const state = store.get();
    const session = findSession(state, sessionId);
    const isOurs = session && session.source !== 'wexa-native' && session.source !== 'remote';
    if (!isOurs || (session.providerId && session.modelId)) return;
    if (isPendingProposal(state.pendingPlans[sessionId])) return;
    const last = messages.findLast(({ providerId, modelId }) => providerId || modelId);
    const providerId = session.providerId ?? last?.providerId;
    const modelId = session.modelId ?? last?.modelId;
    const choice = completeModelChoice({ providerId, modelId }, state);
    if (!choice.providerId || !choice.modelId) return;

    const { mode, thinkingLevel } = session;
    store.set(({ sessions }) => ({
      sessions: sessions.map((other) =>
        other.id === sessionId ? withConfiguration(other, choice) : other,
      ),
    }));
    if (store.get().activeSessionId === sessionId) {
      await store.get().configureActiveSession({ mode, thinkingLevel, ...choice });
    } else {
      api.configureSession(sessionId, { mode, ...choice }).catch(() => {});
    }
  };

  /** One way to the screen. Each step looks whether the user is still on it. */
  const createWay = (selection: SessionSelectionToken, record: boolean) => {
    const { id: sessionId, intent } = selection;
    const isCurrent = () => runtime.navigationIntentIsCurrent(intent);
    const wasRunning = isRunning(sessionId);

    const show = (messages: TranscriptMessage[], window: SessionHistoryWindow, isFinal: boolean) =>
      store.set((state) => ({
        ...withSessionShown(state, sessionId, messages, window, { record }),
        selectingSessionId: isFinal ? undefined : sessionId,
      }));

    const showKnown = (messages: TranscriptMessage[]) =>
      show(messages, windowKnown(sessionId), false);

    /** What is known of a session can be looked at while the rest is on its way. */
    const showAtOnce = (session: SessionRecord) => {
      const state = store.get();
      if (state.activeSessionId === sessionId) return;
      const known = runtime.knownTranscript(sessionId, state);
      if (known) showKnown(known);
      else if (isBlank(session, state)) {
        runtime.cacheSessionTranscript(sessionId, [], EMPTY_HISTORY_WINDOW);
        showKnown([]);
      }
    };

    /** A session that the list does not hold yet, or no longer. */
    const findUnlisted = async (loading: Promise<SessionWindow | null | undefined>) => {
      const session = await loading;
      if (!session) throw new Error(translator.t('errors.sessionNotFound'));
      return session;
    };

    const load = async () => (await runtime.loadSessionDetail(sessionId, LATEST_PAGE)).session;

    /** Nothing when the user went elsewhere, or when the history cannot be had. */
    const readHistory = async (
      first: Promise<SessionWindow | null | undefined>,
    ): Promise<{ page?: SessionWindow } | undefined> => {
      let page = await first;
      if (isCurrent() && page && isHistoryWithheld(page)) page = await load();
      if (!isCurrent()) return undefined;
      if (!page || !isHistoryWithheld(page)) return { page: page ?? undefined };
      const known = runtime.knownTranscript(sessionId, store.get());
      if (known?.length) showKnown(known);
      else {
        const text = translator.t('chat.sessionTranscriptEmpty');
        store.get().showToast(text, { variant: 'error' });
      }
      return undefined;
    };

    const showHistory = (page: SessionWindow | undefined): TranscriptMessage[] => {
      const isLive =
        wasRunning || isRunning(sessionId) || runtime.liveSessionTranscripts.has(sessionId);
      const live = isLive ? runtime.knownTranscript(sessionId, store.get()) : undefined;
      const loaded = page?.messages ?? [];
      const messages = live ? mergeTranscripts(loaded, live) : loaded;
      const window = page ? joinedWindow(page, messages, true) : EMPTY_HISTORY_WINDOW;
      if (page) runtime.cacheSessionTranscript(sessionId, messages, window);
      show(messages, window, true);
      runtime.clearSessionSelection(selection);
      if (!isRunning(sessionId) && containsAllMessages(loaded, live)) {
        runtime.liveSessionTranscripts.delete(sessionId);
      }
      return messages;
    };

    return async () => {
      const session = findSession(store.get(), sessionId);
      const loading = load();
      // Told below, when it is waited for; the way may end before.
      loading.catch(() => {});
      if (session) showAtOnce(session);
      const { projectPath } = session ?? (await findUnlisted(loading));
      if (!isCurrent()) return;
      const isAligned = await runtime.queueWorkspaceAlignment(async () =>
        isCurrent() ? alignProject(projectPath, intent) : false,
      );
      if (!isAligned) return;
      // Events have gone on in the meantime.
      const known = runtime.sessionTranscriptCache.get(sessionId);
      if (known && isCurrent()) showKnown(known);

      const history = await readHistory(loading);
      if (!history) return;
      const messages = showHistory(history.page);
      options.rememberSessionCompactions(sessionId, history.page ?? {});
      void store.get().restorePendingPlan(sessionId);
      await fillModel(sessionId, messages);
    };
  };

  const selectSession: SessionActions['selectSession'] = async (
    sessionId,
    { navigationIntent, record = true } = {},
  ) => {
    const intent = navigationIntent ?? runtime.beginNavigationIntent();
    const selection = runtime.beginSessionSelection(sessionId, intent);
    const { activeSessionId, messages, sessionHistory } = store.get();
    if (isRunning(sessionId)) runtime.liveSessionTranscripts.add(sessionId);
    if (activeSessionId) {
      runtime.cacheSessionTranscript(activeSessionId, messages, sessionHistory[activeSessionId]);
    }
    const walk = createWay(selection, record);
    store.set({ selectingSessionId: sessionId, page: 'chat' });
    const acknowledged = store.get().acknowledgeSessionOutcome(sessionId);
    try {
      if (runtime.navigationIntentIsCurrent(intent)) await walk();
    } finally {
      if (runtime.isCurrentSessionSelection(selection)) {
        runtime.clearSessionSelection(selection);
        store.set((state) =>
          state.selectingSessionId === sessionId ? { selectingSessionId: undefined } : state,
        );
      }
    }
    // The session is on screen; a mark that could not be stored comes back with the next read.
    await acknowledged.catch(() => {});
  };

  return { selectSession, isBlank };
}
