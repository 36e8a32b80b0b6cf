import { randomUUID } from 'node:crypto';
import { type JsonRecord, record, recordsOf } from '#shared/values';
import { sendJson } from '../../http.ts';
import { piecesOf, sendEvents } from '../events.ts';
import type { ChatFormat } from '../format.ts';
import { createMeter, type Meter } from '../meter.ts';
import {
  type ChatMessage,
  type ChatRequest,
  checkCallsAreAnswered,
  newMessage,
  wrong,
} from '../request.ts';

interface Request extends ChatRequest {
  /** Whether a stream ends with a count of its tokens. */
  includeUsage: boolean;
}

function readMessage(value: unknown, index: number): ChatMessage {
  const message = record(value);
  const role = message?.role === 'developer' ? 'system' : message?.role;
  if (role !== 'system' && role !== 'user' && role !== 'assistant' && role !== 'tool') {
    throw wrong('messages', `'messages[${index}].role' is not a role.`);
  }
  const parts = recordsOf(message?.content);
  const text =
    typeof message?.content === 'string'
      ? message.content
      : parts.flatMap((part) => (typeof part.text === 'string' ? [part.text] : [])).join('\n');
  return {
    ...newMessage(role, text),
    images: parts.filter(({ type }) => type === 'image_url').length,
    calls: recordsOf(message?.tool_calls).map(({ id, function: asked }) => ({
      id: String(id ?? ''),
      name: String(record(asked)?.name ?? ''),
      arguments: String(record(asked)?.arguments ?? ''),
    })),
    callId: typeof message?.tool_call_id === 'string' ? message.tool_call_id : undefined,
  };
}

function readTool({ function: offer }: JsonRecord) {
  const { name, description, parameters } = record(offer) ?? {};
  if (typeof name !== 'string') return [];
  return [{ name, description: String(description ?? ''), parameters: record(parameters) ?? {} }];
}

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

const finishOf = (called: boolean) => (called ? 'tool_calls' : 'stop');
const newCallId = () => `call_${randomUUID().replaceAll('-', '')}`;

const headOf = (request: ChatRequest, object: string) => ({
  id: `chatcmpl-${randomUUID()}`,
  object,
  created: Math.floor(Date.now() / 1000),
  model: request.model,
});

export const chatCompletions: ChatFormat<Request> = {
  path: /^\/v1\/chat\/completions$/,
  effort: 'reasoning_effort',

  read(body) {
    if (!Array.isArray(body.messages) || body.messages.length === 0) {
      throw wrong('messages', "'messages' must be a list with at least one message.");
    }
    const messages = body.messages.map(readMessage);
    checkCallsAreAnswered(messages, 'messages');
    const effort = body.reasoning_effort ?? record(body.reasoning)?.effort;
    return {
      model: String(body.model ?? ''),
      messages,
      tools: recordsOf(body.tools).flatMap(readTool),
      webSearch: false,
      effort: typeof effort === 'string' ? effort : undefined,
      showsThoughts: true,
      stream: body.stream === true,
      includeUsage: record(body.stream_options)?.include_usage === true,
    };
  },

  async sendStream(exchange, request, parts) {
    const { response } = exchange;
    const head = headOf(request, 'chat.completion.chunk');
    const meter = createMeter(request);
    const send = sendEvents(exchange);
    const sendDelta = (delta: unknown, finish: string | null = null) =>
      send({ ...head, choices: [{ index: 0, delta, finish_reason: finish }] });

    await sendDelta({ role: 'assistant', content: '' });
    let calls = 0;
    for await (const part of parts) {
      meter.add(part);
      switch (part.type) {
        case 'text':
          await sendDelta({ content: part.text });
          break;
        case 'reasoning':
          await sendDelta({ reasoning_content: part.text });
          break;
        case 'call': {
          const index = calls++;
          const id = newCallId();
          const { name, arguments: text } = part;
          const started = { index, id, type: 'function', function: { name, arguments: '' } };
          await sendDelta({ tool_calls: [started] });
          for (const piece of piecesOf(text)) {
            await sendDelta({ tool_calls: [{ index, function: { arguments: piece } }] });
          }
          break;
        }
        case 'break':
          response.destroy();
          return;
      }
    }
    await sendDelta({}, finishOf(calls > 0));
    if (request.includeUsage) await send({ ...head, choices: [], usage: usageOf(meter) });
    await send('[DONE]');
    response.end();
  },

  async sendWhole({ response }, request, parts) {
    const meter = createMeter(request);
    let content = '';
    let reasoning = '';
    const calls: unknown[] = [];
    for await (const part of parts) {
      meter.add(part);
      if (part.type === 'text') content += part.text;
      if (part.type === 'reasoning') reasoning += part.text;
      if (part.type === 'call') {
        const { name, arguments: text } = part;
        calls.push({ id: newCallId(), type: 'function', function: { name, arguments: text } });
      }
      if (part.type === 'break') {
        response.destroy();
        return;
      }
    }
    const message = {
      role: 'assistant',
      content: content.trimEnd() || null,
      ...(reasoning && { reasoning_content: reasoning }),
      ...(calls.length > 0 && { tool_calls: calls }),
    };
    sendJson(response, 200, {
      ...headOf(request, 'chat.completion'),
      choices: [{ index: 0, message, finish_reason: finishOf(calls.length > 0) }],
      usage: usageOf(meter),
    });
  },
};
