/*
 * Reads turns made of content blocks into flat messages, and writes an answer as a row of numbered
 * blocks. In the writer, `say` and `think` open a block when none is open and leave it open;
 * `pause` closes it, so it has to come before a block of another kind, a call, a search or the
 * end. The number of finished blocks in `content` is also the index of the block being sent, which
 * is why all steps share that list. What the writer seals for the model is checked by `readTurn`
 * when the caller sends it back.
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
import { CUSTOM_TOOL_REFUSALS, checkTools } from '../tool-rules.ts';

interface Request extends ChatRequest {
  /** Whether the caller has marked what may be kept for the next request. */
  keeps: boolean;
}

/** Roles and blocks of one turn become the messages that they stand for. */
function readTurn(turn: JsonRecord, place: string, model: string): ChatMessage[] {
  const { role, content } = turn;
  if (role !== 'user' && role !== 'assistant') {
    throw wrong('messages', `${place}.role: Input should be 'user' or 'assistant'`);
  }
  // A bare string is treated as one text block, so an empty or blank string fails by the same rule
  // as a blank block.
  const blocks =
    typeof content === 'string' ? [{ type: 'text', text: content }] : recordsOf(content);
  if (blocks.length === 0) {
    throw wrong('messages', `${place}: all messages must have non-empty content`);
  }
  // Texts, images and calls of the turn gather in this one message, while each tool result becomes
  // a message of its own.
  const said = newMessage(role);
  const results: ChatMessage[] = [];
  for (const [index, block] of blocks.entries()) {
    const at = `${place}.content.${index}`;
    // The role decides which blocks may come: calls and thoughts belong to the assistant, images
    // and tool results to the user.
    const isAllowed = (role === 'user' ? USER_BLOCKS : ASSISTANT_BLOCKS).has(`${block.type}`);
    if (!isAllowed) {
      throw wrong('messages', `${at}: a block of type '${block.type}' is out of place`);
    }
    switch (block.type) {
      case 'text':
        if (typeof block.text !== 'string' || !block.text.trim()) {
          throw wrong('messages', `${at}: text content blocks must contain non-whitespace text`);
        }
        // The line break is added only when there is text before it, so 'a' and 'b' are joined by
        // one break and a single block stays as it is.
        said.text += `${said.text && '\n'}${block.text}`;
        break;
      case 'image':
        if (!record(block.source)?.data) throw wrong('messages', `${at}.source: Field required`);
        said.images += 1;
        break;
      case 'tool_result':
        // Results are returned ahead of what the user says. One that came after a text or an image
        // would change its place, so it is refused.
        if (said.text || said.images > 0) {
          throw wrong('messages', `${at}: tool_result blocks must come first`);
        }
        results.push({
          ...newMessage('tool', textOf(block.content)),
          callId: String(block.tool_use_id),
        });
        break;
      case 'tool_use':
        if (!record(block.input)) throw wrong('messages', `${at}.input: Input should be an object`);
        if (!block.id || !block.name) throw wrong('messages', `${at}.tool_use: Field required`);
        said.calls.push({
          id: String(block.id),
          name: String(block.name),
          arguments: JSON.stringify(block.input),
        });
        break;
      case 'thinking': {
        if (typeof block.thinking !== 'string') {
          throw wrong('messages', `${at}.thinking.thinking: Field required`);
        }
        // The seal holds the full thoughts. An empty `thinking` is accepted because the writer
        // sends it so when thoughts are not shown; any other text must equal what was sealed.
        // Thoughts are checked here but not added to the message.
        const thoughts = unseal(model, block.signature);
        if (thoughts === undefined || (block.thinking && block.thinking !== thoughts)) {
          throw wrong('messages', `${at}: Invalid \`signature\` in \`thinking\` block`);
        }
        // A thought has to lead to something, so at least one more block must follow it in the
        // turn.
        if (index === blocks.length - 1) {
          throw wrong('messages', `${place}: The final block cannot be \`thinking\``);
        }
        break;
      }
      case 'server_tool_use':
        if (!record(block.input)) throw wrong('messages', `${at}.input: Field required`);
        // The result is looked for by id among all blocks of this turn, so a search and its result
        // cannot be split over two turns.
        if (!blocks.some(({ tool_use_id: id }) => id === block.id)) {
          throw wrong('messages', `${at}: no web_search_tool_result for this server_tool_use`);
        }
        break;
      case 'web_search_tool_result':
        // Each page found carries its own seal, and a single one that does not open for this model
        // refuses the request.
        for (const { encrypted_content: sealed } of recordsOf(block.content)) {
          if (unseal(model, sealed) === undefined) {
            throw wrong('messages', `${at}: Invalid \`encrypted_content\` in search result`);
          }
        }
        break;
    }
  }
  // A user turn of results alone must not leave an empty user message behind: two results give two
  // messages, and two results with a text give three. An assistant turn counts even if it holds
  // nothing but searches.
  const speaks = role === 'assistant' || said.text || said.images > 0;
  return speaks ? [...results, said] : results;
}

