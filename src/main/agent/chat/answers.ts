/*
 * Checks what the user has answered, passes permission and plan answers to the host and question
 * answers to the sidecar, and returns the reply. For a permission or a plan, the bridge settles
 * the approval only after the host has taken the answer, so a failed call leaves the approval as
 * it was. An approved plan also starts its execution between those two steps.
 */
import {
  type AskToolResolution,
  isGlobalPermissionMode,
  type PermissionResolution,
} from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { PlanResolution } from '#shared/host';
import { trimmed } from '#shared/values';
import type { ChatCommandOptions } from './command-options.ts';

/**
 * Typed as unknown so that `includes` takes whatever a request carries as its decision.
 */
const DECISIONS: readonly unknown[] = ['allow-once', 'allow-session', 'deny'];

/** The identity of the proposal, whole, and what the user wants done with it. */
function checkedPlanResolution(given: PlanResolution): PlanResolution {
  // The keys drive the loop, and the first blank one in this order is the one that the error
  // names.
  const identity = { proposalId: '', sessionId: '', turnId: '', toolCallId: '' };
  for (const name of Object.keys(identity) as (keyof typeof identity)[]) {
    const value = trimmed(given?.[name]);
    if (!value) throw new Error(`${name} required`);
    identity[name] = value;
  }
  const { action, version, targetPermissionMode } = given;
  if (action !== 'approve' && action !== 'reject') {
    throw new Error('invalid plan approval action');
  }
  // A rejection passes without a mode, since nothing will run under it.
  if (action === 'approve' && !isGlobalPermissionMode(targetPermissionMode)) {
    const message = 'targetPermissionMode is required for approval';
    throw new CodedError('PLAN_PERMISSION_MODE_REQUIRED', message);
  }
  // Builds a new object, so other fields of the request go no further. A version of 0 or 1.5 is
  // dropped without an error, and so is the mode of a rejection.
  return {
    ...identity,
    action,
    ...(Number.isSafeInteger(version) && Number(version) > 0 && { version }),
    ...(action === 'approve' && { targetPermissionMode }),
  };
}

/** The commands that bring the user's answers to permission requests, questions and plans. */
export function createAnswerCommands(options: ChatCommandOptions) {
  const { plans, logger, getAgentHostBridge } = options;
  const { host, sidecar } = options.backends;

  return {
    async resolvePermission(request: PermissionResolution) {
      const { requestId, decision } = request;
      logger.app('permission', 'info', 'permission resolved', { requestId, data: { decision } });
      const answer = await host().call('permissions.resolve', request);
      // An unlisted decision still settles the approval, but with an empty outcome.
      const outcome = DECISIONS.includes(decision) ? { decision } : {};
      getAgentHostBridge().settleApproval(requestId, outcome);
      return answer;
    },

    async resolveQuestion(given: AskToolResolution) {
      const sessionId = trimmed(given.sessionId);
      const requestId = trimmed(given.requestId);
      if (!sessionId || !requestId) throw new Error('asktool resolution identity required');
      // The trimmed ids come after the spread, so they replace the ones given.
      return await sidecar().call('asktool.resolve', { ...given, sessionId, requestId });
    },

    async pendingPlans(request?: { sessionId?: string }) {
      const sessionId = trimmed(request?.sessionId);
      return await host().call('plans.pending', sessionId ? { sessionId } : {});
    },

    async resolvePlan(given: PlanResolution) {
      const resolution = checkedPlanResolution(given);
      const { proposalId, action, targetPermissionMode: permissionMode } = resolution;
      const answer = await host().call('plans.resolve', resolution);
      // Before the engine hears of it: else a queued prompt could take the session first.
      if (action === 'approve') {
        // Not awaited, so the caller gets the host's answer without waiting for the execution.
        // When that answer holds no execution, the proposal's id is used to dispatch it.
        void (answer.execution
          ? plans.dispatchApprovedPlan(answer.execution)
          : plans.dispatchExecutionForProposal(proposalId));
      }
      const outcome = { decision: action, ...(permissionMode && { permissionMode }) };
      getAgentHostBridge().settleApproval(proposalId, outcome);
      return answer;
    },
  };
}
