/*
 * Assembles the store's session actions: reading the list, selecting, starting, configuring and
 * stopping sessions. Reads of the whole list are coalesced, and `refreshSessionsSoon` gathers ids
 * for 300 ms so that one read answers a burst of events. A new session runs under the intent that
 * `persistence.bringTask` hands out, and an empty session of the project is looked for before
 * another is made. A configuration is sent at once, but during a turn or a flush it is also kept
 * in the runtime's waiting map.
 */
import { api } from '#renderer/foundation';
import { isDefaultSessionTitle } from '#shared/sessions';
import { coalesceRuns } from '../coalesce.ts';
import { draftKey, getDraft, isEmptyDraft } from '../drafts/drafts.ts';
import { bringHomeDraft } from '../drafts/fields.ts';
import { withoutRecordKey } from '../keyed.ts';
import { createPlanRestore } from '../plans/restore.ts';
import { unfoldProject } from '../projects/marks.ts';
import { withoutRequests } from '../rules/pending-requests.ts';
import { isPendingProposal } from '../rules/proposals.ts';
import { withRunning } from '../rules/running.ts';
import {
  findSession,
  isKeptHere,
  withChangedSessions,
  withConfiguration,
  withSessions,
} from '../rules/session-rows.ts';
import {
  newSessionScopeKey,
  projectsOfUnknownSessions,
  sessionsInScope,
} from '../rules/session-scope.ts';
import { mergeSessionConfiguration, type SessionRuntime } from '../session-runtime.ts';
import type { StoreAccess } from '../store-access.ts';
import { EMPTY_HISTORY_WINDOW, LATEST_PAGE } from '../transcripts/history-window.ts';
import { createProjectAlignment } from './alignment.ts';
import { withConfiguredSession } from './configuration.ts';
import { createSessionForks } from './forks.ts';
import type { SessionPersistence } from './persistence.ts';
import { createSessionSelection } from './selection.ts';
import type { SessionActions } from './session-actions.ts';

/** The end of a turn is told by several events, within this time. */
const GATHER_MS = 300;

export interface SessionSliceOptions {
  store: StoreAccess;
  runtime: SessionRuntime;
  persistence: SessionPersistence;
}

