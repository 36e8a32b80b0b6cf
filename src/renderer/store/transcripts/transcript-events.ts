import {
  type AgentEventEnvelope,
  applyMessageUpdate,
  callMembers,
  endedToolRow,
  inCallOrder,
  type ToolStart,
  type TranscriptMessage,
} from '#shared/chat';
import { valueAsText } from '#shared/values';
import { applyMessageEnd, upsertMessage } from './message-lists.ts';

const timeOf = ({ ts }: AgentEventEnvelope) => new Date(ts).toISOString();

export function toolStartOf(
  envelope: AgentEventEnvelope,
  { toolName, args, callPlace }: Pick<ToolStart, 'toolName' | 'args' | 'callPlace'>,
): ToolStart {
  const { ts, parentToolCallId, agentName } = envelope;
  return {
    toolName,
    args,
    startedAt: ts,
    callPlace,
    ...(parentToolCallId && { parentToolCallId }),
    ...(agentName && { agentName }),
  };
}

type EventOf<Type extends AgentEventEnvelope['event']['type']> = Extract<
  AgentEventEnvelope['event'],
  { type: Type }
>;

/**
 * Name and arguments of the shown row count more than the event's: they may have come whole from
 * host-core.
 */
function endedRow(
  { ts }: AgentEventEnvelope,
  event: EventOf<'tool_end'>,
  start: ToolStart | undefined,
  row: TranscriptMessage | undefined,
): TranscriptMessage {
  const ended = endedToolRow(event, ts, start);
  if (!row) return ended;
  return {
    ...row,
    ...ended,
    id: row.id,
    ...(row.toolName && { toolName: row.toolName }),
    ...(row.toolArgs !== undefined && { toolArgs: row.toolArgs }),
    createdAt: row.createdAt || ended.createdAt,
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
    case 'message_start': {
      const at = messages.findLastIndex(({ id }) => id === event.message.id);
      const shown = messages[at];
      if (!shown) return upsertMessage(messages, event.message);
      // A prompt that had to wait for others stands where it is answered, not where it was sent.
      const hasWaited = shown.role === 'user' && at < messages.length - 1;
      return hasWaited ? [...messages.toSpliced(at, 1), shown] : messages;
    }
    case 'message_update': {
      const shown = messages.findLast(({ id }) => id === event.message.id);
      return upsertMessage(messages, applyMessageUpdate(shown, event));
    }
    case 'message_end':
      return applyMessageEnd(messages, event);
    case 'tool_start': {
      // A page that comes late is told again, and may know more of the call by then.
      if (rowOf(event.toolCallId)?.toolStatus === 'running') return messages;
      const shown = upsertMessage(messages, {
        id: event.toolCallId,
        toolCallId: event.toolCallId,
        role: 'tool',
        content: '',
        ...callMembers(toolStartOf(envelope, event)),
        createdAt: timeOf(envelope),
        toolStatus: 'running',
        status: 'streaming',
      });
      return event.callPlace === undefined ? shown : inCallOrder(shown);
    }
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
