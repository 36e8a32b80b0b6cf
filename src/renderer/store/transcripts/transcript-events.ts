import { type AgentEventEnvelope, applyMessageUpdate, type TranscriptMessage } from '#shared/chat';
import { valueAsText } from '#shared/values';
import { applyMessageEnd, upsertMessage } from './message-lists.ts';

/** What a tool call's end does not tell again. */
export interface ToolStart {
  toolName: string;
  args: unknown;
  createdAt: string;
  parentToolCallId?: string;
  agentName?: string;
}

const timeOf = ({ ts }: AgentEventEnvelope) => new Date(ts).toISOString();

export function toolStartOf(
  envelope: AgentEventEnvelope,
  { toolName, args }: Pick<ToolStart, 'toolName' | 'args'>,
): ToolStart {
  const { parentToolCallId, agentName } = envelope;
  return {
    toolName,
    args,
    createdAt: timeOf(envelope),
    ...(parentToolCallId && { parentToolCallId }),
    ...(agentName && { agentName }),
  };
}

/** The members of a row that say which call it shows. */
function callMembers({ toolName, args, parentToolCallId, agentName }: ToolStart) {
  return {
    toolName,
    toolArgs: args,
    ...(parentToolCallId && { parentToolCallId }),
    ...(agentName && { agentName }),
  };
}

type EventOf<Type extends AgentEventEnvelope['event']['type']> = Extract<
  AgentEventEnvelope['event'],
  { type: Type }
>;

function endedRow(
  envelope: AgentEventEnvelope,
  { toolCallId, result, isError, toolUsage }: EventOf<'tool_end'>,
  start: ToolStart | undefined,
  row: TranscriptMessage | undefined,
): TranscriptMessage {
  const completedAt = timeOf(envelope);
  return {
    ...row,
    id: row?.id ?? toolCallId,
    toolCallId,
    role: 'tool',
    content: valueAsText(result),
    ...(start && callMembers(start)),
    ...(row?.toolName && { toolName: row.toolName }),
    ...(row?.toolArgs !== undefined && { toolArgs: row.toolArgs }),
    createdAt: row?.createdAt || start?.createdAt || completedAt,
    toolCompletedAt: completedAt,
    toolDurationMs: start ? Math.max(0, envelope.ts - Date.parse(start.createdAt)) : 0,
    toolStatus: isError ? 'error' : 'success',
    toolResult: result,
    ...(toolUsage && { toolUsage }),
    status: 'complete',
    isError,
  };
}

/**
 * A transcript after one event of its session: the same list when the event says nothing new about
 * it. `start` is what was told of the event's tool call when it began.
 */
export function applyTranscriptEvent(
  messages: TranscriptMessage[],
  envelope: AgentEventEnvelope,
  start?: ToolStart,
): TranscriptMessage[] {
  const { event } = envelope;
  const rowOf = (toolCallId: string) =>
    messages.findLast((message) => message.toolCallId === toolCallId);

  switch (event.type) {
    case 'message_start':
      return messages.some(({ id }) => id === event.message.id)
        ? messages
        : upsertMessage(messages, event.message);
    case 'message_update': {
      const shown = messages.findLast(({ id }) => id === event.message.id);
      return upsertMessage(messages, applyMessageUpdate(shown, event));
    }
    case 'message_end':
      return applyMessageEnd(messages, event);
    case 'tool_start':
      return upsertMessage(messages, {
        id: event.toolCallId,
        toolCallId: event.toolCallId,
        role: 'tool',
        content: '',
        ...callMembers(toolStartOf(envelope, event)),
        createdAt: timeOf(envelope),
        toolStatus: 'running',
        status: 'streaming',
      });
    case 'tool_update': {
      const row = rowOf(event.toolCallId);
      const { partialResult } = event;
      if (partialResult === undefined || row?.toolStatus !== 'running') return messages;
      const content = valueAsText(partialResult);
      return upsertMessage(messages, { ...row, content, toolResult: partialResult });
    }
    case 'tool_end':
      return upsertMessage(messages, endedRow(envelope, event, start, rowOf(event.toolCallId)));
    default:
      return messages;
  }
}
