import { type JsonRecord, record } from '#shared/values';
import { ServiceError } from '../http.ts';

export interface ToolOffer {
  name: string;
  description: string;
  /** JSON schema of the arguments. */
  parameters: JsonRecord;
}

export interface ToolRequest {
  id: string;
  name: string;
  /** JSON, as the model wrote it. */
  arguments: string;
}

export interface ChatMessage {
  role: 'system' | 'user' | 'assistant' | 'tool';
  text: string;
  images: number;
  /** Of an assistant message. */
  calls: ToolRequest[];
  /** Of a tool message: the call that it answers. */
  callId?: string;
}

/** What a caller of the chat endpoint asks for. */
export interface ChatRequest {
  model: string;
  messages: ChatMessage[];
  tools: ToolOffer[];
  effort?: string;
  stream: boolean;
  /** Whether a stream ends with a count of its tokens. */
  includeUsage: boolean;
}

export function readChatRequest(body: JsonRecord): ChatRequest {
  if (!Array.isArray(body.messages) || body.messages.length === 0) {
    throw new ServiceError(400, "'messages' must be a list with at least one message.", {
      param: 'messages',
    });
  }
  const messages = body.messages.map(readMessage);
  checkCallsAreAnswered(messages);
  const effort = body.reasoning_effort ?? record(body.reasoning)?.effort;
  return {
    model: String(body.model ?? ''),
    messages,
    tools: Array.isArray(body.tools) ? body.tools.flatMap(readTool) : [],
    effort: typeof effort === 'string' ? effort : undefined,
    stream: body.stream === true,
    includeUsage: record(body.stream_options)?.include_usage === true,
  };
}

function readMessage(value: unknown, index: number): ChatMessage {
  const message = record(value);
  const role = message?.role === 'developer' ? 'system' : message?.role;
  if (role !== 'system' && role !== 'user' && role !== 'assistant' && role !== 'tool') {
    throw new ServiceError(400, `'messages[${index}].role' is not a role.`, { param: 'messages' });
  }
  const parts = Array.isArray(message?.content) ? message.content.map(record) : [];
  const calls = Array.isArray(message?.tool_calls) ? message.tool_calls : [];
  return {
    role,
    text:
      typeof message?.content === 'string'
        ? message.content
        : parts.flatMap((part) => (typeof part?.text === 'string' ? [part.text] : [])).join('\n'),
    images: parts.filter((part) => part?.type === 'image_url').length,
    calls: calls.map((call) => {
      const asked = record(record(call)?.function);
      return {
        id: String(record(call)?.id ?? ''),
        name: String(asked?.name ?? ''),
        arguments: String(asked?.arguments ?? ''),
      };
    }),
    callId: typeof message?.tool_call_id === 'string' ? message.tool_call_id : undefined,
  };
}

/** Every call needs its result right behind it, and every result its call. */
function checkCallsAreAnswered(messages: ChatMessage[]): void {
  let open = new Set<string | undefined>();
  for (const message of messages) {
    if (message.role === 'tool' ? !open.delete(message.callId) : open.size > 0) {
      throw new ServiceError(
        400,
        message.role === 'tool'
          ? `No tool call before it has the id '${message.callId}' of this tool message.`
          : `These tool calls have no tool message behind them: ${[...open].join(', ')}.`,
        { param: 'messages' },
      );
    }
    if (message.role !== 'tool') open = new Set(message.calls.map((call) => call.id));
  }
}

function readTool(value: unknown): ToolOffer[] {
  const offer = record(record(value)?.function);
  if (typeof offer?.name !== 'string') return [];
  return [
    {
      name: offer.name,
      description: String(offer.description ?? ''),
      parameters: record(offer.parameters) ?? {},
    },
  ];
}
