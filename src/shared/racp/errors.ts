import type { ErrorCode } from '#shared/errors';

/** The codes whose failures pass: the same request may succeed later. */
export const RACP_ERROR_CODES: Readonly<Partial<Record<string, true>>> = {
  AGENT_UNAVAILABLE: true,
  CONFLICT: true,
  CLIENT_TOO_SLOW: true,
  RATE_LIMITED: true,
} satisfies Partial<Record<ErrorCode, true>>;

/** A failure as it travels to a client of another machine. */
export interface RacpRemoteError {
  code: string;
  message: string;
  retriable: boolean;
  traceId: string;
  details?: unknown;
}

/** A refusal or failure of the protocol. */
export class RacpError extends Error {
  readonly retriable: boolean;
  readonly details?: unknown;

  constructor(
    readonly code: string,
    message: string,
    { retriable, details }: { retriable?: boolean; details?: unknown } = {},
  ) {
    super(message);
    this.name = 'RacpError';
    this.retriable = retriable ?? RACP_ERROR_CODES[code] === true;
    if (details !== undefined) this.details = details;
  }

  /** `traceId` names the failure in the log of this side. */
  toRemoteError(traceId: string): RacpRemoteError {
    const { code, message, retriable, details } = this;
    return { code, message, retriable, traceId, ...(details !== undefined && { details }) };
  }
}
