/*
 * Takes the events that agent sessions send and turns them into changes of the store and of the
 * transcripts. Pieces of a streaming message or tool call wait in a frame batcher and reach the
 * transcripts together; any other event first empties the batcher and then runs the handler for
 * its type. The handlers write to the store before they start follow-up requests, such as
 * refreshing the queue or sending held-back configuration, so those requests read the new state.
 * Plan changes also come in by a second way, which shares the plan helpers and the generation
 * counter with the event handlers.
 */
import {
  type AgentEvent,
  type AgentEventEnvelope,
  type AgentEventType,
  mergeQueuedMessageUpdates,
} from '#shared/chat';
import { withRecordKey } from '../keyed.ts';
import { openPlanArtifact, withPlanChange, withPlanning } from '../plans/plan-state.ts';
import { requestBeganAt, withoutRequests } from '../rules/pending-requests.ts';
import { isPendingProposal, mergePlanChange, type PlanStep } from '../rules/proposals.ts';
import { withRunning, withTurnBegun } from '../rules/running.ts';
import { findSession } from '../rules/session-rows.ts';
import { SessionMap } from '../session-maps.ts';
import type { SessionRuntime } from '../session-runtime.ts';
import type { NotifyInteractivePrompt } from '../sessions/notifier.ts';
import type { BySession } from '../state.ts';
import type { StoreAccess } from '../store-access.ts';
import { replaceOptimisticMessage } from '../transcripts/message-lists.ts';
import { applyTranscriptEvent, toolStartOf } from '../transcripts/transcript-events.ts';
import { endTranscript } from '../transcripts/turn-end.ts';
import type { AgentEventActions } from './agent-event-actions.ts';
import { announceCompaction } from './compaction.ts';
import { createFrameBatcher } from './frame-batcher.ts';
import { withCompactionMark, withRequest, withTurnEnded } from './turn-state.ts';

/**
 * Nothing here awaits the two callbacks that return promises, so they have to deal with their own
 * failures.
 */
export interface AgentEventSliceOptions {
  store: StoreAccess;
  runtime: SessionRuntime;
  notifyInteractivePrompt: NotifyInteractivePrompt;
  triggerAutoTitleSummarization(sessionId: string): Promise<void>;
  flushPendingSessionConfiguration(sessionId: string): Promise<void>;
}

/**
 * Ties each handler to the narrowed event of its type. The keys are optional: a type without a
 * handler is passed over, and the two update types are absent because they go through the batcher.
 */
type Handlers = {
  [Type in AgentEventType]?: (
    envelope: AgentEventEnvelope,
    event: Extract<AgentEvent, { type: Type }>,
  ) => void;
};

/**
 * A Map keeps insertion order, so sessions come out by their first envelope and the envelopes of
 * one session stay in the order in which they came.
 */
function groupBySession(envelopes: readonly AgentEventEnvelope[]) {
  const groups = new Map<string, AgentEventEnvelope[]>();
  for (const envelope of envelopes) {
    const group = groups.get(envelope.sessionId);
    if (group) group.push(envelope);
    else groups.set(envelope.sessionId, [envelope]);
  }
  return groups;
}

