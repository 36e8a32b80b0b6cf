/*
 * Builds a transcript row from a tool call's end event and, when there is one, the record of its
 * start. Without that record the row lacks name, arguments and duration, and its creation time
 * falls back to the end.
 */
import type { AgentEvent, TranscriptMessage } from '#shared/chat';
import type { ToolCallStart } from '../turns/tool-calls.ts';

/** The row that a tool call leaves in the transcript. `endedAt` counts in milliseconds. */
export function toolRow(
  { toolCallId, result, isError, toolUsage }: Extract<AgentEvent, { type: 'tool_end' }>,
  endedAt: number,
  start: ToolCallStart | undefined,
): TranscriptMessage {
  const toolCompletedAt = new Date(endedAt).toISOString();
  // `JSON.stringify` answers undefined for an undefined result, hence the empty string. A start at
  // 1000 and an end at 3500 give a duration of 2500; an end before the start gives 0.
  return {
    id: toolCallId,
    role: 'tool',
    content: typeof result === 'string' ? result : (JSON.stringify(result) ?? ''),
    createdAt: start ? new Date(start.startedAt).toISOString() : toolCompletedAt,
    status: 'complete',
    toolCallId,
    toolStatus: isError ? 'error' : 'success',
    toolResult: result,
    toolCompletedAt,
    isError,
    ...(toolUsage && { toolUsage }),
    ...(start && {
      toolName: start.toolName,
      toolArgs: start.args,
      toolDurationMs: Math.max(0, endedAt - start.startedAt),
    }),
    ...(start?.parentToolCallId && { parentToolCallId: start.parentToolCallId }),
    ...(start?.agentName && { agentName: start.agentName }),
  };
}
