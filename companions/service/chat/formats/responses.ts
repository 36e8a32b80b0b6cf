/*
 * Reads requests whose input is a flat list of items, and writes an answer as a list of output
 * items. Reading folds neighbouring thoughts, searches, calls and assistant texts into one
 * assistant message. The writer keeps at most one item open for texts or thoughts; `pause` ends it
 * and has to come before another kind of item and before `end`, which closes nothing itself.
 * Events are numbered in the order they are sent, and `output` both collects the finished items
 * and gives the index of the current one.
 */
import { type JsonRecord, record, recordsOf } from '#shared/values';
import type { WebSearch } from '../../script/index.ts';
import { piecesOf, type SendEvent } from '../events.ts';
import { type AnswerWriter, type ChatFormat, newId } from '../format.ts';
import type { Meter } from '../meter.ts';
import {
  type ChatMessage,
  type ChatRequest,
  checkCallsAreAnswered,
  newMessage,
  type ToolOffer,
  wrong,
} from '../request.ts';
import { seal, unseal } from '../seal.ts';
import { checkTools, FUNCTION_REFUSALS } from '../tool-rules.ts';

interface Request extends ChatRequest {
  /** Whether the caller keeps the thoughts, to hand them back. */
  sealsThoughts: boolean;
  /** Whether the caller wants to know what a search found. */
  showsSources: boolean;
}

/** What a message of the model can be: a word on the way, or the answer. */
const PHASES = new Set<unknown>(['commentary', 'final_answer']);
/**
 * The type a text part must have for each role; system messages are not listed and fall back to
 * 'input_text'.
 */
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
  // Parts are joined without a break, so 'ab' and 'cd' become 'abcd'. A part that does not fit the
  // role is refused and not skipped: an image from the assistant, or an 'output_text' from the
  // user.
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

