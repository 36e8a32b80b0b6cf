import type { IpcRegistrar } from '#main/core';
import { createTurnAbort, type TurnAbortOptions } from './abort.ts';
import { createAccountCleanup } from './account-cleanup.ts';
import { createAnswerCommands } from './answers.ts';
import {
  type AssertCurrentAccount,
  createBackendAccess,
  refuseNativeSession,
  sessionOf,
} from './commands.ts';
import { createCompaction } from './compact.ts';
import { createPromptCommand, type PromptCommandOptions } from './prompt.ts';
import { createSteering, type SteeringOptions } from './steer.ts';

export interface AgentIpcOptions extends TurnAbortOptions, PromptCommandOptions, SteeringOptions {
  registrar: Pick<IpcRegistrar, 'handle'>;
  persistenceOutbox: PromptCommandOptions['persistenceOutbox'] &
    SteeringOptions['persistenceOutbox'];
  /**
   * Fails with the account's own code unless it may chat. Answers a test that fails as soon as
   * another account has taken its place.
   */
  assertChatAccount(): Promise<AssertCurrentAccount>;
}

/**
 * Registers the requests of the chat. Answers what has to run when the account signs out: it ends
 * all that the sessions still do, and fails with everything that went wrong.
 */
export function registerAgentIpc(options: AgentIpcOptions): () => Promise<void> {
  const { registrar, assertChatAccount, logger } = options;
  const { sidecar, agentHost } = createBackendAccess(options);
  const turns = createTurnAbort(options);
  const answers = createAnswerCommands(options);

  /** For what costs the account something. */
  const paid =
    <Request, Result>(
      handler: (request: Request, assertCurrentAccount: AssertCurrentAccount) => Promise<Result>,
    ) =>
    async (request: Request): Promise<Result> =>
      handler(request, await assertChatAccount());

  registrar.handle('agentPrompt', paid(createPromptCommand(options, turns)));
  registrar.handle('agentSteer', paid(createSteering(options)));
  registrar.handle('agentCompact', paid(createCompaction(options)));
  registrar.handle('agentAbort', turns.abortSession);
  registrar.handle('agentStop', (request) => {
    const { sessionId } = request;
    logger.app('session', 'info', 'prompt graceful stop requested', { sessionId });
    return sidecar().call('agent.stop', request);
  });
  registrar.handle('agentGetStatus', async (sessionId) => {
    const [{ status }, permissions] = await Promise.all([
      sidecar().call('agent.getStatus', { sessionId }),
      options
        .getHost()
        ?.call('permissions.pending', { sessionId })
        .catch(() => undefined),
    ]);
    // The agent knows of its own questions, host-core of the tools that wait for the user's leave.
    const { length } = permissions?.requests ?? [];
    const pendingToolConfirmations = status.pendingToolConfirmations + length;
    return { status: { ...status, pendingToolConfirmations } };
  });

  registrar.handle(
    'agentQueuePush',
    paid(async (request, assertCurrentAccount) => {
      const sessionId = sessionOf(request);
      refuseNativeSession(sessionId);
      const { queue } = agentHost();
      assertCurrentAccount();
      return queue.push({ ...request, sessionId });
    }),
  );
  registrar.handle('agentQueueList', (request) => {
    const sessionId = sessionOf(request);
    refuseNativeSession(sessionId);
    return { entries: agentHost().queue.list(sessionId) };
  });
  registrar.handle('agentQueueRemove', async ({ turnId }) => {
    await agentHost().queue.remove(turnId);
    return { ok: true };
  });
  registrar.handle('agentQueuePrioritize', async ({ turnId }) => {
    await agentHost().queue.prioritize(turnId);
    return { ok: true };
  });
  registrar.handle('agentQueueReorder', ({ turnId, direction }) => {
    if (direction !== 'up' && direction !== 'down') {
      throw new Error(`unknown queue reorder direction: ${direction}`);
    }
    return agentHost().queue.reorder(turnId, direction);
  });

  registrar.handle('toolResolvePermission', answers.resolvePermission);
  registrar.handle('askToolResolve', answers.resolveQuestion);
  registrar.handle('plansPending', answers.pendingPlans);
  registrar.handle('plansResolve', answers.resolvePlan);

  return createAccountCleanup(options, turns);
}
