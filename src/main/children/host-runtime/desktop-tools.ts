import type { Contributions, PluginToolContext } from '#main/contributions';
import type { SessionProjects } from '#main/core';
import type { Logger } from '#main/log';
import { SESSION_MODES, type SessionMode } from '#shared/chat';
import { CodedError, messageOf, stableCode } from '#shared/errors';
import type { HostClient, HostNotifications, PluginExecutionResult } from '#shared/host';

export type PluginExecutionRequest = HostNotifications['plugins.execute'];

export interface DesktopToolsOptions {
  sessionProjects: Pick<SessionProjects, 'of'>;
  contributions: Pick<Contributions, 'find'>;
  userMcp: {
    callTool(
      fullName: string,
      args: unknown,
      projectPath?: string,
      sessionId?: string,
      signal?: AbortSignal,
    ): Promise<unknown>;
  };
  pluginActiveInProject(pluginId: string, projectPath?: string): boolean;
  /** False for a turn that has ended, or is being ended. */
  isTurnDispatchable(sessionId: string, turnId?: string): boolean;
  logger: Pick<Logger, 'app'>;
}

type Outcome = Omit<PluginExecutionResult, 'executionId'>;

const succeeded = (result: unknown): Outcome => ({ ok: true, content: result ?? null });
const failed = (errorCode: string, error: string): Outcome => ({
  ok: false,
  errorCode,
  content: { error },
});

const MODES: ReadonlySet<unknown> = new Set(SESSION_MODES);
const sessionMode = (value: unknown) => (MODES.has(value) ? (value as SessionMode) : undefined);

/** Error codes that the agent is told beside the message. Others are the plugin's own affair. */
const KEPT_CODES: Readonly<Record<string, string>> = {
  PERMISSION_DENIED: 'PERMISSION_DENIED',
  TOOL_ABORTED: 'TOOL_ABORTED',
  PLUGIN_TOOL_ABORTED: 'TOOL_ABORTED',
};

/** Runs the tools of plugins and of the user's MCP servers, which host-core hands back. */
export function createDesktopTools(options: DesktopToolsOptions) {
  const { sessionProjects, contributions, userMcp, logger } = options;
  /** By execution: ends what host-core no longer waits for. */
  const running = new Map<string, AbortController>();

  async function runMcpTool(
    { toolName, args, sessionId }: PluginExecutionRequest,
    signal: AbortSignal,
    project?: string,
  ) {
    try {
      return succeeded(await userMcp.callTool(toolName, args, project, sessionId, signal));
    } catch (error) {
      return failed(stableCode(error) ?? 'TOOL_FAILED', messageOf(error));
    }
  }

  /** The session is read only when the request does not tell the mode. */
  async function contextOf(
    host: HostClient,
    request: PluginExecutionRequest,
  ): Promise<PluginToolContext> {
    const { sessionId, turnId } = request;
    const mode = sessionMode(request.mode);
    if (mode || !sessionId) return { sessionId, turnId, mode };
    const answer = await host.call('session.get', { id: sessionId }).catch(() => undefined);
    const session = answer?.session;
    return {
      sessionId,
      turnId,
      mode: sessionMode(session?.mode),
      modelKey:
        session?.providerId && session.modelId
          ? `${session.providerId}/${session.modelId}`
          : undefined,
      thinkingLevel: session?.thinkingLevel,
    };
  }

  async function runPluginTool(
    host: HostClient,
    request: PluginExecutionRequest,
    signal: AbortSignal,
    project?: string,
  ) {
    const { toolName, args, toolCallId } = request;
    const tool = contributions.find('tools', toolName);
    if (!tool) return failed('TOOL_NOT_FOUND', `plugin tool not loaded: ${toolName}`);
    const { pluginId } = tool;
    if (!options.pluginActiveInProject(pluginId, project)) {
      const message = `plugin tool ${toolName} is not enabled for this project`;
      return failed('TOOL_NOT_FOUND', message);
    }
    const context = await contextOf(host, request);
    if (!options.isTurnDispatchable(request.sessionId ?? '', request.turnId)) {
      const message = `turn ${request.turnId ?? '(none)'} is no longer dispatchable`;
      return failed('TOOL_TURN_CANCELLED', message);
    }

    let outcome: Outcome;
    try {
      outcome = succeeded(await tool.execute(args, { ...context, signal }));
    } catch (error) {
      outcome = failed(KEPT_CODES[String(stableCode(error))] ?? 'TOOL_FAILED', messageOf(error));
    }
    logger.app('plugin', 'info', 'plugin tool executed', {
      toolCallId,
      pluginId,
      data: { toolName, ok: outcome.ok },
    });
    return outcome;
  }

  return {
    /** Ends a tool that nobody waits for any more. */
    cancel(executionId: string): void {
      running.get(executionId)?.abort(new CodedError('TOOL_ABORTED', 'Tool execution aborted'));
    },

    /** Runs the tool and tells the host-core that asked what came of it. Never fails. */
    async execute(host: HostClient, request: PluginExecutionRequest): Promise<void> {
      const { executionId, toolName, sessionId } = request;
      const work = new AbortController();
      running.set(executionId, work);
      const project = sessionId === undefined ? undefined : await sessionProjects.of(sessionId);
      const outcome = toolName.startsWith('mcp_')
        ? await runMcpTool(request, work.signal, project)
        : await runPluginTool(host, request, work.signal, project);
      running.delete(executionId);
      const resolve = (what: Outcome) =>
        host.call('plugins.resolveExecution', { executionId, ...what });
      try {
        // A result may be too long, or too deep to be written down. The turn would wait for it.
        await resolve(outcome).catch((error) => resolve(failed('TOOL_FAILED', messageOf(error))));
      } catch (error) {
        logger.app('plugin', 'warn', 'plugin execution resolve failed', { data: messageOf(error) });
      }
    },
  };
}
