import type { PermissionMode, SessionMode } from '#shared/chat';
import { ErrorCodes } from '#shared/errors';
import type { ToolCall, ToolDefinition, ToolPicture } from '#shared/host';
import type { LaunchTool, SidecarParams } from '#shared/sidecar';
import { record } from '#shared/values';
import type { HostCall } from '../protocol/host.ts';
import { desktopTools } from './desktop-tools.ts';
import { withFolderInstructions } from './folder-instructions.ts';
import type { ToolOutput } from './output.ts';
import type { AgentTool, ToolContext, ToolOutcome } from './tool.ts';

/** In whose name a tool is run. Read anew for every call, since a turn can change its mode. */
export interface CallOrigin {
  sessionId: string;
  turnId?: string;
  mode: SessionMode;
  permissionMode?: PermissionMode;
  commandShell: string;
}

/** The ways to the tools that run elsewhere. */
export interface HostToolServices {
  host: HostCall;
  output: ToolOutput;
}

interface HostToolOptions extends HostToolServices {
  origin(): CallOrigin;
}

/** What a tool answered, whether it ran in host-core or in the desktop. */
function outcomeOf(answer: unknown): ToolOutcome {
  const { ok, isError, content, pictures, details, errorCode } = record(answer) ?? {};
  const text = typeof content === 'string' ? content : JSON.stringify(content ?? '');
  const outcome: ToolOutcome = { text, isError: isError === true || ok === false };
  if (typeof errorCode === 'string') outcome.errorCode = errorCode;
  if (Array.isArray(pictures)) outcome.pictures = pictures as ToolPicture[];
  const shown = details ?? (typeof content === 'string' ? undefined : content);
  if (shown !== undefined && shown !== null) outcome.details = shown;
  return outcome;
}

async function execute(
  { host, output, origin }: HostToolOptions,
  call: Pick<ToolCall, 'toolName' | 'args'> & { mode?: SessionMode },
  { toolCallId, supportsVision, signal, update }: ToolContext,
): Promise<ToolOutcome> {
  const { timeoutMs } = record(call.args) ?? {};
  const request: ToolCall = { ...origin(), toolCallId, supportsVision, ...call };
  if (typeof timeoutMs === 'number') request.timeoutMs = timeoutMs;
  const stopListening = output.listen(toolCallId, (details) => update({ text: '', details }));
  try {
    return outcomeOf(await host('tools.execute', request, signal));
  } catch (error) {
    if (signal.aborted) {
      void host('tools.abort', { sessionId: request.sessionId, toolCallId }).catch(() => undefined);
    }
    throw error;
  } finally {
    stopListening();
  }
}

/** A tool that host-core runs behind its permission gate, or that the desktop runs itself. */
function plainTool(
  { name, description, parameters }: Pick<ToolDefinition, 'name' | 'description' | 'parameters'>,
  sideBySide: boolean,
  options: HostToolOptions,
): AgentTool {
  return {
    name,
    description,
    parameters,
    sideBySide,
    run: (args, context) => execute(options, { toolName: name, args }, context),
  };
}

/**
 * A plugin's tool while planning: only its harmless actions run. The call names the mode "goal",
 * in which the desktop holds the action against the plugin's own list.
 */
function planningTool(
  tool: LaunchTool,
  harmless: readonly string[],
  options: HostToolOptions,
): AgentTool {
  const { name, description } = tool;
  const allowed = harmless.map((action) => JSON.stringify(action)).join(', ');
  return {
    ...plainTool(tool, true, options),
    description: `${description}\nWhile planning, only these actions: ${allowed}.`,
    async run(args, context) {
      if (harmless.includes(String(args.action))) {
        return await execute(options, { toolName: name, args, mode: 'goal' }, context);
      }
      const text = `While planning, ${name} only takes the actions ${allowed}.`;
      return { text, isError: true, errorCode: ErrorCodes.PLUGIN_DISABLED_IN_PLAN };
    },
  };
}

/** Tools that have no place in a session that is to agree on a goal first. */
const CHANGES_FILES = new Set(['Edit', 'Write']);

/** What can be done from here in the project and on the desktop. */
export interface ProjectTools {
  /** The tools, run in the name of `origin`; which ones depends on its mode at this moment. */
  of(origin: () => CallOrigin): AgentTool[];
}

export async function loadProjectTools(
  services: HostToolServices,
  params: SidecarParams,
  mode: SessionMode,
  signal: AbortSignal,
): Promise<ProjectTools> {
  const { sessionId, pluginTools } = params;
  const { tools: listed } = await services.host('tools.list', { sessionId, mode }, signal);
  const planning = mode !== 'agent';
  return {
    of(origin) {
      const options = { ...services, origin };
      const own = listed
        .filter(({ name }) => !planning || !CHANGES_FILES.has(name))
        .map((tool) => plainTool(tool, tool.risk === 'low', options));
      const desktop = desktopTools(params)
        .filter(({ whilePlanning }) => !planning || whilePlanning)
        .map((tool) => plainTool(tool, tool.sideBySide ?? false, options));
      const launched = pluginTools.flatMap((tool) => {
        const { name, risk, planSafeActions = [] } = tool;
        if (!planning || !name.startsWith('plugin_')) {
          return [plainTool(tool, risk === 'low', options)];
        }
        return planSafeActions.length > 0 ? [planningTool(tool, planSafeActions, options)] : [];
      });
      return [...withFolderInstructions(own, params, services.host), ...desktop, ...launched];
    },
  };
}
