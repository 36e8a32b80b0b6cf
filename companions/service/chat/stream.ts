/*
 * Turns the parts of a model's answer into a chat completion, either as a series of server-sent
 * events or as one JSON body. Both ways read the parts once and in order, pass each to a meter
 * first, and ask the meter for its totals only after the last part. A part that breaks the answer
 * off destroys the connection, so the caller gets no finish reason and no totals.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { type Exchange, sendJson } from '../http.ts';
import type { Part } from '../script/index.ts';
import type { ChatRequest } from './request.ts';

const tokensIn = (text: string) => Math.ceil(text.length / 4);

/** Counts tokens as a service would report them, by the usual four characters a token. */
function createMeter({ messages, tools }: ChatRequest) {
  // Everything up to the last assistant message counts as cached. For user, assistant, user that
  // is the first two; with no assistant message the index is -1, the slice is empty and the count
  // is 0.
  const earlier = messages.slice(0, messages.findLastIndex(({ role }) => role === 'assistant') + 1);
  const prompt = tokensIn(JSON.stringify(messages)) + tokensIn(JSON.stringify(tools));
  let answered = 0;
  let reasoned = 0;
  return {
    add(part: Part) {
      if (part.type === 'break') return;
      // Characters are summed here and rounded only in usage(): three pieces of 5 make 15, so 4
      // tokens, where rounding each would give 6. Thoughts count here as well as in their own
      // total.
      answered +=
        part.type === 'call' ? part.arguments.length + part.name.length : part.text.length;
      if (part.type === 'reasoning') reasoned += part.text.length;
    },
    usage() {
      const completion = Math.ceil(answered / 4);
      return {
        prompt_tokens: prompt,
        completion_tokens: completion,
        total_tokens: prompt + completion,
        prompt_tokens_details: {
          cached_tokens: earlier.length > 0 ? tokensIn(JSON.stringify(earlier)) : 0,
        },
        completion_tokens_details: { reasoning_tokens: Math.ceil(reasoned / 4) },
      };
    },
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

/** Sends the answer piece by piece, as server-sent events. */
export async function sendStream(
  { response, signal }: Exchange,
  request: ChatRequest,
  parts: AsyncIterable<Part>,
): Promise<void> {
  // Made once, so that all chunks of an answer carry the same id and time.
  const head = headOf(request, 'chat.completion.chunk');
  const meter = createMeter(request);
  const send = async (data: unknown) => {
    const line = typeof data === 'string' ? data : JSON.stringify(data);
    // A full buffer holds back the next part until the caller has read on. The signal ends that
    // wait if the caller hangs up, as no drain would come then.
    if (!response.write(`data: ${line}\n\n`)) await once(response, 'drain', { signal });
  };
  const sendDelta = (delta: unknown, finish: string | null = null) =>
    send({ ...head, choices: [{ index: 0, delta, finish_reason: finish }] });

  response.writeHead(200, {
    'content-type': 'text/event-stream; charset=utf-8',
    'cache-control': 'no-cache',
  });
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
        // Only the first chunk of a call has its id and name; the pieces after it are matched to
        // it by this index.
        const index = calls++;
        const id = newCallId();
        const { name, arguments: text } = part;
        const started = { index, id, type: 'function', function: { name, arguments: '' } };
        await sendDelta({ tool_calls: [started] });
        // The s flag lets the dot match line breaks, which would otherwise be lost from the
        // arguments. 60 characters go out as 24, 24 and 12; empty arguments send no piece.
        for (const piece of text.match(/.{1,24}/gs) ?? []) {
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
  if (request.includeUsage) await send({ ...head, choices: [], usage: meter.usage() });
  await send('[DONE]');
  response.end();
}

/** Sends the answer in one piece, once it is complete. */
export async function sendWhole(
  { response }: Exchange,
  request: ChatRequest,
  parts: AsyncIterable<Part>,
): Promise<void> {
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
      // Nothing has been written at this point, so the caller sees a closed connection and no
      // status.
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
    usage: meter.usage(),
  });
}
