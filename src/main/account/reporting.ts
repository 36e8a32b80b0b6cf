import type { MainEvents } from '#main/core';

export interface ReportingOptions {
  /** What the agent does in a turn is what its report tells. */
  events: Pick<MainEvents, 'agent'>;
}

/** Whose turns are reported. */
export interface ReportingIdentity {
  id: number;
  username: string;
  /** Another one means another sign-in. */
  epoch: number;
}

/** Tells the service how the turns of a signed-in user have gone. */
export interface Reporting {
  /** Follows a turn that a prompt has begun, before the agent gets it. */
  bindReportingTurn(sessionId: string, turnId: string): void;
  /** `read` answers who is signed in at the moment of the call, or nothing. */
  bindReportingIdentity(read: () => ReportingIdentity | undefined): void;
  /** Nobody is known to be signed in until the next one is bound. */
  clearReportingIdentity(): void;
  /** Drops all that is still to be told. */
  reset(): void;
}

/** Still to be built: until then, nothing is reported. */
export function createReporting(_: ReportingOptions): Reporting {
  return {
    bindReportingTurn() {},
    bindReportingIdentity() {},
    clearReportingIdentity() {},
    reset() {},
  };
}
