import type { InvokeInternal } from '#main/core';
import { SESSION_COLLABORATION_OPERATIONS, type SessionCollaboration } from '#main/turn-queue';
import { CodedError } from '#shared/errors';
import type { RequestKey, SessionPushes } from '#shared/ipc';
import { record, trimmed } from '#shared/values';
import { withRealFolder } from './folders.ts';
import { CONTROL_OPERATION_SPECS, type ControlOperation, type ControlRisk } from './operations.ts';
import { mcpControlRendererEvent } from './renderer-event.ts';
import { stripSecretMaterial, withSecretsHidden } from './secrets.ts';

export interface ControlInvocation {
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
  /** The risk of a call, which certain arguments raise; nothing for an unknown operation. */
  riskOf(operation: string, args: readonly unknown[]): ControlRisk | undefined;
  /** Runs an operation as the window's own request does. The window has been told when it answers. */
  invoke(call: ControlInvocation): Promise<unknown>;
}

export interface DesktopControlOptions {
  invokeInternal: InvokeInternal;
  collaboration: Pick<SessionCollaboration, 'invoke'>;
  tellWindow(change: SessionPushes['sessionsChanged']): void;
}

const MAX_ARGUMENT_ITEMS = 32;

/**
 * Some requests of harmless operations are dangerous: they let an agent work unasked, or cut a
 * chat.
 */
function isDangerousRequest(operation: string, request: unknown): boolean {
  if (operation !== 'session/create' && operation !== 'agent/prompt') return false;
  const { permissionMode, truncateFromMessageId, truncateBefore } = record(request) ?? {};
  return (
    (permissionMode ?? 'ask') !== 'ask' ||
    (truncateFromMessageId ?? truncateBefore ?? undefined) !== undefined
  );
}

const OPERATIONS: readonly ControlOperation[] = [
  ...CONTROL_OPERATION_SPECS.map(({ channelKey: _, ...operation }) => operation),
  ...SESSION_COLLABORATION_OPERATIONS.map(({ argumentShape, ...operation }) => ({
    ...operation,
    argumentShape: [argumentShape],
    pluginOnly: true as const,
  })),
];
const RISKS = new Map(OPERATIONS.map(({ id, risk }) => [id, risk]));
/** The requests behind the operations. */
const KEYS = new Map<string, RequestKey>(
  CONTROL_OPERATION_SPECS.map(({ id, channelKey }) => [id, channelKey]),
);

const riskOf: DesktopControl['riskOf'] = (operation, [request]) =>
  isDangerousRequest(operation, request) ? 'dangerous' : RISKS.get(operation);

export function createMcpControlController(options: DesktopControlOptions): DesktopControl {
  /** Others may send anything, as a page may: the handlers check what they get. */
  const ask = options.invokeInternal as (key: RequestKey, ...args: unknown[]) => Promise<unknown>;

  return {
    operations: OPERATIONS,
    riskOf,

    async invoke(call) {
      const { operation, args: given = [], source } = call;
      if (!trimmed(operation)) throw new CodedError('INVALID_PARAMS', 'operation is required');
      const risk = riskOf(operation, Array.isArray(given) ? given : []);
      if (!risk) throw new CodedError('NOT_FOUND', `operation is not exposed: ${operation}`);
      if (!Array.isArray(given)) throw new CodedError('INVALID_PARAMS', 'args must be an array');
      if (given.length > MAX_ARGUMENT_ITEMS) {
        throw new CodedError('INVALID_PARAMS', 'too many IPC arguments');
      }
      if (risk === 'dangerous' && call.confirm !== true) {
        const message = `confirm=true is required for ${operation}`;
        throw new CodedError('CONFIRMATION_REQUIRED', message);
      }

      const args = await withRealFolder(operation, given.map(stripSecretMaterial));
      const key = KEYS.get(operation);
      const result = key
        ? await ask(key, ...args)
        : await options.collaboration.invoke({ ...call, args });
      const change = mcpControlRendererEvent({ id: operation, args, result, source });
      if (change) options.tellWindow(change);
      return withSecretsHidden(result);
    },
  };
}
