/*
 * Leads a session through planning: plans.enter starts it, plans.submit writes the plan to a file
 * and stores a pending proposal, and plans.resolve or plans.abort settles that. The execution of
 * an approved proposal is then claimed and finished by further requests. Proposals and session
 * rows are the shared state, and a session has one pending proposal at most. Handlers check that
 * state before they change it, and announce the change last, since the announcement is read from
 * what is stored by then. A decision also goes into the stored result of the tool call that
 * submitted the proposal.
 */
import * as z from 'zod';
import {
  type PermissionMode,
  type PlanningState,
  type PlanProposal,
  type ProposalKind,
  submissionText,
  type TranscriptMessage,
} from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { PlanChange } from '#shared/host';
import { record } from '#shared/values';
import type { Core } from '../core.ts';
import { leftRunning } from '../database/left-running.ts';
import { accept, type StoreHandlers, type TaskHandlers } from '../server/handlers.ts';
import { filledText, id, optionalText, permissionMode, proposalKind } from '../server/params.ts';
import type { SessionRow, Sessions } from '../sessions/sessions.ts';
import type { Transcript } from '../sessions/transcript.ts';
import { planFileName, removePlan, requireUnchanged, writePlan } from './artifact.ts';
import type { Proposals, StoredProposal } from './proposals.ts';

/**
 * Planning, from the session's wish to plan to the end of what was approved. The session's state
 * follows its newest proposal, and every change is told as "plans.changed".
 */
export interface Plans {
  /** Ends the executions that a stopped program left behind, except in turns that go on. */
  interruptLeft(goingOn: ReadonlySet<string>): void;
  /** Fails with "PLAN_CONFIGURATION_BLOCKED" while a proposal of the session waits. */
  requireNoneWaiting(session: SessionRow): void;
  /** What is carried out of an approved proposal follows the mode that the user has chosen last. */
  permitExecution(session: SessionRow, permissionMode: PermissionMode): void;
  /**
   * A message that is about to be stored, as it reads by now: the result of a call that submitted a
   * proposal may come after the user's decision.
   */
  withDecision(message: TranscriptMessage): TranscriptMessage;
  handlers: StoreHandlers<
    | 'plans.enter'
    | 'plans.pending'
    | 'plans.resolve'
    | 'plans.abort'
    | 'plans.queuedExecutions'
    | 'plans.claimExecution'
    | 'plans.finishExecution'
  >;
  /** Writes a file, and so runs outside the transaction of other requests. */
  tasks: TaskHandlers<'plans.submit'>;
}

/**
 * Counted in bytes of UTF-8, not in characters: a text of two-byte letters reaches the limit at
 * 262,144 of them.
 */
const MAX_PLAN_BYTES = 512 * 1024;

/**
 * Apart from 'agent', a session's mode is itself the kind of proposal that it plans; plans.enter
 * and plans.submit store it that way.
 */
const kindOf = ({ mode }: SessionRow): ProposalKind | undefined =>
  mode === 'agent' ? undefined : mode;

