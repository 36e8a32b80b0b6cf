import type { InvokeInternal } from '#main/core';
import { SESSION_COLLABORATION_OPERATIONS, type SessionCollaboration } from '#main/turn-queue';
import { CodedError } from '#shared/errors';
import type { SessionPushes } from '#shared/ipc';
import { record, trimmed } from '#shared/values';
import { type ControlOperation, type ControlRisk, REVIEWED_OPERATIONS } from './operations.ts';
import { withoutSecrets, withSecretsHidden } from './secrets.ts';
import { windowNews } from './window-news.ts';

export interface ControlCall {
  operation: string;
  args?: unknown[];
  /** The acknowledgement that a dangerous call needs. */
  confirm?: boolean;
  /** Absent for an outside agent. */
  source?: 'plugin';
  /** The plugin, and the agent's tool call that it serves just now. */
  pluginContext?: {
    pluginId: string;
    sessionId?: string;
    turnId?: string;
    invocationId?: string;
  };
  signal?: AbortSignal;
}

/** The one way on which others than the window have the application do something. */
export interface DesktopControl {
  readonly operations: readonly ControlOperation[];
  /** What a call may do: some operations do more with certain arguments. Nothing for an unknown one. */
  riskOf(operation: string, args: readonly unknown[]): ControlRisk | undefined;
  /** Runs an operation as the window's own request does. The window has been told when it answers. */
  invoke(call: ControlCall): Promise<unknown>;
}

export interface DesktopControlOptions {
  invokeInternal: InvokeInternal;
  collaboration: Pick<SessionCollaboration, 'invoke'>;
  tellWindow(change: SessionPushes['sessionsChanged']): void;
}

const MAX_ARGUMENTS = 32;

/** What the reviewed list calls harmless is not, once it lets an agent work unasked or cuts a chat. */
function isDangerousRequest(operation: string, request: unknown): boolean {
  if (operation !== 'session/create' && operation !== 'agent/prompt') return false;
  const { permissionMode, truncateFromMessageId, truncateBefore } = record(request) ?? {};
  return (
    (permissionMode ?? 'ask') !== 'ask' ||
    (truncateFromMessageId ?? truncateBefore ?? undefined) !== undefined
  );
}

export function createDesktopControl(options: DesktopControlOptions): DesktopControl {
  const collaborationOperations = SESSION_COLLABORATION_OPERATIONS.map(
    ({ argumentShape, ...operation }) => ({
      ...operation,
      argumentShape: [argumentShape],
      pluginOnly: true as const,
    }),
  );
  const operations: readonly ControlOperation[] = [
    ...REVIEWED_OPERATIONS.map(({ key: _, ...operation }) => operation),
    ...collaborationOperations,
  ];
  const risks = new Map(operations.map(({ id, risk }) => [id, risk]));
  const keys = new Map<string, (typeof REVIEWED_OPERATIONS)[number]['key']>(
    REVIEWED_OPERATIONS.map(({ id, key }) => [id, key]),
  );

  const riskOf: DesktopControl['riskOf'] = (operation, [request]) =>
    isDangerousRequest(operation, request) ? 'dangerous' : risks.get(operation);

  return {
    operations,
    riskOf,

    async invoke(call) {
      const { operation, args: given = [], source } = call;
      if (!trimmed(operation)) throw new CodedError('INVALID_PARAMS', 'operation is required');
      const risk = riskOf(operation, Array.isArray(given) ? given : []);
      if (!risk) throw new CodedError('NOT_FOUND', `operation is not exposed: ${operation}`);
      if (!Array.isArray(given)) throw new CodedError('INVALID_PARAMS', 'args must be an array');
      if (given.length > MAX_ARGUMENTS) {
        throw new CodedError('INVALID_PARAMS', 'too many IPC arguments');
      }
      if (risk === 'dangerous' && call.confirm !== true) {
        const message = `confirm=true is required for ${operation}`;
        throw new CodedError('CONFIRMATION_REQUIRED', message);
      }

      const args = given.map(withoutSecrets);
      const key = keys.get(operation);
      const result = key
        ? await (options.invokeInternal as (...call: unknown[]) => Promise<unknown>)(key, ...args)
        : await options.collaboration.invoke({ ...call, args });
      const change = windowNews({ id: operation, args, result, source });
      if (change) options.tellWindow(change);
      return withSecretsHidden(result);
    },
  };
}
