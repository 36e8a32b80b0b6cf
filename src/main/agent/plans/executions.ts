import type { Backends } from '#main/core';
import type { Logger } from '#main/log';
import type { PlanExecution } from '#shared/chat';
import { messageOf } from '#shared/errors';

/** The code of an approved plan that something else than its own turn has ended. */
export const PLAN_EXECUTION_INTERRUPTED = 'PLAN_EXECUTION_INTERRUPTED';

export interface ApprovedExecutionsOptions {
  backends: Backends;
  logger: Pick<Logger, 'app'>;
}

interface ClaimedExecution {
  readonly sessionId: string;
  /** The turn that carries it out, once that has begun. */
  turnId?: string;
  end?: { status: 'completed' | 'interrupted'; errorCode?: string };
  isBeingTold?: boolean;
}

/**
 * The approved plans that this process has taken over from host-core. Each stays here until
 * host-core has confirmed its end; the end that was recorded first is the one that is told.
 */
export class ApprovedExecutions {
  readonly #options: ApprovedExecutionsOptions;
  readonly #claimed = new Map<string, ClaimedExecution>();

  constructor(options: ApprovedExecutionsOptions) {
    this.#options = options;
  }

  claim({ id, sessionId }: PlanExecution): void {
    this.#claimed.set(id, { sessionId });
  }

  isClaimed(executionId: string): boolean {
    return this.#claimed.has(executionId);
  }

  begin(executionId: string, turnId: string): void {
    const execution = this.#claimed.get(executionId);
    if (execution) execution.turnId = turnId;
  }

  /** The execution that the turn carries out. */
  ofTurn(turnId: string): string | undefined {
    return [...this.#claimed].find(([, execution]) => execution.turnId === turnId)?.[0];
  }

  /** The executions whose end is not known yet. */
  unfinished(): { id: string; sessionId: string; turnId?: string }[] {
    return [...this.#claimed].flatMap(([id, { sessionId, turnId, end }]) =>
      end ? [] : { id, sessionId, turnId },
    );
  }

  /** Records an end that host-core is to hear of later: nothing else can end it from now on. */
  settle(executionId: string, end: NonNullable<ClaimedExecution['end']>): void {
    const execution = this.#claimed.get(executionId);
    if (execution) execution.end ??= end;
  }

  /** Records an end, and tells host-core. Never fails: what host-core misses is told again. */
  async finishApprovedExecution(
    executionId: string,
    status: 'completed' | 'interrupted',
    errorCode?: string,
  ): Promise<void> {
    this.settle(executionId, { status, errorCode });
    const execution = this.#claimed.get(executionId);
    if (execution) await this.#tell(executionId, execution);
  }

  /** The same for one that something else than its own turn has ended. */
  interrupt(executionId: string, errorCode = PLAN_EXECUTION_INTERRUPTED): Promise<void> {
    return this.finishApprovedExecution(executionId, 'interrupted', errorCode);
  }

  async tellMissedEnds(): Promise<void> {
    for (const [id, execution] of [...this.#claimed]) await this.#tell(id, execution);
  }

  async #tell(executionId: string, execution: ClaimedExecution): Promise<void> {
    const { backends, logger } = this.#options;
    const host = backends.getHost();
    if (!host || !execution.end || execution.isBeingTold) return;
    execution.isBeingTold = true;
    try {
      await host.call('plans.finishExecution', { executionId, ...execution.end });
      this.#claimed.delete(executionId);
    } catch (error) {
      const data = { executionId, error: messageOf(error) };
      logger.app('runtime', 'warn', 'approved plan execution finalization failed', { data });
    } finally {
      execution.isBeingTold = false;
    }
  }
}
