/*
 * Builds the JSON body of one request and sends nothing itself. responsesBody sets the members for
 * the model and its tools, then hands the messages in order to written, which may return several
 * input items for one message, hence the flatMap. A call and its result find each other by
 * call_id, so both ids go through sentCallId. An optional member is spread in only when it has a
 * value: an empty system text or tool list leaves no key behind.
 */
import type { JsonRecord } from '#shared/values';
import {
  dataUrl,
  type ModelCall,
  type ModelMessage,
  type ModelQuestion,
  reasoningEffort,
  replayed,
  sentCallId,
} from './question.ts';

/** The format takes no smaller limit. */
const MIN_TOKENS = 16;

/** The body of a request to "responses". The service keeps nothing, so all that was said goes along. */
export function responsesBody(question: ModelQuestion): JsonRecord {
  const { provider, system, messages, tools = [], maxTokens, cacheKey } = question;
  const { modelId: model, supportsReasoning, webSearch } = provider;
  const effort = reasoningEffort(question);
  // With store off, the reasoning has to come back encrypted in the reply, or there would be none
  // to send along later.
  const included = [
    ...(supportsReasoning ? ['reasoning.encrypted_content'] : []),
    ...(webSearch ? ['web_search_call.action.sources'] : []),
  ];
  const offers: JsonRecord[] = tools.map(({ name, description, parameters }) => ({
    type: 'function',
    name,
    description,
    parameters,
    // Else every argument of a tool would have to be given.
    strict: false,
  }));
  if (webSearch) offers.push({ type: 'web_search' });
  // A maxTokens of 5 goes out as 16, while 0 or undefined sets no limit. An undefined effort still
  // asks for a summary; only "none" goes without.
  return {
    model,
    store: false,
    ...(cacheKey && { prompt_cache_key: cacheKey }),
    ...(maxTokens && { max_output_tokens: Math.max(MIN_TOKENS, maxTokens) }),
    ...(supportsReasoning && {
      reasoning: { ...(effort && { effort }), ...(effort !== 'none' && { summary: 'auto' }) },
    }),
    ...(included.length > 0 && { include: included }),
    ...(system && { instructions: system }),
    input: messages.flatMap((message) => written(message, question)),
    ...(offers.length > 0 && { tools: offers }),
  };
}

function written(message: ModelMessage, question: ModelQuestion): JsonRecord | JsonRecord[] {
  switch (message.role) {
    case 'user': {
      const { text, images = [] } = message;
      if (images.length === 0) return { role: 'user', content: text };
      const pictures = images.map((image) => ({
        type: 'input_image',
        detail: 'auto',
        image_url: dataUrl(image),
      }));
      return { role: 'user', content: [{ type: 'input_text', text }, ...pictures] };
    }
    case 'tool':
      return {
        type: 'function_call_output',
        call_id: sentCallId(message.callId),
        output: message.text,
      };
    case 'assistant': {
      const { text, calls = [] } = message;
      const items = replayed(message, question, functionCall);
      // Reasoning, message, reasoning keeps the first two; reasoning alone gives index -1, so an
      // empty list.
      if (items) return withoutStrayThoughts(items);
      const said = text ? [{ type: 'message', role: 'assistant', content: text }] : [];
      return [...said, ...calls.map(functionCall)];
    }
  }
}

const functionCall = ({ id, name, argumentsText }: ModelCall): JsonRecord => ({
  type: 'function_call',
  call_id: sentCallId(id),
  name,
  arguments: argumentsText,
});

/** Thoughts are refused without what they led to. */
const withoutStrayThoughts = (items: JsonRecord[]) =>
  items.slice(0, items.findLastIndex(({ type }) => type !== 'reasoning') + 1);
