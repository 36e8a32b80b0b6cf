/*
 * Carries answers to tool requests and plans from the engine to the chat commands, and asks the
 * host what is still pending. Both kinds of answer pass through one helper, which keeps the
 * approval's id in a set shared with the bridge while the command runs. `settleApproval` in the
 * bridge returns early for an id in that set, so the command's own report does not settle the
 * approval a second time.
 */
import type { ChatCommands } from '#main/agent';
import type { Backends } from '#main/core';
import { RacpError } from '#shared/racp';
import type { ApprovalsPort } from '../engine/ports.ts';
import { requireHost } from './host-records.ts';

export interface ApprovalsPortOptions {
  chat: Pick<ChatCommands, 'resolvePermission' | 'resolvePlan'>;
  backends: Backends;
  /**
   * The approvals that the engine is answering. The desktop's commands report every answer, also
   * those that come from the engine itself, which then need no report.
   */
  resolvingViaModule: Set<string>;
}

/** Gives the engine's answers through the commands that the window uses. */
export function createApprovalsPort({
  chat,
  backends,
  resolvingViaModule,
}: ApprovalsPortOptions): ApprovalsPort {
  async function resolve(approvalId: string, give: () => Promise<unknown>): Promise<void> {
    resolvingViaModule.add(approvalId);
    try {
      await give();
    } finally {
      // Needed after a failed command too: an id left in the set would make the bridge ignore a
      // later answer from the window.
      resolvingViaModule.delete(approvalId);
    }
  }

  return {
    resolveTool: (requestId, decision) =>
      resolve(requestId, () => chat.resolvePermission({ requestId, decision })),

    async resolveContract({ proposalId, sessionId, action, permissionMode, version }) {
      // The host's record supplies the `turnId` and `toolCallId` that the caller does not have.
      // Without a host this throws before any answer is given.
      const { plans } = await requireHost(backends).call('plans.pending', { sessionId });
      const plan = plans.find(({ id }) => id === proposalId);
      if (!plan) throw new RacpError('NOT_FOUND', `proposal ${proposalId} is not pending`);
      const { turnId = '', toolCallId = '' } = plan;
      await resolve(proposalId, () =>
        chat.resolvePlan({
          proposalId,
          sessionId,
          turnId,
          toolCallId,
          action,
          ...(version && { version }),
          ...(permissionMode && { targetPermissionMode: permissionMode }),
        }),
      );
    },

    async listPendingTools(sessionId) {
      // No host means an empty list here, whereas `resolveContract` fails with AGENT_UNAVAILABLE.
      const answer = await backends
        .getHost()
        ?.call('permissions.pending', sessionId ? { sessionId } : {});
      return answer?.requests ?? [];
    },
  };
}
