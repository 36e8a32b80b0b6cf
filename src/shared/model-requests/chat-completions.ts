/*
 * Turns a question in no format yet into the JSON of "chat/completions". The system text goes
 * first, then each message passes through one function that gives back one wire message or none.
 * What a reply's replay holds is split there: extras return to the calls they belong to in every
 * turn, the other members only after the last message of the user.
 */
import { type JsonRecord, record } from '#shared/values';
import {
  dataUrl,
  type ModelMessage,
  type ModelQuestion,
  reasoningEffort,
  replayed,
  sentCallId,
} from './question.ts';

/** The body of a request to "chat/completions". */
export function chatCompletionsBody(question: ModelQuestion): JsonRecord {
  const { provider, system, messages, tools = [], maxTokens, cacheKey } = question;
  const effort = reasoningEffort(question);
  // Without a user message this is -1, so every reply counts as part of the current turn.
  const turnStart = messages.findLastIndex(({ role }) => role === 'user');
  return {
    model: provider.modelId,
    ...(maxTokens ? { max_tokens: maxTokens } : {}),
    ...(cacheKey ? { prompt_cache_key: cacheKey } : {}),
    ...(effort ? { reasoning_effort: effort } : {}),
    messages: [
      ...(system ? [{ role: 'system', content: system }] : []),
      ...messages.flatMap((message, index) => written(message, question, index > turnStart)),
    ],
    ...(tools.length > 0 && {
      tools: tools.map(({ name, description, parameters }) => ({
        type: 'function',
        function: { name, description, parameters },
      })),
    }),
  };
}

function written(
  message: ModelMessage,
  question: ModelQuestion,
  isOfThisTurn: boolean,
): JsonRecord | JsonRecord[] {
  switch (message.role) {
    case 'user': {
      const { text, images = [] } = message;
      if (images.length === 0) return { role: 'user', content: text };
      const pictures = images.map((image) => ({
        type: 'image_url',
        image_url: { url: dataUrl(image) },
      }));
      return { role: 'user', content: [{ type: 'text', text }, ...pictures] };
    }
    case 'tool':
      // The calls below get their ids from the same function, so a result still matches its call.
      return { role: 'tool', tool_call_id: sentCallId(message.callId), content: message.text };
    case 'assistant': {
      const { text, calls = [] } = message;
      // The empty array vanishes in flatMap, even where the reply has a replay.
      if (!text && calls.length === 0) return [];
      // Object pieces merge into one, a later member replacing an earlier one of the same name.
      // Ids of calls add nothing here, and a replay of another model leaves this empty.
      const kept = Object.assign({}, ...(replayed(message, question, () => ({})) ?? []));
      const { extra_content: extras, ...thoughts } = kept;
      return {
        role: 'assistant',
        content: text || null,
        ...(calls.length > 0 && {
          tool_calls: calls.map(({ id, name, argumentsText }) => ({
            id: sentCallId(id),
            type: 'function',
            function: { name, arguments: argumentsText },
            extra_content: record(extras)?.[id],
          })),
        }),
        // Models that think between their calls want to see those thoughts until the turn is over.
        ...(isOfThisTurn && thoughts),
      };
    }
  }
}
