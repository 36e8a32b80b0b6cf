import type { MainEvents } from '#main/core';

export interface ReportingOptions {
  /** What the agent does in a turn is what its report tells. */
  events: Pick<MainEvents, 'agent'>;
}

/** Tells the service how the turns of a signed-in user have gone. */
export interface Reporting {
  /** Follows a turn that a prompt has begun, before the agent gets it. */
  bindReportingTurn(sessionId: string, turnId: string): void;
}

/** Until there are accounts, nothing is reported. */
export function createReporting(_: ReportingOptions): Reporting {
  return { bindReportingTurn() {} };
}