export function createPlans(
  { database, notify }: Core,
  {
    sessions,
    transcript,
    proposals,
  }: { sessions: Sessions; transcript: Transcript; proposals: Proposals },
): Plans {
  // Asked for at creation, before a handler of this object can set an execution running, so new
  // ones are not taken for leftovers. These are ids of proposals, not of executions.
  const left = leftRunning(database, 'proposals');

  const session = (sessionId: string): SessionRow => {
    const found = sessions.find(sessionId);
    if (found) return found;
    throw new CodedError('PLAN_SESSION_NOT_FOUND', `session ${sessionId} is unknown`);
  };
  // An empty path counts as no project, since the plan's file needs a folder to go to.
  const projectOf = ({ projectPath }: SessionRow): string => {
    if (projectPath) return projectPath;
    throw new CodedError('PLAN_WORKSPACE_REQUIRED', 'planning needs a session with a project');
  };

  // Members of extra come last and win. plans.enter has no proposal yet and passes its kind that
  // way.
  function announce(
    sessionId: string,
    state: PlanningState,
    { proposal, execution }: Partial<StoredProposal>,
    extra: Partial<PlanChange> = {},
  ) {
    notify('plans.changed', {
      sessionId,
      state,
      ...(proposal && { kind: proposal.kind, proposalId: proposal.id, proposal }),
      ...(execution && { executionId: execution.id, executionState: execution.state, execution }),
      ...extra,
    });
  }

  /** The proposal after a change, which everybody is told of. */
  function changed(proposalId: string, extra?: Partial<PlanChange>): StoredProposal {
    // Reads both the proposal and the session's state again, so it has to be called after both are
    // changed; called earlier, it would announce the old state.
    const stored = proposals.find(proposalId);
    if (!stored) throw new CodedError('PLAN_NOT_FOUND', `proposal ${proposalId} is unknown`);
    const { sessionId } = stored.proposal;
    announce(sessionId, session(sessionId).planningState, stored, extra);
    return stored;
  }

  function withDecision(message: TranscriptMessage): TranscriptMessage {
    const details = record(record(message.toolResult)?.details);
    const proposalId = details?.proposalId;
    const { proposal } = (typeof proposalId === 'string' && proposals.find(proposalId)) || {};
    // The message must be the very call that submitted the proposal; another one that merely
    // mentions the id in its details stays as it is. While the proposal is pending there is no
    // decision to tell.
    if (proposal?.toolCallId !== message.id || proposal.status === 'pending') return message;
    // Only the text is replaced. The details keep the proposalId, so the message is still
    // recognised when it passes here again. content is the same result as JSON, and the two have
    // to change together.
    const toolResult = { content: [{ type: 'text', text: submissionText(proposal) }], details };
    return { ...message, content: JSON.stringify(toolResult), toolResult };
  }

  /** The agent learns of a decision from the result of its submission, if that is stored yet. */
  function tellAgent({ number }: SessionRow, { toolCallId }: PlanProposal) {
    // When the result isn't stored yet, nothing happens here: withDecision adds the decision on
    // its way into the transcript.
    const submission = transcript.message(number, toolCallId);
    if (submission) transcript.update(number, withDecision(submission));
  }

  // plans.enter and plans.submit refuse while a proposal waits, so the first one found is the only
  // one.
  const waiting = ({ number }: SessionRow) =>
    proposals.ofSession(number).find(({ proposal }) => proposal.status === 'pending');
  // A queued execution counts as well, although no turn has claimed it yet.
  const isCarriedOut = ({ number }: SessionRow) =>
    proposals
      .ofSession(number)
      .some(({ execution }) => execution?.state === 'queued' || execution?.state === 'running');

  // Serves both plans.finishExecution and interruptLeft. An unknown execution gives undefined and
  // no error.
  function finish(executionId: string, state: 'completed' | 'interrupted') {
    const stored = proposals.ofExecution(executionId);
    if (!stored?.execution) return undefined;
    // The first end that was told stands.
    if (stored.execution.state !== 'queued' && stored.execution.state !== 'running') {
      // An 'interrupted' that follows a 'completed' changes nothing and announces nothing; the
      // caller gets the execution as it ended.
      return stored.execution;
    }
    proposals.setExecutionState(executionId, state);
    return changed(stored.proposal.id).execution;
  }

  return {
    interruptLeft(goingOn) {
      for (const id of left) {
        // A turn that goes on will finish its execution itself. One for which no turn is found is
        // interrupted.
        if (goingOn.has(proposals.executionTurn(id) ?? '')) continue;
        // The list names proposals, while finish wants the id of the execution.
        const { execution } = proposals.find(id) ?? {};
        if (execution) finish(execution.id, 'interrupted');
      }
    },
    withDecision,
    requireNoneWaiting(row) {
      if (!waiting(row)) return;
      throw new CodedError(
        'PLAN_CONFIGURATION_BLOCKED',
        'approve or reject the proposal before the mode changes',
      );
    },
    permitExecution(row, permissionMode) {
      // Goes by whether there is an execution, not by its state; pending and rejected proposals
      // are passed over when they have none.
      for (const { proposal, execution } of proposals.ofSession(row.number)) {
        if (execution) proposals.permit(proposal.id, permissionMode);
      }
    },

    handlers: {
      'plans.enter': accept(
        z.object({ sessionId: id, kind: proposalKind.nullish(), turnId: optionalText }),
        ({ sessionId, kind: wanted }) => {
          const row = session(sessionId);
          // The kind that is asked for comes first, then the one that the session plans already. A
          // session in mode 'agent' that names none gets 'plan'.
          const kind = wanted ?? kindOf(row) ?? 'plan';
          // Called only for its error: without a project, the agent would plan and then fail at
          // plans.submit.
          projectOf(row);
          if (waiting(row)) {
            throw new CodedError('PLAN_ALREADY_PENDING', 'a proposal waits for approval already');
          }
          if (isCarriedOut(row)) {
            throw new CodedError('PLAN_EXECUTION_ACTIVE', 'an approved proposal is carried out');
          }
          // Both checks come before this, so a refused request leaves the session's mode and state
          // untouched.
          sessions.change(row.number, { mode: kind, planningState: 'planning' });
          announce(sessionId, 'planning', {}, { kind });
          return { state: 'planning', kind };
        },
      ),

      'plans.pending': accept(z.object({ sessionId: optionalText }), ({ sessionId }) => {
        // Without a session the answer has the open proposals of all sessions, and no state or
        // kind, which belong to a single one.
        if (!sessionId) return { plans: proposals.open().map(({ proposal }) => proposal) };
        const row = session(sessionId);
        const plans = proposals.ofSession(row.number).map(({ proposal }) => proposal);
        // A session that is back in mode 'agent' has no kind of its own, so its last proposal
        // gives one. Without proposals the member is left out.
        const kind = kindOf(row) ?? plans.at(-1)?.kind;
        return { plans, state: row.planningState, ...(kind && { kind }) };
      }),

      'plans.resolve': accept(
        z.object({
          proposalId: id,
          sessionId: id,
          turnId: z.string(),
          toolCallId: z.string(),
          action: z.enum(['approve', 'reject']),
          version: z.number().int().positive().nullish(),
          targetPermissionMode: permissionMode.nullish(),
        }),
        ({ proposalId, sessionId, turnId, toolCallId, action, version, targetPermissionMode }) => {
          const { proposal } = proposals.find(proposalId) ?? {};
          // A proposal of another session is reported just like one that doesn't exist.
          if (proposal?.sessionId !== sessionId) {
            throw new CodedError('PLAN_NOT_FOUND', `proposal ${proposalId} is unknown`);
          }
          // Comes before the comparisons below, so a second answer learns how the proposal was
          // settled.
          if (proposal.status !== 'pending') {
            throw new CodedError('PLAN_ALREADY_RESOLVED', `the proposal is ${proposal.status}`);
          }
          if (proposal.turnId !== turnId || proposal.toolCallId !== toolCallId) {
            throw new CodedError(
              'PLAN_APPROVAL_CONFLICT',
              'the answer belongs to another proposal',
            );
          }
          // The version may be left out. If it is given it must match: an answer to version 1 is
          // refused when the proposal has version 2.
          if (version && version !== proposal.version) {
            throw new CodedError('PLAN_APPROVAL_STALE', 'the answer belongs to an older proposal');
          }
          const row = session(sessionId);
          if (action === 'approve') {
            // Optional in the schema because a rejection needs no mode.
            if (!targetPermissionMode) {
              throw new CodedError(
                'PLAN_PERMISSION_MODE_REQUIRED',
                'targetPermissionMode is required for approval',
              );
            }
            // Runs before anything is stored. If the file was changed or can't be read, the
            // proposal stays pending and can still be rejected, as that doesn't look at the file.
            requireUnchanged(projectOf(row), proposal.artifact);
            proposals.approve(proposalId, targetPermissionMode);
          } else {
            proposals.settle(proposalId, 'rejected');
          }
          // Has to follow approve or settle. The proposal at hand was read before them, but only
          // its toolCallId is used; withDecision reads the new status from the store.
          tellAgent(row, proposal);
          // A rejection leads back to 'agent' as well, so more planning needs a new plans.enter or
          // plans.submit.
          sessions.change(row.number, { mode: 'agent', planningState: 'inactive' });
          const resolved = changed(proposalId, { action });
          return {
            state: 'inactive',
            action,
            ...resolved,
            ...(action === 'approve' && targetPermissionMode && { targetPermissionMode }),
          };
        },
      ),

      'plans.abort': accept(z.object({ sessionId: id }), ({ sessionId }) => {
        const row = session(sessionId);
        const pending = waiting(row);
        // With nothing to abort, the request changes nothing and tells the present state, so it
        // can be repeated.
        if (!pending) return { state: row.planningState };
        proposals.settle(pending.proposal.id, 'interrupted');
        tellAgent(row, pending.proposal);
        // The mode is left alone, so the session goes on planning the same kind, unlike after
        // plans.resolve.
        sessions.change(row.number, { planningState: 'planning' });
        changed(pending.proposal.id);
        return { state: 'planning' };
      }),

      'plans.queuedExecutions': () => ({
        executions: proposals
          .open()
          .flatMap(({ execution }) => (execution?.state === 'queued' ? execution : [])),
      }),

      'plans.claimExecution': accept(z.object({ executionId: id }), ({ executionId }) => {
        const stored = proposals.ofExecution(executionId);
        if (!stored?.execution) {
          throw new CodedError('PLAN_EXECUTION_NOT_FOUND', `execution ${executionId} is unknown`);
        }
        if (stored.execution.state === 'running') {
          throw new CodedError('PLAN_EXECUTION_ALREADY_CLAIMED', 'another turn carries it out');
        }
        // An execution that has ended is no error, but it isn't claimed either: the caller has to
        // look at the state in the answer.
        if (stored.execution.state !== 'queued') return { execution: stored.execution };
        // Nothing is awaited between the look at the state and this change, so two claims can't
        // both find the execution queued.
        proposals.setExecutionState(executionId, 'running');
        changed(stored.proposal.id);
        // stored was read before the change and still says 'queued', so the new state is put over
        // it.
        return { execution: { ...stored.execution, state: 'running' } };
      }),

      'plans.finishExecution': accept(
        z.object({
          executionId: id,
          status: z.enum(['completed', 'interrupted']),
          errorCode: optionalText,
        }),
        ({ executionId, status }) => {
          const execution = finish(executionId, status);
          // An unknown execution gets an empty answer here, whereas plans.claimExecution fails.
          return execution ? { execution } : {};
        },
      ),
    },

    tasks: {
      'plans.submit': accept(
        z.object({
          sessionId: id,
          turnId: id,
          toolCallId: id,
          kind: proposalKind,
          title: filledText,
          question: z.string().trim(),
          plan: filledText,
        }),
        ({ sessionId, ...given }) => {
          const row = session(sessionId);
          const project = projectOf(row);
          // Checked before the file is written, so a refused submission leaves none behind.
          if (waiting(row)) {
            throw new CodedError('PLAN_ALREADY_PENDING', 'a proposal waits for approval already');
          }
          const { kind } = given;
          if (Buffer.byteLength(given.plan) > MAX_PLAN_BYTES) {
            throw new CodedError('PLAN_MARKDOWN_TOO_LARGE', `a ${kind} has at most 512 KiB`);
          }
          // The title "Fix: login!" gives fix-login.md, or fix-login-2.md if that exists; a title
          // without letters or digits takes the kind as its name. The file comes first because the
          // stored proposal needs its path and hash.
          const artifact = writePlan(project, planFileName(given.title, kind), given.plan);
          try {
            // The session and the proposal change together or not at all: no session waits for the
            // approval of a proposal that was never stored.
            const stored = database.transaction(() => {
              // The user may have left planning while the agent was still at it.
              sessions.change(row.number, { mode: kind, planningState: 'awaiting_approval' });
              return proposals.insert(row.number, { ...given, artifact });
            })();
            // Told after the transaction has ended, so nobody hears of a proposal that is rolled
            // back.
            announce(sessionId, 'awaiting_approval', stored);
            return { proposal: stored.proposal, state: 'awaiting_approval' };
          } catch (error) {
            // The transaction doesn't cover the file, so it is removed here before the error goes
            // on to the caller.
            removePlan(project, artifact);
            throw error;
          }
        },
      ),
    },
  };
}
