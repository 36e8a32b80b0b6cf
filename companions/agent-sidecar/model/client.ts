import OpenAI from 'openai';
import type {
  ChatCompletionChunk,
  ChatCompletionCreateParamsStreaming,
  ChatCompletionFunctionTool,
  ChatCompletionMessageParam,
} from 'openai/resources/chat/completions';
import { APP_NAME, APP_VERSION } from '#shared/app';
import type { SessionThinkingLevel, TokenUsage } from '#shared/chat';
import { ErrorCodes } from '#shared/errors';
import type { LaunchProvider } from '#shared/sidecar';
import { ModelFailure, modelFailure } from './failure.ts';

/** The model that a request goes to, and how it shall answer. */
export interface ModelTarget {
  provider: LaunchProvider;
  thinkingLevel: SessionThinkingLevel;
  /** Longest single reply; the model's own limit when absent. */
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

/** Members that some models refuse; a refused one is left out from then on. */
const OPTIONAL_MEMBERS = ['max_tokens', 'reasoning_effort', 'stream_options'] as const;

type ChunkDelta = ChatCompletionChunk.Choice.Delta & {
  reasoning_content?: unknown;
  reasoning?: unknown;
};

function thinkingOptions({ thinkingLevel, provider }: ModelTarget) {
  if (!provider.supportsReasoning || thinkingLevel === 'omit') return {};
  // The wire knows "none" for a model that can do without thinking.
  const effort = thinkingLevel === 'off' ? 'none' : thinkingLevel;
  return { reasoning_effort: effort as ChatCompletionCreateParamsStreaming['reasoning_effort'] };
}

/** The counts as the rest of the product adds them up: no token stands in two of them. */
function usageOf(usage: ChatCompletionChunk['usage']): TokenUsage | undefined {
  if (!usage) return undefined;
  const cached = usage.prompt_tokens_details?.cached_tokens ?? 0;
  const reasoning = usage.completion_tokens_details?.reasoning_tokens ?? 0;
  return {
    inputTokens: Math.max(0, usage.prompt_tokens - cached),
    outputTokens: Math.max(0, usage.completion_tokens - reasoning),
    totalTokens: usage.prompt_tokens + usage.completion_tokens,
    ...(cached ? { cacheReadTokens: cached } : {}),
    ...(reasoning ? { reasoningTokens: reasoning } : {}),
  };
}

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
  const refused = new Map<string, Set<string>>();

  /** Whether the failure names a member that the request can do without. */
  const dropRefused = (failure: ModelFailure, key: string): boolean => {
    if (failure.data.providerStatus !== 400 && failure.data.providerStatus !== 422) return false;
    const known = refused.get(key) ?? new Set();
    const member = OPTIONAL_MEMBERS.find(
      (name) => !known.has(name) && failure.message.includes(name),
    );
    if (!member) return false;
    refused.set(key, known.add(member));
    return true;
  };

  const attempt = async (request: ModelRequest, without: ReadonlySet<string> | undefined) => {
    const { provider, maxTokens } = request.target;
    const body: ChatCompletionCreateParamsStreaming = {
      model: provider.modelId,
      messages: request.messages,
      stream: true,
      stream_options: { include_usage: true },
      ...(request.tools.length > 0 ? { tools: request.tools } : {}),
      ...(maxTokens ? { max_tokens: maxTokens } : {}),
      ...thinkingOptions(request.target),
    };
    for (const member of without ?? []) delete body[member as keyof typeof body];

    const client = new OpenAI({
      apiKey: provider.apiKey || 'none',
      baseURL: provider.baseUrl,
      organization: null,
      project: null,
      defaultHeaders: { 'User-Agent': `${APP_NAME}/${APP_VERSION}`, ...provider.headers },
      maxRetries: 0,
      // Our own limit counts silence; a reply may take as long as it keeps coming.
      timeout: 2 ** 31 - 1,
      logLevel: 'off',
      fetch: options.fetch,
    });
    const idle = new AbortController();
    const silence = setTimeout(() => idle.abort(), idleMs);
    let started = false;
    const reply = new ReplyBuilder(request.onDelta);
    try {
      const stream = await client.chat.completions.create(body, {
        signal: AbortSignal.any([request.signal, idle.signal]),
      });
      for await (const chunk of stream) {
        started = true;
        silence.refresh();
        reply.add(chunk);
      }
      // An aborted stream ends like a finished one.
      request.signal.throwIfAborted();
      idle.signal.throwIfAborted();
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
      const { baseUrl, modelId } = request.target.provider;
      const key = `${baseUrl} ${modelId}`;
      for (;;) {
        try {
          return await attempt(request, refused.get(key));
        } catch (error) {
          if (!(error instanceof ModelFailure) || !dropRefused(error, key)) throw error;
        }
      }
    },
  };
}
