import type { TurnAbort } from './abort.ts';
import type { ChatCommandOptions } from './command-options.ts';

/** Ends what an account has running in the sessions when it signs out. */
export function createAccountCleanup(options: ChatCommandOptions, turns: TurnAbort) {
  const { backends, getAgentHostBridge, coordination } = options;
  const { sidecar } = backends;

  /** Goes on after a failure, and answers all of them. */
  async function clearSession(sessionId: string): Promise<unknown[]> {
    const steps = [
      async () => {
        if (coordination.activeTurns.has(sessionId)) await turns.abortSession({ sessionId });
      },
      () => sidecar().call('agent.disposeSession', { sessionId }),
    ];
    const failures: unknown[] = [];
    for (const step of steps) {
      try {
        await step();
      } catch (error) {
        failures.push(error);
      }
    }
    return failures;
  }

  return async function clearAccountSessions(): Promise<void> {
    // Queued prompts stay, but rest: the next account must not pay for them unasked.
    getAgentHostBridge().queue.rest();
    const host = backends.getHost();
    if (!host || !backends.getSidecar()) return;
    const { sessions } = await host.call('session.list');
    const sessionIds = new Set([
      ...sessions.map(({ id }) => id),
      ...coordination.activeTurns.keys(),
    ]);
    // A prompt that waits for a server or a program holds its session until it hears of the stop.
    for (const sessionId of sessionIds) coordination.noteStop(sessionId);
    const failures: unknown[] = [];
    for (const sessionId of sessionIds) {
      const release = await coordination.acquireSessionOperation(sessionId);
      try {
        failures.push(...(await clearSession(sessionId)));
      } finally {
        release();
      }
    }
    if (failures.length > 0) throw new AggregateError(failures, 'Account runtime cleanup failed');
  };
}
