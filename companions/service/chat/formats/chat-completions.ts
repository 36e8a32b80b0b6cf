/*
 * Reads chat completion requests into the common request shape, and writes an answer both as a
 * stream of chunks and as one whole object. `begin` sends the first chunk before it hands out the
 * writer; after that `say`, `think` and `call` send deltas and gather the same content, from which
 * `end` builds the whole answer. The signature that `call` seals is what `readSignature` checks
 * when a later request brings the call back. Text needs no closing in this format, so the writer
 * has no `pause`.
 */
import { type JsonRecord, record, recordsOf } from '#shared/values';
import { piecesOf } from '../events.ts';
import { type ChatFormat, newId } from '../format.ts';
import type { Meter } from '../meter.ts';
import {
  type ChatMessage,
  type ChatRequest,
  checkCallsAreAnswered,
  newMessage,
  wrong,
} from '../request.ts';
import { seal, unseal } from '../seal.ts';
import { checkTools, FUNCTION_REFUSALS } from '../tool-rules.ts';

interface Request extends ChatRequest {
  /** Whether a stream ends with a count of its tokens. */
  includeUsage: boolean;
}

function required(value: unknown, place: string): string {
  if (typeof value === 'string') return value;
  throw wrong('messages', `Missing required parameter: '${place}'.`);
}

/** Calls that another model has made may have this in the place of a signature. */
const UNSIGNED = 'skip_thought_signature_validator';

/**
 * A call without `extra_content` passes as unsigned; the flag is kept for the `signatures` habit,
 * which may object to it. Once `extra_content` is there, it must hold the fixed marker or
 * something that unseals with the model of this request, or else the request fails.
 */
function readSignature(extra: unknown, place: string, model: string): boolean {
  if (extra === undefined) return false;
  const signature = record(record(extra)?.google)?.thought_signature;
  if (signature === UNSIGNED || unseal(model, signature) !== undefined) return true;
  throw wrong('messages', `Corrupted thought signature at '${place}'.`);
}

function readCall(call: JsonRecord, place: string, model: string) {
  const { id, function: asked, extra_content: extra } = call;
  const { name, arguments: input } = record(asked) ?? {};
  return {
    isSigned: readSignature(extra, place, model),
    id: required(id, `${place}.id`),
    name: required(name, `${place}.function.name`),
    arguments: required(input, `${place}.function.arguments`),
  };
}

function readMessage(value: unknown, index: number, model: string): ChatMessage {
  const message = record(value);
  // Both names lead to one role, so the code after this has four roles to deal with.
  const role = message?.role === 'developer' ? 'system' : message?.role;
  if (role !== 'system' && role !== 'user' && role !== 'assistant' && role !== 'tool') {
    throw wrong('messages', `'messages[${index}].role' is not a role.`);
  }
  const parts = recordsOf(message?.content);
  // Parts without a text drop out and the others are joined by line breaks: the parts 'a', an
  // image and 'b' give 'a', a line break and 'b'. The image is counted below.
  const text =
    typeof message?.content === 'string'
      ? message.content
      : parts.flatMap((part) => (typeof part.text === 'string' ? [part.text] : [])).join('\n');
  return {
    ...newMessage(role, text),
    images: parts.filter(({ type }) => type === 'image_url').length,
    calls: recordsOf(message?.tool_calls).map((call, place) =>
      readCall(call, `messages[${index}].tool_calls[${place}]`, model),
    ),
    callId: typeof message?.tool_call_id === 'string' ? message.tool_call_id : undefined,
  };
}

/**
 * Gives a list so that `flatMap` can drop an offer without a name. `read` passes the number of
 * tools that are left after this to `checkTools`.
 */
function readTool({ function: offer }: JsonRecord) {
  const { name, description, parameters } = record(offer) ?? {};
  if (typeof name !== 'string') return [];
  return [{ name, description: String(description ?? ''), parameters: record(parameters) ?? {} }];
}

