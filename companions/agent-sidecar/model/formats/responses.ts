import type { HostedSearchRound } from '#shared/chat';
import { usageOf } from '#shared/model-requests';
import { type JsonRecord, record, recordsOf, stringOf, trimmed } from '#shared/values';
import {
  brokeOff,
  declined,
  failureOf,
  type ModelReply,
  newCallId,
  type ReplyCall,
  ReplyReader,
} from '../reply.ts';

/** One item of the output: thoughts, a message, a call or a search. */
interface Item {
  /** As the service last described it. */
  value: JsonRecord;
  /** The text, or the arguments of a call, so far. */
  streamed: string;
  isDone?: boolean;
  call?: ReplyCall;
}

const textOf = ({ content }: JsonRecord) =>
  recordsOf(content)
    .map(({ text, refusal }) => stringOf(text ?? refusal))
    .join('');

const thoughtsOf = ({ summary, content }: JsonRecord) =>
  [recordsOf(summary), recordsOf(content)]
    .map((parts) => parts.map(({ text }) => stringOf(text)).join('\n\n'))
    .find(Boolean) ?? '';

const KINDS: Record<string, string> = { open_page: 'openPage', find_in_page: 'findInPage' };

function roundOf({ id, status, action }: JsonRecord): HostedSearchRound {
  const { type, query, queries, pattern, url, sources } = record(action) ?? {};
  const [asked] = [query, ...(Array.isArray(queries) ? queries : []), pattern].flatMap(
    (text) => trimmed(text) ?? [],
  );
  const found = recordsOf(sources).flatMap((source) => {
    const address = trimmed(source.url);
    return address ? [{ url: address, title: trimmed(source.title) }] : [];
  });
  const kind = KINDS[stringOf(type)];
  return {
    id: stringOf(id),
    status: status === 'completed' || status === 'failed' ? status : 'searching',
    ...(kind && { kind }),
    ...(asked && { query: asked }),
    ...(typeof url === 'string' && { url }),
    ...(found.length > 0 && { sources: found }),
  };
}

/** Reads the events of "responses". */
export class ResponseReader extends ReplyReader {
  /** In the order of the output, by their place in it; by their ids where that is not told. */
  private readonly items = new Map<unknown, Item>();
  /** The pages that the text cites, with their titles. */
  private readonly cited = new Map<string, string | undefined>();
  /** The part of the thoughts that is being written. */
  private thought?: { item: Item; part: unknown };
  /** The response at its end. */
  private response?: JsonRecord;

  get isWhole(): boolean {
    return this.response !== undefined;
  }

  get isDone(): boolean {
    return this.isWhole;
  }

  add(event: JsonRecord): void {
    const { type, delta } = event;
    const item = record(event.item);
    const place = event.output_index ?? event.item_id ?? item?.id;
    const piece = typeof delta === 'string' ? delta : '';
    switch (type) {
      case 'response.output_item.added':
      case 'response.output_item.done':
        this.take(place, item, type === 'response.output_item.done');
        break;
      case 'response.output_text.delta':
      case 'response.refusal.delta':
        this.write(this.at(place, 'message'), piece);
        break;
      case 'response.reasoning_summary_text.delta':
        this.think(place, piece, event.summary_index);
        break;
      case 'response.reasoning_text.delta':
        this.think(place, piece, 'all');
        break;
      case 'response.function_call_arguments.delta':
        this.at(place, 'function_call').streamed += piece;
        break;
      case 'response.completed':
      case 'response.incomplete':
        this.end(record(event.response) ?? {});
        break;
      case 'response.failed':
        throw failureOf(record(event.response)?.error);
      case 'error':
        throw failureOf(event.error ?? event);
      // Other events repeat parts of the finished item.
    }
  }

  /** The item at a place; some services do not announce it. */
  private at(place: unknown, type: string): Item {
    let item = this.items.get(place);
    if (!item) {
      item = { value: { type }, streamed: '' };
      this.items.set(place, item);
    }
    return item;
  }

