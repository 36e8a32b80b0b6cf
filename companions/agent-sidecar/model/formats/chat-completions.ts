import { usageOf } from '#shared/model-requests';
import { type JsonRecord, record, recordsOf } from '#shared/values';
import {
  brokeOff,
  declined,
  failureOf,
  type ModelReply,
  newCallId,
  type ReplyCall,
  ReplyReader,
} from '../reply.ts';

const THINKING_FIELDS = ['reasoning_content', 'reasoning'] as const;

/** Reads the chunks of "chat/completions". */
export class ChatCompletionReader extends ReplyReader {
  /** The member that carried the thinking, in which the model wants to see it again. */
  private thinkingField?: string;
  private readonly calls: (ReplyCall & { wireId?: unknown; index?: unknown })[] = [];
  /** What the model wants to see again with its calls, by their ids. */
  private readonly extras: JsonRecord = {};
  private usage: unknown;
  private finishReason?: unknown;

  get isWhole(): boolean {
    return Boolean(this.finishReason);
  }

  get isDone(): boolean {
    return this.isWhole && Boolean(this.usage);
  }

  add(chunk: JsonRecord): void {
    if (chunk.object === 'error') throw failureOf(chunk);
    if (chunk.usage) this.usage = chunk.usage;
    const [choice] = recordsOf(chunk.choices);
    if (!choice) return;
    const delta = record(choice.delta) ?? {};
    for (const field of THINKING_FIELDS) {
      const piece = delta[field];
      if (typeof piece !== 'string' || !piece) continue;
      this.grow('thinking', piece, true);
      this.thinkingField = field;
      break;
    }
    // A model that declines says so in a member of its own.
    for (const piece of [delta.content, delta.refusal]) {
      if (typeof piece === 'string') this.grow('text', piece, true);
    }
    for (const piece of recordsOf(delta.tool_calls)) this.addCall(piece);
    if (choice.finish_reason) this.finishReason = choice.finish_reason;
  }

  /** A new id is a new call, also where a service gives no index or the same one to all. */
  private addCall({ id, index, function: part, extra_content: extra }: JsonRecord): void {
    const { name, arguments: argumentsText } = record(part) ?? {};
    let call = this.calls.findLast((known) => known.index === index);
    if (!call || (id && call.wireId && id !== call.wireId)) {
      call = { id: newCallId(), wireId: id, index, name: '', argumentsText: '' };
      this.calls.push(call);
      this.onDelta({ toolCall: true });
    }
    call.wireId ||= id;
    if (extra) this.extras[call.id] = extra;
    if (typeof name === 'string') call.name ||= name;
    if (typeof argumentsText === 'string') call.argumentsText += argumentsText;
  }

  finish(): ModelReply {
    if (!this.finishReason && !this.usage) throw brokeOff();
    const { thinkingField, thinking, extras } = this;
    const toolCalls = this.calls.filter(({ name }) => name);
    if (this.finishReason === 'content_filter' && !this.text && toolCalls.length === 0) {
      throw declined();
    }
    const pieces: JsonRecord[] = [];
    if (thinkingField) pieces.push({ [thinkingField]: thinking });
    if (Object.keys(extras).length > 0) pieces.push({ extra_content: extras });
    return {
      text: this.text,
      thinking,
      toolCalls,
      ...(pieces.length > 0 && { replay: { ...this.replay, pieces } }),
      usage: usageOf('chat_completions', this.usage),
      cutOff: this.finishReason === 'length',
    };
  }
}
