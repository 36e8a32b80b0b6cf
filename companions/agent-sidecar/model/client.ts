import OpenAI from 'openai';
import type {
  ChatCompletionChunk,
  ChatCompletionCreateParamsStreaming,
  ChatCompletionFunctionTool,
  ChatCompletionMessageParam,
} from 'openai/resources/chat/completions';
import type { SessionThinkingLevel, TokenUsage } from '#shared/chat';
import { ErrorCodes } from '#shared/errors';
import {
  clientOptions,
  ModelFailure,
  modelFailure,
  modelMembers,
  RefusedMembers,
  usageOf,
} from '#shared/model-requests';
import type { LaunchProvider } from '#shared/sidecar';
import { orAborted } from './pause.ts';

/** The model that a request goes to, and how it shall answer. */
export interface ModelTarget {
  provider: LaunchProvider;
  thinkingLevel: SessionThinkingLevel;
  /** Longest single reply; what the user has set for the model, or its own limit, when absent. */
  maxTokens?: number;
}

export interface ModelRequest {
  target: ModelTarget;
  messages: ChatCompletionMessageParam[];
  tools: ChatCompletionFunctionTool[];
  signal: AbortSignal;
  /** Told of every piece of the reply as it comes. */
  onDelta(delta: { text?: string; thinking?: string; toolCall?: true }): void;
}

export interface ModelReply {
  text: string;
  thinking: string;
  /** The member that carried the thinking, when the model wants to see it again. */
  thinkingField?: 'reasoning_content' | 'reasoning';
  toolCalls: { name: string; argumentsText: string }[];
  usage?: TokenUsage;
  /** The reply ended because it reached its longest length. */
  cutOff: boolean;
}

export interface ModelClient {
  /** One request, tried once. Fails with a `ModelFailure`, or with the reason of the signal. */
  reply(request: ModelRequest): Promise<ModelReply>;
}

type Body = ChatCompletionCreateParamsStreaming;

type ChunkDelta = ChatCompletionChunk.Choice.Delta & {
  reasoning_content?: unknown;
  reasoning?: unknown;
};

/** Puts the pieces of a streamed reply together. */
class ReplyBuilder {
  private text = '';
  private thinking = '';
  private thinkingField: ModelReply['thinkingField'];
  private readonly calls: {
    id?: string;
    index?: number;
    name: string;
    argumentsText: string;
  }[] = [];
  private usage: ChatCompletionChunk['usage'];
  private finishReason: string | undefined;

  constructor(private readonly onDelta: ModelRequest['onDelta']) {}

  add(chunk: ChatCompletionChunk): void {
    if (chunk.usage) this.usage = chunk.usage;
    const choice = chunk.choices?.[0];
    if (!choice) return;
    if (choice.finish_reason) this.finishReason = choice.finish_reason;
    const delta: ChunkDelta = choice.delta ?? {};
    for (const field of ['reasoning_content', 'reasoning'] as const) {
      const piece = delta[field];
      if (typeof piece !== 'string' || !piece) continue;
      this.thinking += piece;
      this.thinkingField = field;
      this.onDelta({ thinking: piece });
      break;
    }
    if (typeof delta.content === 'string' && delta.content) {
      this.text += delta.content;
      this.onDelta({ text: delta.content });
    }
    for (const piece of delta.tool_calls ?? []) this.addCall(piece);
  }

  /** A new id is a new call, also where a service gives no index or the same one to all. */
  private addCall(piece: ChatCompletionChunk.Choice.Delta.ToolCall): void {
    const { id, index, function: { name = '', arguments: argumentsText = '' } = {} } = piece;
    let call = this.calls.findLast((known) => known.index === index);
    if (!call || (id && call.id && id !== call.id)) {
      call = { id, index, name: '', argumentsText: '' };
      this.calls.push(call);
      this.onDelta({ toolCall: true });
    }
    call.id ||= id;
    call.name ||= name;
    call.argumentsText += argumentsText;
  }

  finish(): ModelReply {
    if (!this.finishReason && !this.usage) {
      throw new ModelFailure(ErrorCodes.STREAM_FAILED, 'The reply broke off', { retriable: true });
    }
    return {
      text: this.text,
      thinking: this.thinking,
      thinkingField: this.thinkingField,
      toolCalls: this.calls.filter(({ name }) => name),
      usage: usageOf(this.usage),
      cutOff: this.finishReason === 'length',
    };
  }
}

export function createModelClient(options: {
  fetch: typeof fetch;
  /** How long a reply may stay silent. */
  idleMs: number;
}): ModelClient {
  const { idleMs } = options;
  const refused = new RefusedMembers();

  const attempt = async (request: ModelRequest) => {
    const { provider, thinkingLevel } = request.target;
    const { maxTokens, maxTokensSource } = provider.modelConfig ?? {};
    // What is published of a model is only a guess at what it can do.
    const longest = request.target.maxTokens ?? (maxTokensSource === 'user' && maxTokens);
    const body: Body = {
      ...modelMembers(provider, thinkingLevel, longest || undefined),
      messages: request.messages,
      stream: true,
      stream_options: { include_usage: true },
      ...(request.tools.length > 0 ? { tools: request.tools } : {}),
    };
    refused.leaveOut(body, provider);

    const client = new OpenAI({
      ...clientOptions(provider),
      // Our own limit counts silence; a reply may take as long as it keeps coming.
      timeout: 2 ** 31 - 1,
      fetch: options.fetch,
    });
    const idle = new AbortController();
    const silence = setTimeout(() => idle.abort(), idleMs);
    const end = AbortSignal.any([request.signal, idle.signal]);
    let started = false;
    const reply = new ReplyBuilder(request.onDelta);
    const read = async () => {
      const stream = await client.chat.completions.create(body, { signal: end });
      for await (const chunk of stream) {
        if (end.aborted) break;
        started = true;
        silence.refresh();
        reply.add(chunk);
      }
    };
    try {
      // Who stops a reply does not wait until its connection has heard of it.
      await orAborted(read(), end);
      // An aborted stream ends like a finished one.
      end.throwIfAborted();
      return reply.finish();
    } catch (error) {
      request.signal.throwIfAborted();
      if (idle.signal.aborted) {
        const seconds = Math.round(idleMs / 1000);
        throw new ModelFailure(
          ErrorCodes.TIMEOUT,
          `The model sent nothing for ${seconds} seconds`,
          { retriable: true },
        );
      }
      throw modelFailure(error, provider, started);
    } finally {
      clearTimeout(silence);
    }
  };

  return {
    async reply(request) {
      const { provider } = request.target;
      for (;;) {
        try {
          return await attempt(request);
        } catch (error) {
          if (!(error instanceof ModelFailure) || !refused.learn(error, provider)) throw error;
        }
      }
    },
  };
}