  private take(place: unknown, value: JsonRecord | undefined, isDone: boolean): void {
    if (!value) return;
    const item = this.at(place, stringOf(value.type));
    item.value = value;
    item.isDone = isDone;
    switch (value.type) {
      case 'function_call':
        if (!item.call) {
          item.call = { id: newCallId(), name: '', argumentsText: '' };
          this.onDelta({ toolCall: true });
        }
        break;
      case 'web_search_call':
        this.onDelta({ searches: this.searches() });
        break;
      case 'message':
        if (!isDone) break;
        this.write(item, textOf(value).slice(item.streamed.length));
        if (this.cite(value)) this.onDelta({ searches: this.searches() });
        break;
      case 'reasoning':
        if (isDone && !item.streamed) this.think(place, thoughtsOf(value), 'all');
        break;
    }
  }

  private write(item: Item, piece: string): void {
    this.grow('text', piece, item.streamed !== '');
    item.streamed += piece;
  }

  /** Thoughts come in parts, each a paragraph; some services send them whole beside that. */
  private think(place: unknown, piece: string, part: unknown): void {
    const item = this.at(place, 'reasoning');
    const { thought } = this;
    const isOtherKind = thought?.item === item && (thought.part === 'all') !== (part === 'all');
    if (!piece || isOtherKind) return;
    this.grow('thinking', piece, thought?.item === item && thought.part === part);
    this.thought = { item, part };
    item.streamed += piece;
  }

  private end(response: JsonRecord): void {
    // Some services tell only now what has become of an item.
    for (const [index, value] of recordsOf(response.output).entries()) {
      const place = this.items.has(value.id) ? value.id : index;
      if (!this.items.get(place)?.isDone) this.take(place, value, true);
    }
    this.response = response;
  }

  /** Notes the pages that a message names; true when there are any. */
  private cite({ content }: JsonRecord): boolean {
    for (const { url, title } of recordsOf(content).flatMap((part) =>
      recordsOf(part.annotations),
    )) {
      if (typeof url === 'string') this.cited.set(url, trimmed(title));
    }
    return this.cited.size > 0;
  }

  /** The steps of the search. Only the text that cites a page knows its title. */
  private searches(): HostedSearchRound[] {
    const items = [...this.items.values()].map(({ value }) => value);
    const rounds = items.filter(({ type }) => type === 'web_search_call').map(roundOf);
    const cited = [...this.cited].map(([url, title]) => ({ url, title }));
    const areKnown = rounds.some(({ sources }) => sources);
    return rounds.map((round, index) => {
      const found = areKnown || index < rounds.length - 1 ? round.sources : cited;
      const sources = found?.map(({ url, title }) => ({
        url,
        title: title ?? this.cited.get(url),
      }));
      return sources?.length ? { ...round, sources } : round;
    });
  }

  finish(): ModelReply {
    const { response } = this;
    if (!response) throw brokeOff();
    const items = [...this.items.values()];
    const toolCalls = items.flatMap(({ call, streamed, value }) => {
      const name = trimmed(value.name);
      if (!call || !name) return [];
      const argumentsText = typeof value.arguments === 'string' ? value.arguments : '';
      return { ...call, name, argumentsText: argumentsText || streamed };
    });
    const reason = record(response.incomplete_details)?.reason;
    if (reason === 'content_filter' && !this.text && toolCalls.length === 0) throw declined();
    const pieces = items.map(pieceOf).filter((piece) => piece !== undefined);
    const searched = items.some(({ value }) => value.type === 'web_search_call');
    // Texts and calls are known without them.
    const isPlain = pieces.every((piece) => typeof piece === 'string' || isPlainText(piece));
    return {
      text: this.text,
      thinking: this.thinking,
      toolCalls,
      ...(!isPlain && { replay: { ...this.replay, pieces } }),
      usage: usageOf('responses', response.usage),
      cutOff: response.status === 'incomplete' && reason !== 'content_filter',
      ...(searched && { searched }),
    };
  }
}

const isPlainText = ({ role, phase }: JsonRecord) => role === 'assistant' && !phase;

/** How the item goes back to the model; nothing for what it cannot take. */
function pieceOf({ value, streamed, call }: Item): JsonRecord | string | undefined {
  switch (value.type) {
    case 'function_call':
      return call?.id;
    case 'message': {
      const content = textOf(value) || streamed;
      const phase = value.phase ? { phase: value.phase } : {};
      return content ? { type: 'message', role: 'assistant', content, ...phase } : undefined;
    }
    case 'reasoning':
      // The service has kept nothing that it could find again by its id.
      return value.encrypted_content || recordsOf(value.content).length > 0 ? value : undefined;
    case 'web_search_call':
      return value.status === 'completed' ? value : undefined;
    default:
      return undefined;
  }
}
