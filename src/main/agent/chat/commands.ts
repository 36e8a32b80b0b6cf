import type { Logger } from '#main/log';
import { CodedError } from '#shared/errors';
import { isNativeSession } from '#shared/sessions';
import { trimmed } from '#shared/values';
import type { PlanRuntime } from '../plans/runtime.ts';
import type { Backends } from '../ports.ts';
import type { SessionCoordination } from '../turns/coordination.ts';

/** What every chat command works with. */
export interface ChatCommandOptions extends Backends {
  coordination: SessionCoordination;
  plans: PlanRuntime;
  logger: Pick<Logger, 'app'>;
}

/** Fails with "auth_required" when another account has signed in since the request came. */
export type AssertCurrentAccount = () => void;

/** The back ends as they are now, or a failure that names the missing one. */
export function createBackendAccess({ getHost, getSidecar, getAgentHostBridge }: Backends) {
  function present<Client>(client: Client | null, name: string): Client {
    if (client === null) throw new CodedError('HOST_UNAVAILABLE', `${name} unavailable`);
    return client;
  }
  return {
    host: () => present(getHost(), 'host'),
    sidecar: () => present(getSidecar(), 'sidecar'),
    agentHost: () => present(getAgentHostBridge(), 'agent host'),
  };
}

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
