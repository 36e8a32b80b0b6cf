/*
 * Compacts the context of one idle session on request. It reads settings and session from the
 * host, resolves how the agent is launched, and has the sidecar do the work with those parameters.
 * The session read before the call also serves as the baseline: after a timeout a second read
 * shows whether a new summary was stored.
 */
import { CodedError } from '#shared/errors';
import { isRpcTimeoutError } from '#shared/rpc';
import { untilAborted } from '#shared/waiting';
import type { ResolveAgentRuntimeLaunch } from '../ports.ts';
import {
  type AssertCurrentAccount,
  type ChatCommandOptions,
  refuseNativeSession,
  sessionOf,
} from './command-options.ts';

export interface CompactionOptions extends ChatCommandOptions {
  resolveAgentRuntimeLaunch: ResolveAgentRuntimeLaunch;
}

/** Puts a summary in the place of the older part of what the agent remembers. */
export function createCompaction(options: CompactionOptions) {
  const { coordination, logger } = options;
  const { host, sidecar } = options.backends;

  return async function compact(
    request: { sessionId: string },
    assertCurrentAccount: AssertCurrentAccount,
  ): Promise<{ accepted?: boolean }> {
    const sessionId = sessionOf(request);
    refuseNativeSession(sessionId);
    // Watched from before the first wait, so that a stop during the preparation also ends the wait
    // for the launch below.
    const stop = coordination.watchForStop(sessionId);
    // Only to have it idle at the start: a prompt that comes meanwhile waits in the agent.
    const refusal = 'Session already has an active turn';
    // The change is empty; the call matters for its refusal when a turn is active.
    await coordination.changeIdleSession(sessionId, refusal, async () => {});
    // Used before the call and again after a timeout; the compaction is what counts, so one
    // message is enough.
    const readSession = async () =>
      (await host().call('session.get', { id: sessionId, messageLimit: 1 })).session;
    const settings = await host().call('settings.get');
    const session = await readSession();
    if (!session) throw new CodedError('NOT_FOUND', 'Session not found');

    const launch = await untilAborted(
      options.resolveAgentRuntimeLaunch(sessionId, session, settings),
      stop,
    );
    sidecar().setProjectInstructionRoot(sessionId, launch.projectPath);
    // Checked after all the waits and directly before the paid call, as the account may have
    // changed during them.
    assertCurrentAccount();
    try {
      const result = await sidecar().call('agent.compact', launch.sidecarParams);
      const { providerId, modelId } = launch;
      const data = { providerId, modelId };
      logger.app('session', 'info', 'context compacted manually', { sessionId, data });
      return result;
    } catch (error) {
      // The summary may have been stored although nobody waited for the answer any more.
      const compaction = isRpcTimeoutError(error) ? (await readSession())?.compaction : undefined;
      // With "old" before and "old" now, the error goes on to the caller; with "new" now, the
      // request counts as accepted. A first summary counts as new too, because there was no id
      // before. Errors other than a timeout leave `compaction` undefined and are thrown again.
      if (!compaction || compaction.id === session.compaction?.id) throw error;
      const message = 'manual compaction outlived its transport deadline; the checkpoint landed';
      logger.app('session', 'warn', message, { sessionId, data: { compactionId: compaction.id } });
      return { accepted: true };
    }
  };
}
