import { randomUUID } from 'node:crypto';
import { type JsonRecord, record, recordsOf } from '#shared/values';
import { type Exchange, sendJson } from '../../http.ts';
import type { Part, WebSearch } from '../../script/index.ts';
import { piecesOf, sendEvents } from '../events.ts';
import type { ChatFormat } from '../format.ts';
import { createMeter } from '../meter.ts';
import {
  type ChatMessage,
  type ChatRequest,
  checkCallsAreAnswered,
  newMessage,
  type ToolOffer,
  wrong,
} from '../request.ts';
import { seal, unseal } from '../seal.ts';

interface Request extends ChatRequest {
  /** Whether the caller keeps the thoughts, to hand them back. */
  sealsThoughts: boolean;
  /** Whether the caller wants to know what a search found. */
  showsSources: boolean;
}

const newId = (kind: string) => `${kind}_${randomUUID().replaceAll('-', '')}`;

const TEXTS: Record<string, string> = { assistant: 'output_text', user: 'input_text' };

function readMessage({ role: given, content }: JsonRecord, place: string): ChatMessage {
  const role = given === 'developer' ? 'system' : given;
  if (role !== 'system' && role !== 'user' && role !== 'assistant') {
    throw wrong('input', `Invalid value: '${role}' at '${place}.role'.`);
  }
  if (typeof content === 'string') return newMessage(role, content);
  const message = newMessage(role);
  const parts = recordsOf(content);
  if (parts.length === 0) throw wrong('input', `Missing required parameter: '${place}.content'.`);
  for (const { type, text, image_url } of parts) {
    if (type === 'input_image' && role !== 'assistant' && typeof image_url === 'string') {
      message.images += 1;
    } else if (type === (TEXTS[role] ?? 'input_text') && typeof text === 'string') {
      message.text += text;
    } else {
      throw wrong('input', `Invalid value: '${type}' at '${place}.content'.`);
    }
  }
  return message;
}

/** What leads to an answer of the model stands together with it in one message. */
function readInput(input: unknown, model: string): ChatMessage[] {
  if (typeof input === 'string') return [newMessage('user', input)];
  const items = recordsOf(input);
  if (items.length === 0) throw wrong('input', "Missing required parameter: 'input'.");
  const messages: ChatMessage[] = [];
  const answer = () => {
    const last = messages.at(-1);
    if (last?.role === 'assistant') return last;
    const message = newMessage('assistant');
    messages.push(message);
    return message;
  };
  for (const [index, item] of items.entries()) {
    const place = `input[${index}]`;
    const text = (member: string) => {
      const value = item[member];
      if (typeof value === 'string') return value;
      throw wrong('input', `Missing required parameter: '${place}.${member}'.`);
    };
    switch (item.type ?? 'message') {
      case 'message': {
        const message = readMessage(item, place);
        if (message.role === 'assistant') answer().text += message.text;
        else messages.push(message);
        break;
      }
      case 'function_call':
        answer().calls.push({
          id: text('call_id'),
          name: text('name'),
          arguments: text('arguments'),
        });
        break;
      case 'function_call_output':
        messages.push({ ...newMessage('tool', text('output')), callId: text('call_id') });
        break;
      case 'reasoning':
        checkThoughts(item, items[index + 1], model);
        answer();
        break;
      case 'web_search_call':
        text('id');
        if (!record(item.action)) {
          throw wrong('input', `Missing required parameter: '${place}.action'.`);
        }
        answer();
        break;
      default:
        throw wrong('input', `Invalid value: '${item.type}' at '${place}.type'.`);
    }
  }
  return messages;
}

function checkThoughts(
  { id, encrypted_content: sealed }: JsonRecord,
  next: JsonRecord | undefined,
  model: string,
): void {
  if (!sealed) throw wrong('input', `Item with id '${id}' not found. Nothing is stored here.`);
  if (unseal(model, sealed) === undefined) {
    throw wrong('input', `The encrypted content for item ${id} could not be verified.`);
  }
  const follows = next?.type ?? 'message';
  const isAnswer = follows === 'message' ? next?.role === 'assistant' : /_call$/.test(`${follows}`);
  if (!isAnswer) {
    throw wrong(
      'input',
      `Item '${id}' of type 'reasoning' was provided without its required following item.`,
    );
  }
}

function readTool(tool: JsonRecord, index: number): ToolOffer[] {
  const { type, name, description, parameters } = tool;
  if (type === 'web_search') return [];
  if (type !== 'function') throw wrong('tools', `Invalid value: '${type}' at 'tools[${index}]'.`);
  const schema = record(parameters);
  if (typeof name !== 'string' || schema?.type !== 'object' || !record(schema.properties)) {
    throw wrong('tools', `Invalid schema for function '${name}' at 'tools[${index}]'.`);
  }
  return [{ name, description: String(description ?? ''), parameters: schema }];
}

/** The steps of a search, as items of the output. */
function searchItems({ query, pages, opened }: WebSearch, showsSources: boolean): JsonRecord[] {
  const sources = pages.map(({ url }) => ({ type: 'url', url }));
  const found = { type: 'search', query, ...(showsSources && { sources }) };
  const actions = [found, ...(opened ? [{ type: 'open_page', url: opened }] : [])];
  return actions.map((action) => ({
    type: 'web_search_call',
    id: newId('ws'),
    status: 'completed',
    action,
  }));
}

type Send = (event: JsonRecord & { type: string }) => Promise<void>;

