/*
 * Brings a session to the screen in stages: what is known of it at once, then the stored page once
 * its project is aligned. `selectSession` takes a navigation intent and a selection token, then
 * walks the way that `createWay` builds. After its waits the way asks whether the intent is still
 * current, so a later navigation wins over a slower, earlier one. Once the stored page is shown,
 * compactions and pending plans are restored, and a missing model is filled in.
 */
import { api, translator } from '#renderer/foundation';
import type { SessionRecord, SessionWindow, TranscriptMessage } from '#shared/chat';
import { awaitsPrompt } from '../drafts/sent-prompts.ts';
import type { SessionSelectionToken } from '../navigation/navigation-tokens.ts';
import { aroundSession } from '../navigation/on-screen.ts';
import { isPendingProposal } from '../rules/proposals.ts';
import { isSessionRunning } from '../rules/running.ts';
import { findSession, isKeptHere, withConfiguration } from '../rules/session-rows.ts';
import { isSessionBlank } from '../rules/session-scope.ts';
import type { SessionRuntime } from '../session-runtime.ts';
import type { AppState } from '../state.ts';
import type { StoreAccess } from '../store-access.ts';
import { LATEST_PAGE } from '../transcripts/history-window.ts';
import { isHistoryWithheld } from '../transcripts/message-lists.ts';
import type { AlignProject } from './alignment.ts';
import { completeModelChoice } from './models.ts';
import type { SessionPersistence } from './persistence.ts';
import type { SessionActions } from './session-actions.ts';

export interface SessionSelectionOptions {
  store: StoreAccess;
  runtime: SessionRuntime;
  alignProject: AlignProject;
  rememberSessionCompactions: SessionPersistence['rememberSessionCompactions'];
}