export function createSessionSlice({
  store,
  runtime,
  persistence,
}: SessionSliceOptions): SessionActions {
  const alignProject = createProjectAlignment(store, runtime);
  const { selectSession, isBlank } = createSessionSelection({
    store,
    runtime,
    alignProject,
    ...persistence,
  });

  let reading: Promise<void> | undefined;
  const readSessions = async () => {
    const { sessions } = await api.listSessions();
    // The rows and the pending flag change in one update, so nobody sees the list marked as read
    // without its rows.
    store.set((state) => ({ ...withSessions(state, sessions), areSessionsPending: false }));
  };
  // Calls that come during a read share one further read: four at once lead to two requests.
  const loadSessions = coalesceRuns(() => {
    reading = readSessions();
    return reading;
  });
  const whenSessionsListed = async () => {
    // Without a read under way this settles at once. A failed read is swallowed, so the list may
    // still be pending afterwards.
    if (store.get().areSessionsPending) await reading?.catch(() => {});
  };

  /** The sessions that are to be read soon. With an undefined id among them, the whole list is. */
  let changed: Set<string | undefined> | undefined;

  const loadChanged = async (ids: Set<string | undefined>) => {
    const named = [...ids].filter((id) => id !== undefined);
    const isKnown = (id: string | undefined) => findSession(store.get(), id) !== undefined;
    // One id that the list does not hold is enough to read everything: `a` alone is read by name,
    // `a` with an unknown id is not.
    if (![...ids].every(isKnown)) return loadSessions();
    const { sessions } = await api.listSessions(named);
    // A missing session was deleted, and perhaps not alone: read all of them.
    if (sessions.length < named.length) return loadSessions();
    store.set((state) => withChangedSessions(state, sessions));
  };

  /** Answers the session that is now shown; null when the user went elsewhere. */
  const startSession = async (
    projectPath: string | null,
    intent: number,
  ): Promise<string | null> => {
    // An empty session that is not listed yet would be overlooked, and a second one made beside
    // it.
    await whenSessionsListed();
    if (!(await alignProject(projectPath, intent))) return null;
    const state = store.get();
    // Empty sessions of other machines do not count: a new task is to begin here.
    const ours = state.sessions.filter(isKeptHere);
    // One that has a name or a draft is meant for something, unless the user has just begun it.
    const empty = sessionsInScope(ours, projectPath, state.sessionMeta).find(
      (session, index) =>
        session.source !== 'wexa-native' &&
        isBlank(session, state) &&
        (index === 0 ||
          (isDefaultSessionTitle(session.title) && isEmptyDraft(getDraft(draftKey(session.id))))),
    );
    if (!empty) {
      // The explicit null asks for the usual configuration. Left out, the member would fall back
      // to what the composer holds.
      return persistence.persistSessionAndSelect({ intent, projectPath, draftConfiguration: null });
    }
    unfoldProject(store, projectPath);
    const isShown = state.activeSessionId === empty.id && state.page === 'chat';
    if (!isShown) await selectSession(empty.id, { navigationIntent: intent });
    // `selectSession` ends without an error when the user leaves, so the intent must be asked
    // again before the home draft is moved into this session.
    if (!runtime.navigationIntentIsCurrent(intent)) return null;
    bringHomeDraft(empty.id);
    return empty.id;
  };

  /** Drops the questions for leave that another permission mode has answered. */
  const dropAnsweredRequests = async (sessionId: string) => {
    // Requests that arrive while the status is read are not in this snapshot and so survive. With
    // r1 and r2 shown, r2 still waiting at the host and r3 arriving meanwhile, r1 alone is
    // dropped.
    const shown = store.get().pendingPermissions[sessionId];
    if (!shown) return;
    const { waiting } = await api.getStatus(sessionId);
    const left = new Set(waiting.permissions.map(({ requestId }) => requestId));
    store.set(({ pendingPermissions }) => ({
      pendingPermissions: withoutRequests(
        pendingPermissions,
        sessionId,
        (request) => shown.includes(request) && !left.has(request.requestId),
      ),
    }));
  };

  return {
    whenSessionsListed,
    homeTask: persistence.homeTask,
    selectSession,
    ...createSessionForks({ store, runtime, alignProject, ...persistence }),
    restorePendingPlan: createPlanRestore(store, runtime),

    async refreshSessions({ revealProjects = false } = {}) {
      // Taken before the read, to compare with afterwards. If the list was still pending, every
      // session would look new and bring its project back, so nothing is revealed then.
      const { sessions: known, areSessionsPending } = store.get();
      await loadSessions();
      if (!revealProjects || areSessionsPending) return;
      const { sessions, restoreProjects } = store.get();
      restoreProjects(projectsOfUnknownSessions(known, sessions));
    },
    refreshSessionsSoon(sessionId) {
      // The first call sets the timer. Later ones join its set without putting the read off any
      // further.
      if (changed) {
        changed.add(sessionId);
        return;
      }
      const ids = new Set([sessionId]);
      changed = ids;
      setTimeout(() => {
        // Cleared before the read begins, so that an id reported during it starts a new round
        // instead of joining a set that was already taken.
        changed = undefined;
        loadChanged(ids).catch(() => {});
      }, GATHER_MS);
    },
    async refreshPlanCheckpoints() {
      const { sessions, restorePendingPlan } = store.get();
      await Promise.all(sessions.map(({ id }) => restorePendingPlan(id)));
    },
    async rereadRemoteSessions() {
      const known = store
        .get()
        .sessions.filter(({ id, source }) => source === 'remote' && runtime.transcripts.known(id));
      for (const { id } of known) {
        const answer = await api.getSession(id).catch(() => undefined);
        // A failed or empty answer leaves the known transcript as it is and goes on to the next
        // session.
        if (!answer?.session) continue;
        const { messages } = answer.session;
        // The turn that seemed to end with its line has gone on.
        runtime.transcripts.replace(id, messages, EMPTY_HISTORY_WINDOW, (state) => ({
          latestTurnResults: withoutRecordKey(state.latestTurnResults, id),
          sessionOutcomes: withoutRecordKey(state.sessionOutcomes, id),
        }));
      }
    },
    async prefetchSession(sessionId) {
      if (!sessionId || runtime.transcripts.known(sessionId)) return;
      await runtime.transcripts.loadSessionDetail(sessionId, LATEST_PAGE);
    },

    async newSession(options = {}) {
      // The default applies to a missing member alone: an explicit null stays null and means no
      // project.
      const { projectPath = store.get().workspace?.path ?? null } = options;
      const scope = newSessionScopeKey(projectPath);
      const requests = runtime.pendingNewSessionRequests;
      const underWay = requests.get(scope);
      // Whoever went elsewhere meanwhile asks anew.
      const isComing = underWay && underWay === persistence.homeTask().session;
      const request = isComing
        ? underWay
        : persistence.bringTask(projectPath, (intent) => startSession(projectPath, intent));
      requests.set(scope, request);
      try {
        await request;
      } finally {
        // A newer request for the same scope may have taken the place by now, and its entry must
        // stay.
        if (requests.get(scope) === request) requests.delete(scope);
      }
    },

    async configureActiveSession(patch) {
      const { activeSessionId: sessionId, pendingPlans, runningSessions } = store.get();
      if (!sessionId) {
        // Undefined members would wipe earlier choices, so they are left out; mode and thinking
        // level follow the patch even so. A draft with model `x` and a thinking level, patched
        // with just a mode, keeps `x` and loses the level.
        const given = Object.entries(patch).filter(([, value]) => value !== undefined);
        store.set(({ draftConfiguration }) => ({
          draftConfiguration: {
            ...draftConfiguration,
            ...Object.fromEntries(given),
            mode: patch.mode,
            thinkingLevel: patch.thinkingLevel,
          },
        }));
        return;
      }
      if (isPendingProposal(pendingPlans[sessionId])) return;
      const { pendingSessionConfigurations: waiting, sessionConfigurationFlushes } = runtime;
      const merged = mergeSessionConfiguration(waiting.get(sessionId), patch);
      if (runningSessions[sessionId] || sessionConfigurationFlushes.has(sessionId)) {
        // Stored before the request goes out, so the change is there for the flush after the turn
        // even if the host refuses it now.
        waiting.set(sessionId, merged);
        store.set(({ sessions }) => ({
          sessions: sessions.map((session) =>
            session.id === sessionId ? withConfiguration(session, patch) : session,
          ),
        }));
        // What the agent may do counts from its next call on. The running turn keeps its model and mode,
        // and a queued prompt begins before the page could send others. A refusal is told after the
        // turn, when all is sent.
        const answer = await api.configureSession(sessionId, merged).catch(() => undefined);
        // The map holds this very object, so a change made during the request is recognised by its
        // identity and left alone.
        const { permissionMode, ...others } = merged;
        // Sent again, it would take back what the user has allowed since.
        if (answer && waiting.get(sessionId) === merged) waiting.set(sessionId, others);
        if (permissionMode) await dropAnsweredRequests(sessionId).catch(() => {});
        return;
      }
      // `merged` already carries what was waiting. Left in the map, it could be sent a second
      // time.
      waiting.delete(sessionId);
      const { session } = await api.configureSession(sessionId, merged);
      store.set((state) => withConfiguredSession(state, session));
    },

    async abortSession(sessionId) {
      if (!sessionId) return;
      try {
        await api.abort(sessionId, { queueRests: true });
      } finally {
        // The session counts as stopped even when the request fails, while the error still reaches
        // the caller.
        store.set((state) => withRunning(state, sessionId, false));
      }
    },
  };
}
