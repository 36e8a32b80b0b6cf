import { cutLevels, type JsonRecord, record } from '#shared/values';
import { plainArguments } from './arguments.ts';
import { chatCompletionsBody } from './chat-completions.ts';
import { messagesBody } from './messages.ts';
import {
  formatOf,
  type ModelMessage,
  type ModelQuestion,
  type RequestFormat,
  roomForReply,
} from './question.ts';
import { responsesBody } from './responses.ts';

const BODIES: Record<RequestFormat, (question: ModelQuestion) => JsonRecord> = {
  chat_completions: chatCompletionsBody,
  responses: responsesBody,
  anthropic_messages: messagesBody,
};

/**
 * The body of a request, in the format of its provider. Whatever a conversation holds, it has
 * nothing in it for which every service would refuse the request, and so each one after it.
 */
export function requestBody(question: ModelQuestion): JsonRecord {
  const messages = question.messages.map(withPlainCalls);
  const cacheKey = question.cacheKey && plain(question.cacheKey);
  const tools = question.tools?.map((tool) => ({
    ...tool,
    parameters: plainArguments(tool.parameters),
  }));
  // Services count what they are asked and the longest answer together.
  const maxTokens = question.maxTokens && Math.min(question.maxTokens, roomForReply(question));
  const asked = { ...question, messages, cacheKey, tools, maxTokens };
  const body = BODIES[formatOf(question.provider)](asked);
  return wellFormed(cutLevels(body)) as JsonRecord;
}

/** Services take no other names; models make some up, and imported chats bring theirs. */
const plain = (name: string) => name.replace(/[^\w-]/g, '_').slice(0, 64) || '_';

function withPlainCalls(message: ModelMessage): ModelMessage {
  if (message.role !== 'assistant') return message;
  return {
    ...message,
    calls: message.calls?.map(({ id, name, argumentsText }) => ({
      id,
      name: plain(name),
      argumentsText: HALF_ESCAPED.test(argumentsText)
        ? JSON.stringify(wellFormed(cutLevels(JSON.parse(argumentsText))))
        : argumentsText,
    })),
  };
}

/** A character of two halves, or one of them, as JSON can also write it. */
const HALF_ESCAPED = /\\ud[89a-f]/i;

/** The value with a mark in the place of every half character: JSON with one in it is refused. */
function wellFormed(value: unknown): unknown {
  if (typeof value === 'string') return value.toWellFormed();
  if (Array.isArray(value)) return value.map(wellFormed);
  const members = record(value);
  if (!members) return value;
  return Object.fromEntries(
    Object.entries(members).map(([name, member]) => [name.toWellFormed(), wellFormed(member)]),
  );
}