/** Reads the input. All items that lead to one answer of the model form one message. */
function readInput(input: unknown, model: string): ChatMessage[] {
  if (typeof input === 'string') return [newMessage('user', input)];
  const items = recordsOf(input);
  if (items.length === 0) throw wrong('input', "Missing required parameter: 'input'.");
  const messages: ChatMessage[] = [];
  // Goes on in the last message if it is the assistant's, or else starts one. Thoughts followed by
  // two calls thus give one message with two calls, while a call that comes after an output begins
  // a new message.
  const answer = () => {
    const last = messages.at(-1);
    if (last?.role === 'assistant') return last;
    const message = newMessage('assistant');
    messages.push(message);
    return message;
  };
  for (const [index, item] of items.entries()) {
    const place = `input[${index}]`;
    // Demands that a member is a string; an empty one passes.
    const text = (member: string) => {
      const value = item[member];
      if (typeof value === 'string') return value;
      throw wrong('input', `Missing required parameter: '${place}.${member}'.`);
    };
    // An item without a type is read as a message, so plain pairs of role and content are
    // accepted.
    switch (item.type ?? 'message') {
      case 'message': {
        const message = readMessage(item, place);
        // The phase is checked but not carried into the message.
        if (item.phase && !PHASES.has(item.phase)) {
          throw wrong('input', `Invalid value: '${item.phase}' at '${place}.phase'.`);
        }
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
        if (!Array.isArray(item.summary)) {
          throw wrong('input', `Missing required parameter: '${place}.summary'.`);
        }
        checkThoughts(item, items[index + 1], model);
        // The thoughts themselves are not kept, but they mark that an answer has begun, so a
        // message is there for what follows.
        answer();
        break;
      case 'web_search_call':
        // Called for its check alone: a missing id throws, and the value is not needed.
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
  // Thoughts can come back only in sealed form; an id alone leads to nothing that could be looked
  // up.
  if (!sealed) throw wrong('input', `Item with id '${id}' not found. Nothing is stored here.`);
  if (unseal(model, sealed) === undefined) {
    throw wrong('input', `The encrypted content for item ${id} could not be verified.`);
  }
  // When thoughts are the last item, this falls back to 'message', and the missing role then makes
  // the check below fail as it should.
  const follows = next?.type ?? 'message';
  // The ending lets 'function_call' and 'web_search_call' follow, but not 'function_call_output'
  // or a second 'reasoning' item. A message must be the assistant's.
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
  // Stricter than asking for an object schema: `properties` has to be there too, even if it is
  // empty.
  if (typeof name !== 'string' || schema?.type !== 'object' || !record(schema.properties)) {
    throw wrong('tools', `Invalid schema for function '${name}' at 'tools[${index}]'.`);
  }
  return [{ name, description: String(description ?? ''), parameters: schema }];
}

/** The steps of a search, as items of the output. */
function searchItems({ query, pages, opened }: WebSearch, showsSources: boolean): JsonRecord[] {
  // A search gives one item, and a second one if a page was opened. The sources go into the first,
  // and only if the caller asked for them.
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

/** The item that texts or thoughts go on in. */
interface OpenItem {
  text: string;
  end(text: string): Promise<void>;
}

async function begin(request: Request, meter: Meter, sendEvent: SendEvent): Promise<AnswerWriter> {
  let sequence = 0;
  // The number is taken when the event is built, before any waiting, so the numbers follow the
  // order of the calls and start at 0.
  const send = (event: JsonRecord) => sendEvent({ ...event, sequence_number: sequence++ });
  const output: JsonRecord[] = [];
  // Stands for the answer at its start. Its own `output` stays empty, and `end` builds a finished
  // copy with the gathered items.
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
  let open: OpenItem | undefined;

  // The item being sent is not yet in `output`, so the length is the place it will get: 0 for the
  // first item.
  const sendStep = (type: string, more: JsonRecord) =>
    send({ type: `response.${type}`, output_index: output.length, ...more });
  const start = (item: JsonRecord) => sendStep('output_item.added', { item });
  const stop = async (item: JsonRecord) => {
    await sendStep('output_item.done', { item });
    // Added only once the item is done; any earlier, and the closing event would carry the index
    // of the next item.
    output.push(item);
  };

  async function startMessage(): Promise<OpenItem> {
    const item = { type: 'message', id: newId('msg'), role: 'assistant' };
    await start({ ...item, status: 'in_progress', content: [] });
    return {
      text: '',
      async end(text) {
        const content = [{ type: 'output_text', text, annotations: [] }];
        // The text is closed first and then the item that holds it.
        await sendStep('output_text.done', { content_index: 0, text });
        await stop({ ...item, status: 'completed', content });
      },
    };
  }

  async function startThoughts(): Promise<OpenItem> {
    const item = { type: 'reasoning', id: newId('rs'), summary: [] };
    await start(item);
    return {
      text: '',
      // Summary and seal depend on separate wishes of the caller. The seal holds the full text
      // even when the summary is left empty, and `checkThoughts` needs it if the item is to come
      // back.
      end: (text) =>
        stop({
          ...item,
          summary: request.showsThoughts ? [{ type: 'summary_text', text }] : [],
          ...(request.sealsThoughts && { encrypted_content: seal(request.model, text) }),
        }),
    };
  }

  async function say(delta: string) {
    // Starts an item only if none is open and does not ask of which kind it is, so a `pause` must
    // lie between thoughts and text.
    open ??= await startMessage();
    open.text += delta;
    await sendStep('output_text.delta', { content_index: 0, delta });
  }

  async function think(delta: string) {
    open ??= await startThoughts();
    open.text += delta;
    // Returns after the text has been gathered, because the seal needs it even if nobody is shown
    // the thoughts.
    if (!request.showsThoughts) return;
    await sendStep('reasoning_summary_text.delta', { summary_index: 0, delta });
  }

  async function pause() {
    const ending = open;
    // Cleared before the wait, so a text that comes next starts a new item. A second `pause` in a
    // row does nothing.
    open = undefined;
    await ending?.end(ending.text);
  }

  async function call(name: string, input: string) {
    // The item has two ids: `id` names it in the output, while `call_id` is the one by which a
    // later 'function_call_output' refers to the call.
    const item = { type: 'function_call', id: newId('fc'), call_id: newId('call'), name };
    await start({ ...item, status: 'in_progress', arguments: '' });
    // An input of 50 characters goes out as pieces of 24, 24 and 2, and the closing event repeats
    // it whole.
    for (const delta of piecesOf(input)) await sendStep('function_call_arguments.delta', { delta });
    await stop({ ...item, status: 'completed', arguments: input });
  }

  async function search(part: WebSearch) {
    for (const item of searchItems(part, request.showsSources)) {
      // The sources are what the search finds, so they are taken out of the opening event and
      // appear only in the finished item.
      const { sources: _, ...action } = record(item.action) ?? {};
      await start({ ...item, status: 'in_progress', action });
      await sendStep('web_search_call.searching', { item_id: item.id });
      await part.wait?.();
      await stop(item);
    }
  }

  await send({ type: 'response.created', response });
  await send({ type: 'response.in_progress', response });
  return {
    say,
    think,
    pause,
    call,
    search,

    async end() {
      // Counted at the very end, since the events before this report no usage. Cached tokens and
      // thoughts are details and do not add to the total: 100 asked and 20 answered make 120.
      const { request: asked, cached, answer, thoughts } = meter.counts();
      const usage = {
        input_tokens: asked,
        input_tokens_details: { cached_tokens: cached, cache_write_tokens: 0 },
        output_tokens: answer,
        output_tokens_details: { reasoning_tokens: thoughts },
        total_tokens: asked + answer,
      };
      const whole = { ...response, status: 'completed', output, usage };
      await send({ type: 'response.completed', response: whole });
      return whole;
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
    // A missing limit passes. The negated comparison refuses 15 as well as anything that is no
    // number, and also null, which counts as 0.
    if (limit !== undefined && !(Number(limit) >= 16)) {
      throw wrong('max_output_tokens', "Invalid 'max_output_tokens': it must be at least 16.");
    }
    const tools = recordsOf(body.tools);
    const offers = tools.flatMap(readTool);
    // The full number of tools goes along with the offers, so web searches are counted too.
    checkTools(offers, tools.length, FUNCTION_REFUSALS);
    const reasoning = record(body.reasoning);
    const included = Array.isArray(body.include) ? body.include : [];
    return {
      model,
      messages: [
        ...(typeof instructions === 'string' ? [newMessage('system', instructions)] : []),
        ...messages,
      ],
      tools: offers,
      webSearch: tools.some(({ type }) => type === 'web_search'),
      effort: typeof reasoning?.effort === 'string' ? reasoning.effort : undefined,
      showsThoughts: typeof reasoning?.summary === 'string',
      sealsThoughts: included.includes('reasoning.encrypted_content'),
      showsSources: included.includes('web_search_call.action.sources'),
      stream: body.stream === true,
    };
  },

  begin,
};