export function createAgentEventSlice(options: AgentEventSliceOptions): AgentEventActions {
  const { store, runtime, notifyInteractivePrompt } = options;

  // Folds all the envelopes into one change of the transcript, each step building on the result of
  // the one before.
  const applyToTranscript = (sessionId: string, envelopes: readonly AgentEventEnvelope[]) =>
    runtime.transcripts.change(sessionId, (messages) =>
      envelopes.reduce((transcript, envelope) => {
        const { event } = envelope;
        // Later events of a tool call are applied together with its recorded start. Events that
        // belong to no call, and calls without a record, get undefined.
        const start = 'toolCallId' in event ? runtime.getToolStart(event.toolCallId) : undefined;
        return applyTranscriptEvent(transcript, envelope, start);
      }, messages),
    );

  /** However much has streamed in since the last frame, each transcript changes once. */
  const streaming = createFrameBatcher<AgentEventEnvelope>((envelopes) => {
    for (const [sessionId, group] of groupBySession(envelopes)) {
      applyToTranscript(sessionId, group);
    }
  });

  const refreshSession = (sessionId: string) => store.get().refreshSessionsSoon(sessionId);
  const refreshQueue = (sessionId: string) => void store.get().refreshQueuedPrompts(sessionId);
  const flushConfiguration = (sessionId: string) =>
    void options.flushPendingSessionConfiguration(sessionId);

  // Compaction counts as a turn too, so a session shows as running while it is being compacted by
  // hand; compaction_end takes that back.
  const beginTurn = ({ sessionId }: AgentEventEnvelope) =>
    store.set((state) => withTurnBegun(state, sessionId));

  const applyOne = (envelope: AgentEventEnvelope) =>
    applyToTranscript(envelope.sessionId, [envelope]);

  // Reads the proposal from the store, so the plan change has to be stored before this is called.
  const showPendingPlan = (sessionId: string) => {
    const state = store.get();
    const proposal = state.planCheckpoints[sessionId];
    if (proposal && isPendingProposal(proposal)) openPlanArtifact(proposal, state);
  };

  // Sessions for which the list has already been asked. The mark is set before the request goes
  // out, so a burst of events from one unknown session causes a single refresh.
  const looked = new SessionMap<true>(runtime.sessionMaps);
  /**
   * A session that somebody else has made, such as a scheduled task, is listed once it acts, also in
   * a project that was closed or archived.
   */
  const listIfNew = (sessionId: string) => {
    const { ready, areSessionsPending, sessions } = store.get();
    // Until the list has been loaded, a session missing from it proves nothing.
    if (!ready || areSessionsPending) return;
    if (looked.has(sessionId) || findSession({ sessions }, sessionId)) return;
    looked.set(sessionId, true);
    store
      .get()
      .refreshSessions({ revealProjects: true })
      .catch(() => {});
  };

  const handlers: Handlers = {
    agent_start: beginTurn,
    turn_start: beginTurn,
    compaction_start: beginTurn,
    compaction_end({ sessionId }, event) {
      const { ok, mark, reason } = event;
      const isManual = reason === 'manual';
      // Only a compaction by hand ends the running state here. One that happens within a turn
      // leaves that to the turn's own end.
      if (isManual) store.set((state) => withRunning(state, sessionId, false));
      if (ok && mark) {
        store.set(({ sessionCompactions: all }) => ({
          sessionCompactions: {
            ...all,
            [sessionId]: withCompactionMark(all[sessionId] ?? [], mark),
          },
        }));
      }
      // Toasts speak of the chat on screen, so a compaction elsewhere is recorded without one.
      if (store.get().activeSessionId === sessionId) {
        announceCompaction(event, store.get().showToast);
      }
      if (isManual || (ok && mark)) flushConfiguration(sessionId);
      if (isManual) refreshQueue(sessionId);
    },
    agent_end(envelope, event) {
      const { sessionId } = envelope;
      // The turn is marked as ended first, so that everything started below finds it over.
      store.set((state) => withTurnEnded(state, envelope, event));
      flushConfiguration(sessionId);
      refreshQueue(sessionId);
      refreshSession(sessionId);
      void options.triggerAutoTitleSummarization(sessionId);
    },
    // Refreshing the queue and the session list and finding a title are left to agent_end, which
    // can follow an error of the same turn.
    error(envelope, event) {
      const { sessionId } = envelope;
      // The transcript tells the reason, so the chat shows none of its own.
      store.set((state) => ({
        ...withTurnEnded(state, envelope, event),
        ...(state.activeSessionId === sessionId && {
          error: null,
          errorCode: null,
          errorRetriable: null,
        }),
      }));
      runtime.transcripts.change(sessionId, (messages) => endTranscript(messages, event.error));
      flushConfiguration(sessionId);
    },
    status({ sessionId }, { status }) {
      store.set(({ agentStatuses }) => ({
        agentStatuses: withRecordKey(agentStatuses, sessionId, status),
      }));
    },

    message_start: applyOne,
    message_end: applyOne,
    user_message_persisted({ sessionId }, { optimisticMessageId, message }) {
      runtime.transcripts.change(sessionId, (messages) =>
        replaceOptimisticMessage(messages, optimisticMessageId, message),
      );
    },
    tool_start(envelope, event) {
      // Recorded before the transcript changes, because applyToTranscript looks the start up by
      // its id.
      runtime.recordToolStart(event.toolCallId, toolStartOf(envelope, event));
      applyOne(envelope);
    },
    // A call that has ended can no longer wait for an answer, so its open permissions and
    // questions go with it.
    tool_end(envelope, { toolCallId }) {
      const { sessionId } = envelope;
      store.set((state) => {
        const withoutIts = <Request extends { toolCallId: string }>(
          pending: BySession<Request[]>,
        ) => withoutRequests(pending, sessionId, (request) => request.toolCallId === toolCallId);
        const pendingPermissions = withoutIts(state.pendingPermissions);
        const pendingAsks = withoutIts(state.pendingAsks);
        // Compares by identity: if neither map was replaced, the old state is returned and nothing
        // counts as changed.
        const isSame =
          pendingPermissions === state.pendingPermissions && pendingAsks === state.pendingAsks;
        return isSame ? state : { pendingPermissions, pendingAsks };
      });
      applyOne(envelope);
      // Removed last, since applying the end still needs the start, for instance to work out how
      // long the call took.
      runtime.removeToolStart(toolCallId);
    },

    tool_permission_request({ sessionId, ts }, event) {
      const { request } = event;
      store.set(({ pendingPermissions }) => ({
        pendingPermissions: withRequest(pendingPermissions, sessionId, {
          ...request,
          receivedAt: requestBeganAt(ts),
        }),
      }));
      notifyInteractivePrompt(sessionId, event);
    },
    asktool_request({ sessionId }, event) {
      const { request } = event;
      store.set(({ pendingAsks }) => ({
        pendingAsks: withRequest(pendingAsks, sessionId, request),
      }));
      notifyInteractivePrompt(sessionId, event);
    },

    planning_state({ sessionId }, change) {
      // A new generation makes any plan read that is still under way out of date, so its answer
      // cannot overwrite this newer state.
      runtime.nextPlanSyncGeneration(sessionId);
      store.set((state) => {
        const proposal = mergePlanChange(state.planCheckpoints[sessionId], change);
        return withPlanning(state, sessionId, change.state, proposal);
      });
      if (store.get().activeSessionId !== sessionId) refreshSession(sessionId);
      if (change.state !== 'awaiting_approval') {
        refreshQueue(sessionId);
        return;
      }
      // Opens the plan at once if the store already holds it, then asks for the pending one, which
      // the event may not have carried.
      showPendingPlan(sessionId);
      void store.get().restorePendingPlan(sessionId);
      notifyInteractivePrompt(sessionId, change);
    },
  };

  return {
    handleAgentEvent(envelope) {
      const { event, sessionId } = envelope;
      listIfNew(sessionId);
      if (event.type === 'message_update') {
        // Deltas of one message share a key and are merged, since each carries only its own piece
        // of text.
        const key = `message:${sessionId}:${event.message.id}`;
        streaming.enqueue(key, envelope, mergeQueuedMessageUpdates);
        return;
      }
      if (event.type === 'tool_update') {
        if (event.partialResult === undefined) return;
        // No merge here: the latest partial result takes the place of an earlier one that has not
        // been drawn.
        streaming.enqueue(`tool:${sessionId}:${event.toolCallId}`, envelope);
        return;
      }
      // Show everything that has streamed before the event, so that nothing overtakes it.
      streaming.flushNow();
      if (event.type === 'agent_end' || event.type === 'error') {
        // Counted before the handler runs, so that work started there sees the new number. An
        // error followed by agent_end counts twice.
        runtime.turnEnds.set(sessionId, (runtime.turnEnds.get(sessionId) ?? 0) + 1);
      }
      // The cast is needed because TypeScript cannot link the handler found by this key to the
      // matching event type.
      const handle = handlers[event.type] as
        | ((envelope: AgentEventEnvelope, event: AgentEvent) => void)
        | undefined;
      handle?.(envelope, event);
    },

    handlePlansChanged(change) {
      const { sessionId, state: planningState } = change;
      // The change is partial; without a session or a state there is nothing to apply it to.
      if (!sessionId || !planningState) return;
      runtime.nextPlanSyncGeneration(sessionId);
      const step: PlanStep = { ...change, state: planningState };
      store.set((state) => withPlanChange(state, sessionId, step));
      if (planningState === 'awaiting_approval') {
        showPendingPlan(sessionId);
        // A change that brings its proposal needs no further read.
        if (!change.proposal) void store.get().restorePendingPlan(sessionId);
        return;
      }
      if (planningState === 'inactive') refreshSession(sessionId);
      refreshQueue(sessionId);
    },
  };
}