/**
 * Cached tokens and thoughts are shown as details and are not added to the total: 100 asked, 40 of
 * them cached, and 20 answered make 120.
 */
function usageOf(meter: Meter) {
  const { request, cached, answer, thoughts } = meter.counts();
  return {
    prompt_tokens: request,
    completion_tokens: answer,
    total_tokens: request + answer,
    prompt_tokens_details: { cached_tokens: cached },
    completion_tokens_details: { reasoning_tokens: thoughts },
  };
}

export const chatCompletions: ChatFormat<Request> = {
  path: /^\/v1\/chat\/completions$/,
  effort: 'reasoning_effort',

  read(body) {
    if (!Array.isArray(body.messages) || body.messages.length === 0) {
      throw wrong('messages', "'messages' must be a list with at least one message.");
    }
    const model = String(body.model ?? '');
    const messages = body.messages.map((message, index) => readMessage(message, index, model));
    checkCallsAreAnswered(messages, 'messages');
    const tools = recordsOf(body.tools).flatMap(readTool);
    checkTools(tools, tools.length, FUNCTION_REFUSALS);
    // The member at the top wins unless it is null or missing. A value there that is no string
    // still hides the nested one, and the effort is then undefined.
    const effort = body.reasoning_effort ?? record(body.reasoning)?.effort;
    return {
      model,
      messages,
      tools,
      webSearch: false,
      effort: typeof effort === 'string' ? effort : undefined,
      showsThoughts: true,
      stream: body.stream === true,
      includeUsage: record(body.stream_options)?.include_usage === true,
    };
  },

  async begin(request, meter, send) {
    const answer = {
      id: newId('chatcmpl'),
      created: Math.floor(Date.now() / 1000),
      model: request.model,
    };
    // Chunks and the whole answer share id, time and model, so both are known as the same answer.
    const chunk = { ...answer, object: 'chat.completion.chunk' };
    const sendDelta = (delta: JsonRecord, finish: string | null = null) =>
      send({ ...chunk, choices: [{ index: 0, delta, finish_reason: finish }] });
    let content = '';
    let reasoning = '';
    const calls: JsonRecord[] = [];

    await sendDelta({ role: 'assistant', content });
    return {
      async say(text) {
        content += text;
        await sendDelta({ content: text });
      },

      async think(text) {
        reasoning += text;
        await sendDelta({ reasoning_content: text });
      },

      async call(name, input) {
        // Taken before the push, so the first call gets 0 and the second 1. Later pieces carry
        // this index and no id, which makes it the one thing that ties them to their call.
        const index = calls.length;
        const google = { thought_signature: seal(request.model, name) };
        const call = { id: newId('call'), type: 'function', extra_content: { google } };
        calls.push({ ...call, function: { name, arguments: input } });
        await sendDelta({ tool_calls: [{ index, ...call, function: { name, arguments: '' } }] });
        // Id and name have gone out with empty arguments; the input follows in pieces of up to 24
        // characters, so 60 characters make pieces of 24, 24 and 12.
        for (const piece of piecesOf(input)) {
          await sendDelta({ tool_calls: [{ index, function: { arguments: piece } }] });
        }
      },

      async end() {
        // Counted once, so that the stream and the whole answer report the same numbers.
        const usage = usageOf(meter);
        const finish_reason = calls.length > 0 ? 'tool_calls' : 'stop';
        await sendDelta({}, finish_reason);
        // The count travels in a chunk without choices, after the finish reason and before the
        // closing mark.
        if (request.includeUsage) await send({ ...chunk, choices: [], usage });
        await send('[DONE]');
        // Trailing white space is cut here but has already gone out in the stream. If nothing is
        // left, as in an answer of calls alone, the content is null.
        const message = {
          role: 'assistant',
          content: content.trimEnd() || null,
          ...(reasoning && { reasoning_content: reasoning }),
          ...(calls.length > 0 && { tool_calls: calls }),
        };
        const choices = [{ index: 0, message, finish_reason }];
        return { ...answer, object: 'chat.completion', choices, usage };
      },
    };
  },
};
