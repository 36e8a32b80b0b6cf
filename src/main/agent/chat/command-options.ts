import type { Backends } from '#main/core';
import type { Logger } from '#main/log';
import { CodedError } from '#shared/errors';
import { isNativeSession } from '#shared/sessions';
import { trimmed } from '#shared/values';
import type { PlanRuntime } from '../plans/runtime.ts';
import type { AgentHostBridge } from '../ports.ts';
import type { SessionCoordination } from '../turns/coordination.ts';

/** The collaborators that all chat commands share. */
export interface ChatCommandOptions {
  backends: Backends;
  getAgentHostBridge(): AgentHostBridge;
  coordination: SessionCoordination;
  plans: PlanRuntime;
  logger: Pick<Logger, 'app'>;
}

/** Fails with "auth_required" when another account has signed in since the request came. */
export type AssertCurrentAccount = () => void;

/** The session that a request names. */
export function sessionOf(request: { sessionId: string } | undefined): string {
  const sessionId = trimmed(request?.sessionId);
  if (!sessionId) throw new CodedError('INVALID_ARGUMENT', 'sessionId required');
  return sessionId;
}

export function refuseNativeSession(sessionId: string): void {
  if (!isNativeSession(sessionId)) return;
  const message = 'Operation is unsupported for native Wexa sessions';
  throw new CodedError('NATIVE_WEXA_UNSUPPORTED', message);
}
