/*
 * Each method turns one finished tool call into one log line under `tool`: `ended` for a call
 * whose end event arrived, `interrupted` for one cut off by the exit of its process. Neither keeps
 * state; the record of the call's start supplies the name and the start time that the duration is
 * counted from.
 */
import { type Logger, summarizeToolResult } from '#main/log';
import type { AgentEvent, AgentEventEnvelope } from '#shared/chat';
import type { RunningToolCall } from '../turns/tool-calls.ts';

/** Writes down how long the agent's tool calls took, and nothing of what they did. */
export function createToolLog(logger: Pick<Logger, 'app'>) {
  return {
    ended(
      { sessionId, turnId, ts }: AgentEventEnvelope,
      { toolCallId, isError, result }: Extract<AgentEvent, { type: 'tool_end' }>,
      start: RunningToolCall | undefined,
    ): void {
      const summary = summarizeToolResult(result);
      // The first string of the two wins, so a number in `errorCode` gives way to a string in
      // `code`. With no string in either, the line carries no code.
      const code = [summary.errorCode, summary.code].find((value) => typeof value === 'string');
      const message = isError ? 'tool execution failed' : 'tool execution completed';
      // A refusal or a failed command is part of the work: the agent goes on from it.
      logger.app('tool', isError ? 'warn' : 'info', message, {
        sessionId,
        turnId: turnId ?? start?.turnId,
        toolCallId,
        parentToolCallId: start?.parentToolCallId,
        agentName: start?.agentName,
        ...(code !== undefined && { code }),
        data: {
          toolName: start?.toolName ?? 'unknown',
          outcome: isError ? 'error' : 'success',
          ...(start && { durationMs: Math.max(0, ts - start.startedAt) }),
          result: summary,
        },
      });
    },

    // `args` is taken out here because the rest of the call is spread into the line, and its
    // arguments would go along.
    interrupted(
      { toolName, startedAt, args: _, ...call }: RunningToolCall,
      exit: { code: number | null; signal: string | null },
    ): void {
      logger.app('tool', 'warn', 'tool execution interrupted', {
        ...call,
        data: {
          toolName,
          outcome: 'interrupted',
          durationMs: Math.max(0, Date.now() - startedAt),
          reason: 'agent_sidecar_exit',
          exitCode: exit.code,
          signal: exit.signal,
        },
      });
    },
  };
}
