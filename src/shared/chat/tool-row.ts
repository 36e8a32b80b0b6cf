import type { AgentEvent } from './events.ts';
import type { TranscriptMessage } from './records.ts';

/** The facts that only the start of a tool call tells. */
export interface ToolStart {
  toolName: string;
  args: unknown;
  /** Milliseconds since the epoch. */
  startedAt: number;
  /** Grows with each call that begins. */
  callPlace?: number;
  /** Of a subagent's call: the call that runs the subagent, and its name. */
  parentToolCallId?: string;
  agentName?: string;
}

const timeOf = (milliseconds: number) => new Date(milliseconds).toISOString();

/** The members of a row that say which call it shows. */
export function callMembers({ toolName, args, callPlace, parentToolCallId, agentName }: ToolStart) {
  return {
    toolName,
    toolArgs: args,
    ...(callPlace !== undefined && { callPlace }),
    ...(parentToolCallId && { parentToolCallId }),
    ...(agentName && { agentName }),
  };
}

/** The row that a tool call leaves in the transcript. `endedAt` counts in milliseconds. */
export function endedToolRow(
  {
    toolCallId,
    result,
    isError,
    toolUsage,
  }: Omit<Extract<AgentEvent, { type: 'tool_end' }>, 'type'>,
  endedAt: number,
  start: ToolStart | undefined,
): TranscriptMessage {
  return {
    id: toolCallId,
    role: 'tool',
    content: typeof result === 'string' ? result : (JSON.stringify(result) ?? ''),
    createdAt: timeOf(start?.startedAt ?? endedAt),
    status: 'complete',
    toolCallId,
    toolStatus: isError ? 'error' : 'success',
    toolResult: result,
    toolCompletedAt: timeOf(endedAt),
    isError,
    ...(toolUsage && { toolUsage }),
    ...(start && {
      ...callMembers(start),
      toolDurationMs: Math.max(0, endedAt - start.startedAt),
    }),
  };
}

/** For the model, when nobody knows how far a call has come. */
export const MAY_HAVE_TAKEN_EFFECT =
  'It may have taken effect. Look at what is there before you do it again.';

const INTERRUPTED = `This was interrupted when the application lost the agent. ${MAY_HAVE_TAKEN_EFFECT}`;

/** The row of a call whose end nobody will tell. */
export function interruptedToolRow(toolCallId: string, start: ToolStart): TranscriptMessage {
  const errorCode = 'TOOL_ABORTED';
  const result = {
    content: [{ type: 'text', text: INTERRUPTED }],
    details: { error: INTERRUPTED, code: errorCode },
    errorCode,
  };
  return endedToolRow({ toolCallId, result, isError: true }, start.startedAt, start);
}
