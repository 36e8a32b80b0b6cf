import { randomUUID } from 'node:crypto';
import { CodedError } from '#shared/errors';
import type { PluginExecutionResult } from '#shared/host';
import { contributedKind, factsOf } from '#shared/tools';
import type { Call } from './call.ts';
import { readContributedResult } from './contributed-result.ts';
import type { ToolPorts } from './ports.ts';
import type { PreparedCall, ToolOutput } from './tool.ts';

/** Hands calls of plugin and MCP tools to the desktop and waits for what they come to. */
export class DesktopTools {
  readonly #notify: ToolPorts['notify'];
  readonly #running = new Map<string, (execution: PluginExecutionResult) => void>();

  constructor(notify: ToolPorts['notify']) {
    this.#notify = notify;
  }

  /** Nothing for a tool that is not the desktop's. */
  prepare(call: Call): PreparedCall | undefined {
    const access = { kind: 'run' } as const;
    const contributed = contributedKind(call.toolName);
    if (contributed?.runsIn === 'desktop') {
      return { access, run: (signal) => this.#run(call, contributed.timeoutMs, signal) };
    }
    // The desktop runs its own tools by itself, as the agent does with those of its extensions: both
    // only ask for permission here.
    const { runsIn, asks } = factsOf(call.toolName);
    const isAskedFor = runsIn !== 'host-core' && asks !== undefined;
    return isAskedFor ? { access, run: async () => ({ content: 'Allowed.' }) } : undefined;
  }

  /** False for an execution that nobody waits for any more. */
  resolve(execution: PluginExecutionResult): boolean {
    const settle = this.#running.get(execution.executionId);
    settle?.(execution);
    return settle !== undefined;
  }

  async #run(call: Call, usualTimeoutMs: number, signal: AbortSignal): Promise<ToolOutput> {
    const { toolName, args, sessionId, toolCallId, turnId, mode, timeoutMs, supportsVision } = call;
    const executionId = randomUUID();
    const timeout = AbortSignal.timeout(timeoutMs ?? usualTimeoutMs);
    const stop = AbortSignal.any([signal, timeout]);
    try {
      const { ok, content, errorCode } = await new Promise<PluginExecutionResult>(
        (resolve, reject) => {
          this.#running.set(executionId, resolve);
          stop.addEventListener('abort', () => reject(stop.reason), { once: true });
          const execution = { executionId, toolName, args, sessionId, toolCallId, turnId, mode };
          this.#notify('plugins.execute', execution);
        },
      );
      const output = readContributedResult(content, supportsVision);
      if (ok) return output;
      throw new CodedError(errorCode ?? 'TOOL_FAILED', output.content);
    } catch (error) {
      if (stop.aborted) this.#notify('plugins.cancelExecution', { executionId });
      if (!timeout.aborted || signal.aborted) throw error;
      throw new CodedError('TOOL_TIMEOUT', `${toolName} did not answer in time.`);
    } finally {
      this.#running.delete(executionId);
    }
  }
}