/** Writes the answer, telling of each step. Answers the whole response, or nothing when it breaks off. */
async function write(
  request: Request,
  parts: AsyncIterable<Part>,
  send: Send,
): Promise<JsonRecord | undefined> {
  const meter = createMeter(request);
  const output: JsonRecord[] = [];
  const response = {
    id: newId('resp'),
    object: 'response',
    created_at: Math.floor(Date.now() / 1000),
    status: 'in_progress',
    error: null,
    incomplete_details: null,
    model: request.model,
    output: [] as JsonRecord[],
    usage: null,
  };
  /** The item that the last part belongs to, and what ends it. */
  let open: { kind: Part['type']; text: string; end(text: string): Promise<void> } | undefined;
  const close = async () => {
    const ending = open;
    open = undefined;
    await ending?.end(ending.text);
  };
  const add = (item: JsonRecord) =>
    send({ type: 'response.output_item.added', output_index: output.length, item });
  const done = async (item: JsonRecord) => {
    await send({ type: 'response.output_item.done', output_index: output.length, item });
    output.push(item);
  };

  await send({ type: 'response.created', response });
  await send({ type: 'response.in_progress', response });
  for await (const part of parts) {
    meter.add(part);
    if (open?.kind !== part.type) await close();
    const place = { output_index: output.length };
    switch (part.type) {
      case 'reasoning': {
        if (!open) {
          const item = { type: 'reasoning', id: newId('rs'), summary: [] };
          await add(item);
          open = {
            kind: part.type,
            text: '',
            end: (text) =>
              done({
                ...item,
                summary: request.showsThoughts ? [{ type: 'summary_text', text }] : [],
                ...(request.sealsThoughts && { encrypted_content: seal(request.model, text) }),
              }),
          };
        }
        open.text += part.text;
        if (!request.showsThoughts) break;
        const delta = part.text;
        const type = 'response.reasoning_summary_text.delta';
        await send({ type, ...place, summary_index: 0, delta });
        break;
      }
      case 'text': {
        if (!open) {
          const item = { type: 'message', id: newId('msg'), role: 'assistant' };
          await add({ ...item, status: 'in_progress', content: [] });
          open = {
            kind: part.type,
            text: '',
            async end(text) {
              const content = [{ type: 'output_text', text, annotations: [] }];
              await send({ type: 'response.output_text.done', ...place, content_index: 0, text });
              await done({ ...item, status: 'completed', content });
            },
          };
        }
        open.text += part.text;
        const type = 'response.output_text.delta';
        await send({ type, ...place, content_index: 0, delta: part.text });
        break;
      }
      case 'call': {
        const { name, arguments: text } = part;
        const item = { type: 'function_call', id: newId('fc'), call_id: newId('call'), name };
        await add({ ...item, status: 'in_progress', arguments: '' });
        for (const delta of piecesOf(text)) {
          await send({ type: 'response.function_call_arguments.delta', ...place, delta });
        }
        await done({ ...item, status: 'completed', arguments: text });
        break;
      }
      case 'search':
        for (const item of searchItems(part, request.showsSources)) {
          const { sources: _, ...action } = record(item.action) ?? {};
          await add({ ...item, status: 'in_progress', action });
          await send({
            type: 'response.web_search_call.searching',
            output_index: output.length,
            item_id: item.id,
          });
          await part.wait?.();
          await done(item);
        }
        break;
      case 'break':
        return undefined;
    }
  }
  await close();
  const { request: asked, cached, answer, thoughts } = meter.counts();
  return {
    ...response,
    status: 'completed',
    output,
    usage: {
      input_tokens: asked,
      input_tokens_details: { cached_tokens: cached, cache_write_tokens: 0 },
      output_tokens: answer,
      output_tokens_details: { reasoning_tokens: thoughts },
      total_tokens: asked + answer,
    },
  };
}

export const responses: ChatFormat<Request> = {
  path: /^\/v1\/responses$/,
  effort: 'reasoning.effort',

  read(body) {
    const model = String(body.model ?? '');
    const { instructions, max_output_tokens: limit } = body;
    const messages = readInput(body.input, model);
    checkCallsAreAnswered(messages, 'input');
    if (limit !== undefined && !(Number(limit) >= 16)) {
      throw wrong('max_output_tokens', "Invalid 'max_output_tokens': it must be at least 16.");
    }
    const tools = recordsOf(body.tools);
    const reasoning = record(body.reasoning);
    const included = Array.isArray(body.include) ? body.include : [];
    return {
      model,
      messages: [
        ...(typeof instructions === 'string' ? [newMessage('system', instructions)] : []),
        ...messages,
      ],
      tools: tools.flatMap(readTool),
      webSearch: tools.some(({ type }) => type === 'web_search'),
      effort: typeof reasoning?.effort === 'string' ? reasoning.effort : undefined,
      showsThoughts: typeof reasoning?.summary === 'string',
      sealsThoughts: included.includes('reasoning.encrypted_content'),
      showsSources: included.includes('web_search_call.action.sources'),
      stream: body.stream === true,
    };
  },

  async sendStream(exchange: Exchange, request, parts) {
    const events = sendEvents(exchange);
    let sequence = 0;
    const send: Send = ({ type, ...event }) => {
      const sequence_number = sequence++;
      return events({ type, sequence_number, ...event }, type);
    };
    const response = await write(request, parts, send);
    if (!response) {
      exchange.response.destroy();
      return;
    }
    await send({ type: 'response.completed', response });
    exchange.response.end();
  },

  async sendWhole({ response }, request, parts) {
    const whole = await write(request, parts, async () => {});
    if (whole) sendJson(response, 200, whole);
    else response.destroy();
  },
};
