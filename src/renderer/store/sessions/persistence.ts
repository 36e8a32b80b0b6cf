import { api } from '#renderer/foundation';
import {
  compactionMarkFromRecord,
  normalizeMode,
  type SessionRecord,
  type SessionWindow,
  type TranscriptMessage,
} from '#shared/chat';
import { claimHomeDraft } from '../drafts/drafts.ts';
import { withoutRecordKey } from '../keyed.ts';
import { aroundSession, showDraft } from '../navigation/on-screen.ts';
import { unfoldProject } from '../projects/marks.ts';
import { planningStateForMode } from '../rules/proposals.ts';
import { decorateSessions } from '../rules/session-rows.ts';
import { newSessionScopeKey } from '../rules/session-scope.ts';
import type { SessionRuntime } from '../session-runtime.ts';
import type { AppState, DraftConfiguration } from '../state.ts';
import type { AppStore, StateChange, StoreAccess } from '../store-access.ts';
import { EMPTY_HISTORY_WINDOW } from '../transcripts/history-window.ts';
import {
  createConfigurationFlush,
  type FlushPendingSessionConfiguration,
} from './configuration.ts';
import { completeModelChoice, defaultThinkingLevel } from './models.ts';
import { untitledTaskTitle } from './titles.ts';

/** The project and configuration of a task that is begun on the home page. */
export interface NewTask {
  projectPath: string | null;
  draftConfiguration: DraftConfiguration | null;
}

/** The task that would be begun now. */
export const newTaskOf = ({
  workspace,
  draftConfiguration,
}: Pick<AppState, 'workspace' | 'draftConfiguration'>): NewTask => ({
  projectPath: workspace?.path ?? null,
  draftConfiguration,
});

export interface NewSessionRequest {
  /** The session is shown while this is current. Without it, it is made out of sight. */
  intent?: number | undefined;
  /** null for none; without the member, the active project. */
  projectPath?: string | null;
  /** null for the usual configuration; without the member, what the composer shows. */
  draftConfiguration?: DraftConfiguration | null;
}

/** Makes sessions in host-core, and keeps what is stored of them in step with the page. */
export interface SessionPersistence {
  flushPendingSessionConfiguration: FlushPendingSessionConfiguration;
  /** Answers the new session. It is not shown when the user went elsewhere meanwhile. */
  persistSessionAndSelect(request: NewSessionRequest): Promise<string>;
  /**
   * The session of a task: the one that is being made for its project, or a new one. It is shown
   * where the task was begun, unless the user has left that place.
   */
  materializeDraftSession(task: NewTask): Promise<string>;
  commitForkedSession(
    session: SessionWindow,
    options: { activate: boolean; clearError?: boolean },
  ): void;
  rememberSessionCompactions(sessionId: string, session: Partial<SessionWindow>): void;
}

export interface SessionPersistenceOptions {
  store: StoreAccess;
  runtime: SessionRuntime;
}

export function createSessionPersistence({
  store,
  runtime,
}: SessionPersistenceOptions): SessionPersistence {
  /** Puts a session at the head of the list and, when asked to, on screen. */
  const placeSessionFirst = (
    session: SessionRecord,
    messages: TranscriptMessage[],
    { activate, ...more }: { activate: boolean } & StateChange,
  ) => {
    const { id } = session;
    const { transcripts } = runtime;
    const listed = (state: AppStore): StateChange => ({
      sessions: [
        ...decorateSessions([session], state.sessionMeta),
        ...state.sessions.filter((other) => other.id !== id),
      ],
      planningStates: { ...state.planningStates, [id]: planningStateForMode(session.mode) },
      ...more,
    });
    transcripts.replace(id, messages, EMPTY_HISTORY_WINDOW);
    if (!activate) store.set(listed);
    else {
      transcripts.show(id, (state) => ({
        ...aroundSession(state, id, { record: true }),
        ...listed(state),
      }));
      unfoldProject(store, session.projectPath);
    }
  };

  const rememberSessionCompactions: SessionPersistence['rememberSessionCompactions'] = (
    sessionId,
    { compaction, compactions = compaction ? [compaction] : [] },
  ) =>
    store.set(({ sessionCompactions }) => {
      const marks = compactions.map((record) => ({
        ...compactionMarkFromRecord(record),
        summary: record.summary,
      }));
      return {
        sessionCompactions:
          marks.length > 0
            ? { ...sessionCompactions, [sessionId]: marks }
            : withoutRecordKey(sessionCompactions, sessionId),
      };
    });

  /** Whether the page on which a task begins is shown already. */
  const isHomeShown = (state: AppState) =>
    !state.activeSessionId &&
    state.page === 'chat' &&
    state.messages.length === 0 &&
    state.retainedSessionIds.length === 0;

  const persistSessionAndSelect: SessionPersistence['persistSessionAndSelect'] = async (
    request,
  ) => {
    const { intent } = request;
    const isCurrent = () => intent !== undefined && runtime.navigationIntentIsCurrent(intent);
    const state = store.get();
    const { projectPath = state.workspace?.path } = request;
    const { draftConfiguration: draft = state.draftConfiguration } = request;
    const model = completeModelChoice(draft ?? {}, state);
    const previousSessionId = state.activeSessionId;
    if (isCurrent() && !isHomeShown(state)) showDraft(runtime.transcripts);

    let session: SessionRecord;
    try {
      const created = await api.createSession({
        title: untitledTaskTitle(),
        mode: draft?.mode ?? normalizeMode(state.settings?.defaultMode),
        thinkingLevel: draft?.thinkingLevel ?? defaultThinkingLevel(model, state),
        permissionMode: draft?.permissionMode,
        ...model,
        ...(projectPath && { projectPath }),
      });
      session = created.session;
    } catch (error) {
      if (previousSessionId && isCurrent()) {
        const back = store.get().selectSession(previousSessionId, { navigationIntent: intent });
        back.catch(() => {});
      }
      throw error;
    }

    const activate = isCurrent();
    if (activate) claimHomeDraft(session.id);
    const isUsed = activate || (draft !== null && store.get().draftConfiguration === draft);
    placeSessionFirst(session, [], { activate, ...(isUsed && { draftConfiguration: null }) });
    return session.id;
  };

  return {
    flushPendingSessionConfiguration: createConfigurationFlush(store, runtime),
    persistSessionAndSelect,
    async materializeDraftSession(task) {
      const scope = newSessionScopeKey(task.projectPath);
      const underWay = runtime.pendingNewSessionRequests.get(scope);
      if (underWay) {
        try {
          const sessionId = await underWay;
          if (sessionId) return sessionId;
        } catch {
          // The other request has reported its failure. This prompt still needs a session.
        }
      }
      const { activeSessionId, selectingSessionId, page, workspace } = store.get();
      const isThere =
        !activeSessionId &&
        !selectingSessionId &&
        page === 'chat' &&
        newSessionScopeKey(workspace?.path) === scope;
      return persistSessionAndSelect({
        ...task,
        intent: isThere ? runtime.beginNavigationIntent() : undefined,
      });
    },
    commitForkedSession(session, { activate, clearError = false }) {
      const { messages, ...record } = session;
      placeSessionFirst(record, messages ?? [], {
        activate,
        ...(clearError && { error: null, errorCode: null }),
      });
      rememberSessionCompactions(session.id, session);
      void store.get().restorePendingPlan(session.id);
    },
    rememberSessionCompactions,
  };
}