export function createSessionSelection(options: SessionSelectionOptions) {
  const { store, runtime, alignProject } = options;
  const { transcripts } = runtime;

  // A stored record alone does not tell whether a session is blank. A running turn, messages held
  // in memory and a prompt still awaited are handed to the rule too; an unknown transcript counts
  // as 0 messages.
  const isBlank = (session: SessionRecord, state: AppState) =>
    isSessionBlank(session, {
      running: isSessionRunning(state, session.id),
      liveMessageCount: transcripts.known(session.id)?.length ?? 0,
      submitted: awaitsPrompt(session.id),
    });

  /** Older sessions may lack a model. They go on with the one they used last, or the usual one. */
  const fillModel = async (sessionId: string, messages: readonly TranscriptMessage[]) => {
    const state = store.get();
    const session = findSession(state, sessionId);
    const isOurs = session && session.source !== 'wexa-native' && isKeptHere(session);
    if (!isOurs || (session.providerId && session.modelId)) return;
    if (isPendingProposal(state.pendingPlans[sessionId])) return;
    // Gaps are filled from the newest message that names either id, but the ids of the session
    // itself come first. A session with just a model and no such message passes an undefined
    // provider on, and `completeModelChoice` settles the rest.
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
    // The session on screen goes through the action, which keeps the change for the end of a
    // running turn. For one out of sight the request is not awaited, and its failure stays silent.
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

    // `selectingSessionId` stays set although the session is on screen, because its stored page is
    // still to come.
    const showKnown = () =>
      transcripts.show(sessionId, (state) => ({
        ...aroundSession(state, sessionId, { record }),
        selectingSessionId: sessionId,
      }));

    /** Shows the known part of a session while the rest is on its way. */
    const showAtOnce = (session: SessionRecord) => {
      const state = store.get();
      if (state.activeSessionId === sessionId) return;
      // A blank session has no messages to wait for, so it can be shown before any read has ended.
      if (transcripts.known(sessionId) || isBlank(session, state)) showKnown();
    };

    /** A session that the list does not hold yet, or no longer. */
    const findUnlisted = async (loading: Promise<SessionWindow | null | undefined>) => {
      const session = await loading;
      if (!session) throw new Error(translator.t('errors.sessionNotFound'));
      return session;
    };

    const load = async () => (await transcripts.loadSessionDetail(sessionId, LATEST_PAGE)).session;

    /**
     * Reads the first pages; answers nothing when the user went elsewhere, or when the history
     * cannot be had.
     */
    const readHistory = async (
      first: Promise<SessionWindow | null | undefined>,
    ): Promise<{ page?: SessionWindow } | undefined> => {
      let page = await first;
      // A withheld history is asked for once more, which makes two reads at most.
      if (isCurrent() && page && isHistoryWithheld(page)) page = await load();
      if (!isCurrent()) return undefined;
      // A null answer for a listed session is not an error here: the way goes on with `page`
      // undefined.
      if (!page || !isHistoryWithheld(page)) return { page: page ?? undefined };
      if (transcripts.known(sessionId)?.length) showKnown();
      else {
        const text = translator.t('chat.sessionTranscriptEmpty');
        store.get().showToast(text, { variant: 'error' });
      }
      return undefined;
    };

    return async () => {
      const { areSessionsPending, whenSessionsListed } = store.get();
      if (areSessionsPending) await whenSessionsListed();
      const session = findSession(store.get(), sessionId);
      // The read starts before the project is aligned, so that both waits run side by side.
      const loading = load();
      // Told below, when it is waited for; the way may end before.
      loading.catch(() => {});
      if (session) showAtOnce(session);
      // The project path is needed for the alignment, so a session missing from the list must be
      // read first.
      const { projectPath } = session ?? (await findUnlisted(loading));
      if (!isCurrent()) return;
      // The intent is checked again inside the callback, since the user may have moved on before
      // the queue gets to it. A false answer ends the way quietly.
      const isAligned = await runtime.queueWorkspaceAlignment(async () =>
        isCurrent() ? alignProject(projectPath, intent) : false,
      );
      if (!isAligned) return;
      // Events have gone on in the meantime.
      if (transcripts.known(sessionId) && isCurrent()) showKnown();

      const history = await readHistory(loading);
      if (!history) return;
      const messages = transcripts.showPage(sessionId, history.page, (state) =>
        aroundSession(state, sessionId, { record }),
      );
      // The selection ends before the model is filled in, as that may wait for the host while the
      // session is already usable.
      runtime.clearSessionSelection(selection);
      options.rememberSessionCompactions(sessionId, history.page ?? {});
      void store.get().restorePendingPlan(sessionId);
      await fillModel(sessionId, messages);
    };
  };

  const selectSession: SessionActions['selectSession'] = async (
    sessionId,
    { navigationIntent, record = true } = {},
  ) => {
    // A caller that is already navigating passes its own intent. A fresh one here would make that
    // caller's intent out of date.
    const intent = navigationIntent ?? runtime.beginNavigationIntent();
    const selection = runtime.beginSessionSelection(sessionId, intent);
    const walk = createWay(selection, record);
    store.set({ selectingSessionId: sessionId, page: 'chat' });
    // A mark that could not be stored comes back with the next read.
    const acknowledged = store
      .get()
      .acknowledgeSessionOutcome(sessionId)
      .catch(() => {});
    try {
      if (runtime.navigationIntentIsCurrent(intent)) await walk();
    } finally {
      // A way that returned early or threw leaves its mark behind. Just the current selection may
      // take it away, or it would wipe the mark of a later one.
      if (runtime.isCurrentSessionSelection(selection)) {
        runtime.clearSessionSelection(selection);
        store.set((state) =>
          state.selectingSessionId === sessionId ? { selectingSessionId: undefined } : state,
        );
      }
    }
    // Waited for last, so it does not delay the screen. When the way throws, this line is not
    // reached, and the catch above keeps a rejection from going unhandled.
    await acknowledged;
  };

  return { selectSession, isBlank };
}
