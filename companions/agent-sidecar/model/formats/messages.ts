/*
 * Turns the streamed events of one messages reply into deltas for the listener and, at the end, a
 * finished reply. Each started block is kept in a map by its index, and later deltas extend it
 * there. Stop reason and usage arrive apart from the blocks. Events have to be added in order
 * before finish is called, which derives tool calls, the pieces to send back and the flags from
 * the kept blocks, and throws when no stop reason has come.
 */
import type { HostedSearchRound } from '#shared/chat';
import { usageOf } from '#shared/model-requests';
import { type JsonRecord, record, recordsOf, stringOf, textOf, trimmed } from '#shared/values';
import {
  brokeOff,
  declined,
  type ModelReply,
  newCallId,
  type ReplyCall,
  ReplyReader,
} from '../reply.ts';

interface Block {
  value: JsonRecord;
  /** The type of the block before it. */
  follows: unknown;
  /** The text, thoughts or input of the part so far. */
  streamed: string;
  call?: ReplyCall;
}

function parsed(text: string): JsonRecord | undefined {
  try {
    return record(JSON.parse(text));
  } catch {
    // Input that is still streaming is cut off somewhere, so a failed parse is an expected answer
    // and not an error.
    return undefined;
  }
}

/** Reads the events of "messages". */
export class MessageReader extends ReplyReader {
  /** In their order, by their place in the reply. */
  private readonly blocks = new Map<number, Block>();
  private usage: JsonRecord = {};
  private stopReason?: string;
  private stopped = false;

  get isWhole(): boolean {
    return this.stopReason !== undefined;
  }

  get isDone(): boolean {
    // message_stop alone is not enough: without a stop reason finish would throw.
    return this.stopped && this.isWhole;
  }

  add(event: JsonRecord): void {
    const place = Number(stringOf(event.index));
    switch (event.type) {
      case 'message_start':
        this.count(record(event.message)?.usage);
        break;
      case 'content_block_start':
        this.begin(place, record(event.content_block) ?? {});
        break;
      case 'content_block_delta': {
        const block = this.blocks.get(place);
        if (block) this.extend(block, record(event.delta) ?? {});
        break;
      }
      case 'message_delta':
        this.stopReason = trimmed(record(event.delta)?.stop_reason) ?? this.stopReason;
        this.count(event.usage);
        break;
      case 'message_stop':
        this.stopped = true;
        break;
    }
  }

  /** Later counts take the place of earlier ones; some are left out. */
  private count(usage: unknown): void {
    // A null would otherwise wipe out a known count: input 10 from message_start, then input null
    // with output 25, leaves 10 and 25.
    const told = Object.entries(record(usage) ?? {}).filter(([, value]) => value !== null);
    Object.assign(this.usage, Object.fromEntries(told));
  }

  private begin(place: number, value: JsonRecord): void {
    // Read before the new block goes into the map, or the block would find itself as the one
    // before it.
    const follows = [...this.blocks.values()].at(-1)?.value.type;
    const block: Block = { value: { ...value }, follows, streamed: '' };
    this.blocks.set(place, block);
    switch (value.type) {
      case 'text':
        this.write(block, textOf(value.text));
        break;
      case 'thinking':
        this.think(block, textOf(value.thinking));
        break;
      case 'tool_use':
        // The arguments stay empty here; finish fills them in from the gathered input.
        block.call = { id: newCallId(), name: textOf(value.name), argumentsText: '' };
        this.onDelta({ toolCall: true });
        break;
      case 'server_tool_use':
      case 'web_search_tool_result':
        this.onDelta({ searches: this.searches() });
        break;
    }
  }

  private extend(block: Block, delta: JsonRecord): void {
    const { value } = block;
    switch (delta.type) {
      case 'text_delta':
        this.write(block, textOf(delta.text));
        break;
      case 'thinking_delta':
        this.think(block, textOf(delta.thinking));
        break;
      case 'signature_delta':
        value.signature = textOf(value.signature) + textOf(delta.signature);
        break;
      case 'input_json_delta':
        block.streamed += textOf(delta.partial_json);
        // The parse succeeds only once the JSON is complete, so {"query":"ca reports nothing and
        // the closing brace brings the query out.
        if (value.type === 'server_tool_use' && parsed(block.streamed)) {
          this.onDelta({ searches: this.searches() });
        }
        break;
      case 'citations_delta':
        value.citations = [...recordsOf(value.citations), delta.citation];
        break;
    }
  }