const USER_BLOCKS = new Set(['text', 'image', 'tool_result']);
const ASSISTANT_BLOCKS = new Set([
  'text',
  'thinking',
  'tool_use',
  'server_tool_use',
  'web_search_tool_result',
]);

const textOf = (content: unknown): string =>
  typeof content === 'string'
    ? content
    : recordsOf(content)
        .map(({ text }) => text)
        .join('\n');

function readTool(tool: JsonRecord, index: number): ToolOffer[] {
  const { type, name, description, input_schema } = tool;
  // A web search is no function to offer, so it yields nothing here. `read` finds it again with
  // the same pattern and sets `webSearch`.
  if (/^web_search_\d+$/.test(String(type))) return [];
  const schema = record(input_schema);
  if (typeof name !== 'string' || schema?.type !== 'object') {
    throw wrong('tools', `tools.${index}.custom.input_schema.type: Field required`);
  }
  return [{ name, description: String(description ?? ''), parameters: schema }];
}

/** How hard the model shall think, whether it is told so or given tokens for it. */
function readEffort(body: JsonRecord): string | undefined {
  // The effort from `output_config` counts only when thinking is 'adaptive', with 'high' if none
  // is given. A budget of tokens also means 'high', whatever its size, and without `thinking` the
  // effort stays undefined.
  const thinking = record(body.thinking);
  const { effort } = record(body.output_config) ?? {};
  switch (thinking?.type) {
    case 'adaptive':
      return typeof effort === 'string' ? effort : 'high';
    case 'enabled': {
      const budget = Number(thinking.budget_tokens);
      // The negated comparison also catches a budget that is missing or no number, since NaN fails
      // every comparison. With `max_tokens` at 4096, a budget of 2048 passes, while 1000 and 4096
      // are refused.
      if (!(budget >= 1024) || budget >= Number(body.max_tokens)) {
        throw wrong('thinking', '`max_tokens` must be greater than `thinking.budget_tokens`');
      }
      return 'high';
    }
    case 'disabled':
      return 'none';
    case undefined:
      return undefined;
    default:
      throw wrong('thinking', `thinking.type: '${thinking?.type}' is not known`);
  }
}

