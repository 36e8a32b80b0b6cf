import { cutOffResult, type PermissionMode, type SessionMode } from '#shared/chat';
import { ErrorCodes, stableCode } from '#shared/errors';
import type { ToolCall, ToolPicture } from '#shared/host';
import { isRpcTimeoutError } from '#shared/rpc';
import type { LaunchTool, SidecarParams } from '#shared/sidecar';
import { factsOf, leavesNothing } from '#shared/tools';
import { record, stringOf } from '#shared/values';
import type { Conversation } from '../context/conversation.ts';
import { newPictureFile } from '../pictures/kept.ts';
import { STILL_PLANNING } from '../prompts/planning.ts';
import type { HostCall } from '../protocol/host.ts';
import { desktopTools } from './desktop-tools.ts';
import { withFolderInstructions } from './folder-instructions.ts';
import type { ToolOutput } from './output.ts';
import type { AgentTool, ExtensionTool, ToolContext, ToolOutcome } from './tool.ts';

/** In whose name a tool is run. Read anew for every call, since a turn can change its mode. */
export interface CallOrigin {
  sessionId: string;
  turnId?: string;
  mode: SessionMode;
  permissionMode?: PermissionMode;
  commandShell: string;
  memory?: string;
}

/** The ways to the tools that run elsewhere. */
export interface HostToolServices {
  host: HostCall;
  output: ToolOutput;
}

interface HostToolOptions extends HostToolServices {
  origin(): CallOrigin;
}

/** Reads the result of a tool, whether it ran in host-core or in the desktop. */
function outcomeOf(answer: unknown, sessionId: string): ToolOutcome {
  const { ok, isError, content, pictures, details, errorCode } = record(answer) ?? {};
  const text = typeof content === 'string' ? content : JSON.stringify(content ?? '');
  const outcome: ToolOutcome = { text, isError: isError === true || ok === false };
  if (typeof errorCode === 'string') outcome.errorCode = errorCode;
  if (Array.isArray(pictures)) {
    outcome.pictures = (pictures as ToolPicture[]).map((picture) => ({
      ...picture,
      file: newPictureFile(sessionId),
    }));
  }
  const shown = details ?? (typeof content === 'string' ? undefined : content);
  if (shown !== undefined && shown !== null) outcome.details = shown;
  return outcome;
}

/** The program is gone, or said nothing. What it had begun may go on without it. */
const wasLost = (error: unknown) =>
  stableCode(error) === ErrorCodes.HOST_UNAVAILABLE || isRpcTimeoutError(error);

async function execute(
  { host, output, origin }: HostToolOptions,
  call: Pick<ToolCall, 'toolName' | 'args'> & { mode?: SessionMode },
  { toolCallId, supportsVision, signal, interrupted, update }: ToolContext,
): Promise<ToolOutcome> {
  // Models write numbers as texts now and then.
  const timeoutMs = Number(stringOf(record(call.args)?.timeoutMs));
  const request: ToolCall = { ...origin(), toolCallId, supportsVision, ...call };
  if (timeoutMs > 0) request.timeoutMs = timeoutMs;
  const { sessionId } = request;
  let shown: unknown;
  const stopListening = output.listen(toolCallId, (details) => {
    shown = details;
    update({ text: '', details });
  });
  // The user has said something else in place of an answer to the question for leave.
  const withdraw = () =>
    void host('tools.withdraw', { sessionId, toolCallId }).catch(() => undefined);
  interrupted.addEventListener('abort', withdraw);
  try {
    return outcomeOf(await host('tools.execute', request, signal), sessionId);
  } catch (error) {
    if (signal.aborted) {
      void host('tools.abort', { sessionId, toolCallId }).catch(() => undefined);
    } else if (wasLost(error)) {
      const why = `The application lost the program that ran ${call.toolName}.`;
      const isHarmless = leavesNothing(factsOf(call.toolName));
      const errorCode = stableCode(error);
      return { ...cutOffResult({ why, shown, isHarmless, errorCode }), isError: true };
    }
    throw error;
  } finally {
    interrupted.removeEventListener('abort', withdraw);
    stopListening();
  }
}

/** The tool, refused for as long as its agent plans. */
export const onlyWhenActing = (tool: AgentTool, mode: () => SessionMode): AgentTool => ({
  ...tool,
  async run(args, context) {
    if (mode() === 'agent') return await tool.run(args, context);
    const text =
      tool.facts.does === 'reads'
        ? `${tool.name} works again once the planning is over. Plan without it.`
        : STILL_PLANNING;
    return { text, isError: true, errorCode: ErrorCodes.TOOL_DISABLED_IN_PLAN };
  },
});

/** A tool of an extension, once the user has allowed it where they want to be asked. */
export const onlyWithLeave = (tool: ExtensionTool, options: HostToolOptions): AgentTool => ({
  ...tool,
  async run(args, context) {
    const leave = await execute(options, { toolName: tool.askedAs, args }, context);
    return leave.isError ? leave : await tool.run(args, context);
  },
});

/**
 * A tool that host-core runs behind its permission gate, or the desktop. While planning, of some
 * only the harmless actions run. Such a call names the mode "goal", in which the desktop holds the
 * action against the plugin's own list.
 */
function projectTool(
  { name, description, parameters, ...own }: LaunchTool,
  options: HostToolOptions,
): AgentTool {
  const facts = factsOf(name, own);
  const plain: AgentTool = {
    name,
    description,
    parameters,
    facts,
    run: (args, context) => execute(options, { toolName: name, args }, context),
  };
  if (facts.whilePlanning === 'works') return plain;
  const { planSafeActions: harmless } = facts;
  if (!harmless) return onlyWhenActing(plain, () => options.origin().mode);
  const allowed = harmless.map((action) => JSON.stringify(action)).join(', ');
  return {
    ...plain,
    async run(args, context) {
      if (options.origin().mode === 'agent') return await plain.run(args, context);
      if (harmless.includes(stringOf(args.action))) {
        return await execute(options, { toolName: name, args, mode: 'goal' }, context);
      }
      const text = allowed
        ? `While planning, ${name} only takes the actions ${allowed}.`
        : STILL_PLANNING;
      return { text, isError: true, errorCode: ErrorCodes.PLUGIN_DISABLED_IN_PLAN };
    },
  };
}

/** The tools that work in the project and on the desktop. */
export interface ProjectTools {
  /**
   * The tools, run in the name of `origin` for the agent that has the conversation. They are the
   * same in every mode, and some of them refuse while the agent plans.
   */
  of(
    origin: () => CallOrigin,
    conversation: Pick<Conversation, 'instructions' | 'entries' | 'memory'>,
  ): AgentTool[];
}

export async function loadProjectTools(
  services: HostToolServices,
  params: SidecarParams,
  signal: AbortSignal,
): Promise<ProjectTools> {
  const { sessionId, pluginTools } = params;
  const { tools: listed } = await services.host('tools.list', { sessionId, mode: 'agent' }, signal);
  return {
    of(origin, conversation) {
      const remembering = () => ({ ...origin(), memory: conversation.memory });
      const options = { ...services, origin: remembering };
      const all = [...listed, ...desktopTools(params), ...pluginTools];
      const tools = all.map((tool) => projectTool(tool, options));
      return withFolderInstructions(tools, params, conversation, services.host);
    },
  };
}