  private write(block: Block, piece: string): void {
    // Citations cut a text into blocks; anything else stands between two texts.
    const goesOn = block.streamed !== '' || block.follows === 'text';
    // Must come after goesOn is worked out, which has to see whether this block had text before
    // this piece.
    block.streamed += piece;
    this.grow('text', piece, goesOn);
  }

  private think(block: Block, piece: string): void {
    this.grow('thinking', piece, block.streamed !== '');
    block.streamed += piece;
  }

  private searches(): HostedSearchRound[] {
    // The whole list is built anew from the blocks on each call, so a round leaves searching once
    // a result block names its id.
    const blocks = [...this.blocks.values()];
    return blocks.flatMap((block) => {
      if (block.value.type !== 'server_tool_use') return [];
      const { id } = block.value;
      const query = trimmed(inputOf(block).query);
      const result = blocks.find(({ value }) => value.tool_use_id === id)?.value;
      const sources = recordsOf(result?.content).flatMap(({ url, title }) =>
        typeof url === 'string' ? [{ url, title: trimmed(title) }] : [],
      );
      // A list of results means completed; a single object in its place means the search failed.
      const outcome = record(result?.content) ? 'failed' : 'completed';
      return {
        id: stringOf(id),
        status: result ? outcome : ('searching' as const),
        ...(query && { query }),
        ...(sources.length > 0 && { sources }),
      };
    });
  }

  finish(): ModelReply {
    const { stopReason } = this;
    if (!stopReason) throw brokeOff();
    const blocks = [...this.blocks.values()];
    const toolCalls = blocks.flatMap((block) => {
      if (!block.call?.name) return [];
      // Some services send the input in one piece.
      const whole = Object.keys(record(block.value.input) ?? {}).length > 0;
      // Streamed input wins. With none, a start input of {"path":"a"} is turned into JSON text,
      // and an empty one gives an empty string.
      return {
        ...block.call,
        argumentsText: block.streamed || (whole ? JSON.stringify(block.value.input) : ''),
      };
    });
    // A refusal that still brought text or a call is returned as a reply.
    if (stopReason === 'refusal' && !this.text && toolCalls.length === 0) throw declined();
    const pieces = blocks.map(pieceOf).filter((piece) => piece !== undefined);
    const searched = blocks.some(({ value }) => value.type === 'server_tool_use');
    // Strings are the ids of calls. Text and calls alone leave the replay out, even text with
    // citations; a thinking or search block brings it in.
    const isPlain = pieces.every((piece) => typeof piece === 'string' || piece.type === 'text');
    return {
      text: this.text,
      thinking: this.thinking,
      toolCalls,
      ...(!isPlain && { replay: { ...this.replay, pieces } }),
      usage: usageOf('anthropic_messages', this.usage),
      cutOff: stopReason === 'max_tokens' || stopReason === 'model_context_window_exceeded',
      ...(stopReason === 'pause_turn' && { paused: true }),
      ...(searched && { searched }),
    };
  }
}

/**
 * Complete streamed input takes the place of what the block started with; broken or absent input
 * falls back to that, then to an empty object.
 */
const inputOf = ({ value, streamed }: Block): JsonRecord =>
  parsed(streamed) ?? record(value.input) ?? {};

/** How the block goes back to the model; nothing for what it cannot take. */
function pieceOf(block: Block): JsonRecord | string | undefined {
  const { value, streamed, call } = block;
  switch (value.type) {
    case 'text': {
      const citations = recordsOf(value.citations);
      if (!streamed.trim()) return undefined;
      return { type: 'text', text: streamed, ...(citations.length > 0 && { citations }) };
    }
    case 'thinking':
      return value.signature
        ? { type: 'thinking', thinking: streamed, signature: value.signature }
        : undefined;
    // This is the same id that finish gives in toolCalls, so the call keeps its place among the
    // pieces.
    case 'tool_use':
      return call?.name ? call.id : undefined;
    case 'server_tool_use':
      return { ...value, input: inputOf(block) };
    case 'redacted_thinking':
    case 'web_search_tool_result':
      return value;
    default:
      return undefined;
  }
}