async function begin(request: Request, meter: Meter, send: SendEvent): Promise<AnswerWriter> {
  const { model, keeps, showsThoughts } = request;
  // A function, because it is asked at the start and again at the end, when the meter may have
  // moved on. With 100 tokens asked and 40 cached, a caller that keeps sees 0 input, 40 read and
  // 60 created; any other sees 100 input and zeros.
  const usage = () => {
    const { request: asked, cached, answer, thoughts } = meter.counts();
    const read = keeps ? cached : 0;
    return {
      input_tokens: keeps ? 0 : asked,
      cache_read_input_tokens: read,
      cache_creation_input_tokens: keeps ? asked - read : 0,
      output_tokens: answer,
      output_tokens_details: { thinking_tokens: thoughts },
    };
  };
  const content: JsonRecord[] = [];
  // Its `content` stays empty for the opening event; `end` puts the gathered blocks in its place.
  const message = { id: newId('msg'), type: 'message', role: 'assistant', model, content: [] };
  /** The block that texts or thoughts go on in. */
  let open: { kind: 'text' | 'reasoning'; text: string } | undefined;

  const start = (content_block: JsonRecord) =>
    send({ type: 'content_block_start', index: content.length, content_block });
  const grow = (delta: JsonRecord) =>
    send({ type: 'content_block_delta', index: content.length, delta });
  // The block is added after its stop event has gone out, because adding it moves the index on to
  // the next block.
  const stop = async (block: JsonRecord) => {
    await send({ type: 'content_block_stop', index: content.length });
    content.push(block);
  };

  async function say(text: string) {
    // This asks whether a block is open, not of which kind. Without a `pause` in between, text
    // after thoughts would go on in the thinking block.
    if (!open) await start({ type: 'text', text: '' });
    open = { kind: 'text', text: (open?.text ?? '') + text };
    await grow({ type: 'text_delta', text });
  }

  async function think(thinking: string) {
    if (!open) await start({ type: 'thinking', thinking: '', signature: '' });
    // Thoughts are gathered even when they are not shown, because the signature is made from the
    // full text.
    open = { kind: 'reasoning', text: (open?.text ?? '') + thinking };
    if (showsThoughts) await grow({ type: 'thinking_delta', thinking });
  }

  async function pause() {
    const { kind, text = '' } = open ?? {};
    // Cleared before anything is sent, so the next text or thought opens a block of its own. With
    // nothing open, `pause` sends nothing.
    open = undefined;
    if (kind === 'text') await stop({ type: 'text', text, citations: null });
    if (kind !== 'reasoning') return;
    const signature = seal(model, text);
    // The signature has to go out while the block is still open, that is, before its stop event.
    await grow({ type: 'signature_delta', signature });
    await stop({ type: 'thinking', thinking: showsThoughts ? text : '', signature });
  }

  async function call(name: string, input: string) {
    const block = { type: 'tool_use', id: newId('toolu'), name };
    await start({ ...block, input: {} });
    // The start event carries an empty input, and the JSON follows in pieces that make sense only
    // when joined.
    for (const partial_json of piecesOf(input)) {
      await grow({ type: 'input_json_delta', partial_json });
    }
    // The whole answer holds the input as an object, so `input` must be valid JSON; otherwise this
    // throws after the pieces have gone out.
    await stop({ ...block, input: JSON.parse(input) });
  }

  async function search({ query, pages, wait }: WebSearch) {
    const use = { type: 'server_tool_use', id: newId('srvtoolu'), name: 'web_search' };
    await start({ ...use, input: {} });
    await grow({ type: 'input_json_delta', partial_json: JSON.stringify({ query }) });
    await stop({ ...use, input: { query } });
    // The query is already out as a finished block, so whoever follows the stream sees the search
    // while it waits for its result.
    await wait?.();
    const result = {
      type: 'web_search_tool_result',
      tool_use_id: use.id,
      content: pages.map(({ url, title }) => ({
        type: 'web_search_result',
        url,
        title,
        encrypted_content: seal(model, url),
        page_age: null,
      })),
    };
    // The result goes out complete in its start event and has no deltas. Its `tool_use_id` is what
    // `readTurn` later matches with the search.
    await start(result);
    await stop(result);
  }

  await send({ type: 'message_start', message: { ...message, stop_reason: null, usage: usage() } });
  await send({ type: 'ping' });
  return {
    say,
    think,
    pause,
    call,
    search,

    async end() {
      // A web search has the type 'server_tool_use' and does not count here, so an answer with
      // searches but no calls ends as 'end_turn'.
      const calls = content.some(({ type }) => type === 'tool_use');
      const ending = { stop_reason: calls ? 'tool_use' : 'end_turn', stop_sequence: null };
      await send({ type: 'message_delta', delta: ending, usage: usage() });
      await send({ type: 'message_stop' });
      return { ...message, ...ending, content, usage: usage() };
    },
  };
}

export const messages: ChatFormat<Request> = {
  path: /^\/v1\/messages$/,
  effort: 'output_config.effort',

  read(body, headers) {
    const model = String(body.model ?? '');
    if (!headers['anthropic-version']) {
      throw wrong('anthropic-version', 'anthropic-version: header is required');
    }
    if (!Number.isInteger(body.max_tokens) || Number(body.max_tokens) < 1) {
      throw wrong('max_tokens', 'max_tokens: Field required');
    }
    const turns = recordsOf(body.messages);
    if (turns[0]?.role !== 'user') {
      throw wrong('messages', 'messages: first message must use the "user" role');
    }
    const read = turns.flatMap((turn, index) => readTurn(turn, `messages.${index}`, model));
    checkCallsAreAnswered(read, 'messages');
    // Splitting gives one piece more than there are marks. No mark gives 1, so `keeps` is false
    // below; four marks give 5 and still pass; five give 6 and are refused.
    const marks = JSON.stringify([body.system, body.tools, turns]).split('"cache_control"').length;
    if (marks > 5) {
      throw wrong('cache_control', 'A maximum of 4 blocks with cache_control may be provided');
    }
    const tools = recordsOf(body.tools);
    const offers = tools.flatMap(readTool);
    // The full number of tools is passed beside the offers, so web searches count in it although
    // they are not offers.
    checkTools(offers, tools.length, CUSTOM_TOOL_REFUSALS);
    const system = textOf(body.system);
    return {
      model,
      messages: [...(system ? [newMessage('system', system)] : []), ...read],
      tools: offers,
      webSearch: tools.some(({ type }) => /^web_search_\d+$/.test(String(type))),
      effort: readEffort(body),
      showsThoughts: record(body.thinking)?.display !== 'omitted',
      keeps: marks > 1,
      stream: body.stream === true,
    };
  },

  begin,
};
