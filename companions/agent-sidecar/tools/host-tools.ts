import type { PermissionMode, SessionMode } from '#shared/chat';
import { ErrorCodes } from '#shared/errors';
import type { ToolCall, ToolDefinition } from '#shared/host';
import type { LaunchTool } from '#shared/sidecar';
import { record } from '#shared/values';
import type { HostCall } from '../protocol/host.ts';
import type { AgentTool, ToolContext, ToolOutcome } from './tool.ts';

/** In whose name a tool is run. Read anew for every call, since a turn can change its mode. */
export interface CallOrigin {
  sessionId: string;
  turnId?: string;
  mode: SessionMode;
  permissionMode?: PermissionMode;
  commandShell: string;
}

export interface HostToolOptions {
  host: HostCall;
  origin(): CallOrigin;
}

/** What a tool answered, whether it ran in host-core or in the desktop. */
function outcomeOf(answer: unknown): ToolOutcome {
  const { ok, isError, content, details, errorCode } = record(answer) ?? {};
  const text = typeof content === 'string' ? content : JSON.stringify(content ?? '');
  const outcome: ToolOutcome = { text, isError: isError === true || ok === false };
  if (typeof errorCode === 'string') outcome.errorCode = errorCode;
  const shown = details ?? (typeof content === 'string' ? undefined : content);
  if (shown !== undefined && shown !== null) outcome.details = shown;
  return outcome;
}

async function execute(
  { host, origin }: HostToolOptions,
  call: Pick<ToolCall, 'toolName' | 'args'> & { mode?: SessionMode },
  { toolCallId, signal }: ToolContext,
): Promise<ToolOutcome> {
  const { timeoutMs } = record(call.args) ?? {};
  const request: ToolCall = { ...origin(), toolCallId, ...call };
  if (typeof timeoutMs === 'number') request.timeoutMs = timeoutMs;
  try {
    return outcomeOf(await host('tools.execute', request, signal));
  } catch (error) {
    if (signal.aborted) {
      void host('tools.abort', { sessionId: request.sessionId, toolCallId }).catch(() => undefined);
    }
    throw error;
  }
}

/** A tool that host-core runs behind its permission gate. */
export function hostTool(definition: ToolDefinition, options: HostToolOptions): AgentTool {
  const { name, description, parameters, risk } = definition;
  return {
    name,
    description,
    parameters,
    sideBySide: risk === 'low',
    run: (args, context) => execute(options, { toolName: name, args }, context),
  };
}

/**
 * A tool of a plugin or an MCP server. While planning only its harmless actions run; such a call
 * names no mode, and the desktop checks it against the session's own.
 */
export function launchTool(
  { name, description, parameters, risk, planSafeActions = [] }: LaunchTool,
  options: HostToolOptions,
): AgentTool {
  return {
    name,
    description,
    parameters,
    sideBySide: risk === 'low',
    async run(args, context) {
      const { mode } = options.origin();
      if (mode === 'agent') return await execute(options, { toolName: name, args }, context);
      if (planSafeActions.includes(String(args.action))) {
        return await execute(options, { toolName: name, args, mode: undefined }, context);
      }
      const allowed = planSafeActions.map((action) => JSON.stringify(action)).join(', ');
      return {
        text: `While planning, ${name} only takes the actions ${allowed}.`,
        isError: true,
        errorCode: ErrorCodes.PLUGIN_DISABLED_IN_PLAN,
      };
    },
  };
}
