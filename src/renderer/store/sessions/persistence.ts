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
  withConfiguredSession,
} from './configuration.ts';
import { completeModelChoice, defaultThinkingLevel } from './models.ts';
import { untitledTaskTitle } from './titles.ts';

/** The project and configuration of a task that is begun on the home page. */
export interface NewTask {
  projectPath: string | null;
  draftConfiguration: DraftConfiguration | null;
  /** Its session, where that is being made already; null when the user left before it was. */
  session?: Promise<string | null>;
}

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
  /** Has a new task come on screen. What is written there until then is for it. */
  bringTask<Id extends string | null>(
    projectPath: string | null,
    make: (intent: number) => Promise<Id>,
  ): Promise<Id>;
  /** The task for which one writes on the home screen: the one on its way there, or another. */
  homeTask(): NewTask;
  /**
   * The session of a task: the one that is being made for it or its project, or a new one. It is
   * shown where the task was begun, unless the user has left that place.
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
  /** The task that comes on screen next. */
  let coming: { intent: number; task: Omit<NewTask, 'draftConfiguration'> } | undefined;

  const bringTask: SessionPersistence['bringTask'] = (projectPath, make) => {
    const intent = runtime.beginNavigationIntent();
    const session = make(intent);
    const own = { intent, task: { projectPath, session } };
    const end = () => {
      if (coming === own) coming = undefined;
    };
    coming = own;
    session.then(end, end);
    return session;
  };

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
    bringTask,
    homeTask() {
      const { workspace, draftConfiguration } = store.get();
      const isComing = coming && runtime.navigationIntentIsCurrent(coming.intent);
      const task = isComing ? coming?.task : undefined;
      return { projectPath: workspace?.path ?? null, ...task, draftConfiguration };
    },
    async materializeDraftSession({ session, ...task }) {
      const scope = newSessionScopeKey(task.projectPath);
      const underWay = session ?? runtime.pendingNewSessionRequests.get(scope);
      // The other request has reported its failure. This prompt still needs a session.
      const made = await underWay?.catch(() => null);
      if (made) {
        // It was begun as usual, and this was chosen since.
        if (task.draftConfiguration) {
          const configured = await api.configureSession(made, task.draftConfiguration);
          store.set((state) => withConfiguredSession(state, configured.session));
        }
        return made;
      }
      const { activeSessionId, selectingSessionId, page, workspace } = store.get();
      const isThere =
        !activeSessionId &&
        !selectingSessionId &&
        page === 'chat' &&
        newSessionScopeKey(workspace?.path) === scope;
      const make = (intent?: number) => persistSessionAndSelect({ ...task, intent });
      return isThere ? bringTask(task.projectPath, make) : make();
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
