import type { JsonRecord } from '#shared/values';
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
  /** Its model gets back what only it can read of the call. */
  isSigned?: boolean;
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

/** A request to the model, whichever format it came in. */
export interface ChatRequest {
  model: string;
  messages: ChatMessage[];
  tools: ToolOffer[];
  /** Whether the model may search the web by itself. */
  webSearch: boolean;
  effort?: string;
  /** Whether the caller wants to read the thoughts. */
  showsThoughts: boolean;
  stream: boolean;
}

/** A refusal in which the member of the request is named that is wrong. */
export const wrong = (param: string, message: string) => new ServiceError(400, message, { param });

export const newMessage = (role: ChatMessage['role'], text = ''): ChatMessage => ({
  role,
  text,
  images: 0,
  calls: [],
});

/** Every call needs its result right behind it, and every result its call. */
export function checkCallsAreAnswered(messages: ChatMessage[], param: string): void {
  let open = new Set<string | undefined>();
  for (const message of messages) {
    const isResult = message.role === 'tool';
    if (isResult ? !open.delete(message.callId) : open.size > 0) {
      throw wrong(
        param,
        isResult
          ? `No tool call before it has the id '${message.callId}' of this tool message.`
          : `These tool calls have no tool message behind them: ${[...open].join(', ')}.`,
      );
    }
    if (!isResult) open = new Set(message.calls.map((call) => call.id));
  }
  if (open.size > 0) {
    throw wrong(
      param,
      `These tool calls have no tool message behind them: ${[...open].join(', ')}.`,
    );
  }
}
