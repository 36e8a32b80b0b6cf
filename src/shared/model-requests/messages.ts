import { type JsonRecord, stringOf } from '#shared/values';
import {
  type ModelCall,
  type ModelImage,
  type ModelMessage,
  type ModelQuestion,
  reasoningEffort,
  replayed,
  roomForReply,
  sentCallId,
} from './question.ts';

/** For a model of which nobody has published how much it can write. */
const USUAL_LONGEST = 32_000;

/** Marks how far the service may keep the request for the next one, which begins the same. */
const KEPT = { cache_control: { type: 'ephemeral' } };

/** The body of a request to "messages". */
export function messagesBody(question: ModelQuestion): JsonRecord {
  const { provider, system, tools = [] } = question;
  const { modelId: model, webSearch } = provider;
  const offers: JsonRecord[] = tools.map(({ name, description, parameters }) => ({
    name,
    description,
    input_schema: parameters,
    // Else nothing comes of a long file until all of it is written.
    eager_input_streaming: true,
  }));
  if (webSearch) offers.push({ type: 'web_search_20250305', name: 'web_search' });
  return {
    model,
    max_tokens: longestReply(question),
    ...thinkingMembers(question),
    ...(system && { system: [{ type: 'text', text: system, ...KEPT }] }),
    messages: writtenDown(question),
    ...(offers.length > 0 && { tools: offers }),
  };
}

/** The format demands a limit. */
function longestReply(question: ModelQuestion): number {
  const { modelConfig } = question.provider;
  const published = modelConfig && !modelConfig.generic && modelConfig.maxTokens;
  return Math.min(question.maxTokens || published || USUAL_LONGEST, roomForReply(question));
}

function thinkingMembers(question: ModelQuestion): JsonRecord {
  const effort = reasoningEffort(question);
  if (!effort) return {};
  if (effort === 'none') return { thinking: { type: 'disabled' } };
  return { thinking: { type: 'adaptive', display: 'summarized' }, output_config: { effort } };
}

interface Turn {
  role: 'user' | 'assistant';
  content: JsonRecord[];
}

/** Both sides speak in turns, the user first. Results belong to the user's. */
function writtenDown(question: ModelQuestion): Turn[] {
  const turns: Turn[] = [];
  for (const message of question.messages) {
    const role = message.role === 'assistant' ? 'assistant' : 'user';
    const content = contentOf(message, question);
    if (content.length === 0) continue;
    const last = turns.at(-1);
    if (last?.role === role) last.content.push(...content);
    else turns.push({ role, content });
  }
  if (turns[0]?.role === 'assistant') {
    turns.unshift({ role: 'user', content: textBlocks('(The beginning is missing.)') });
  }
  const whole = turns
    .map(({ role, content }, index) => ({
      role,
      content: role === 'user' ? content : settled(content, index === turns.length - 1),
    }))
    .filter(({ content }) => content.length > 0);
  // The service looks for what it has kept only a few blocks before a mark, and a reply with many
  // calls is longer than that. So the place where the last request ended is marked once more.
  for (const { content } of whole.filter(({ role }) => role === 'user').slice(-2)) {
    Object.assign(content.at(-1) ?? {}, KEPT);
  }
  return whole;
}

/** Texts of nothing but blanks are refused. */
const textBlocks = (text: string): JsonRecord[] => (text.trim() ? [{ type: 'text', text }] : []);

const IMAGE_TYPES = /^image\/(?:jpeg|png|gif|webp)$/;
/** Of the text that stands for the picture. */
const MAX_IMAGE_CHARS = 5 * 1024 * 1024;

/** One picture that is refused would fail every request from now on. */
function imageBlock({ mimeType, data }: ModelImage): JsonRecord {
  if (IMAGE_TYPES.test(mimeType) && data.length <= MAX_IMAGE_CHARS) {
    return { type: 'image', source: { type: 'base64', media_type: mimeType, data } };
  }
  return { type: 'text', text: '[A picture that is too large or of a kind that you cannot see.]' };
}

function contentOf(message: ModelMessage, question: ModelQuestion): JsonRecord[] {
  switch (message.role) {
    case 'user':
      return [...textBlocks(message.text), ...(message.images ?? []).map(imageBlock)];
    case 'tool':
      return [
        { type: 'tool_result', tool_use_id: sentCallId(message.callId), content: message.text },
      ];
    case 'assistant': {
      const { text, calls = [] } = message;
      return replayed(message, question, toolUse) ?? [...textBlocks(text), ...calls.map(toolUse)];
    }
  }
}

const toolUse = ({ id, name, argumentsText }: ModelCall): JsonRecord => ({
  type: 'tool_use',
  id: sentCallId(id),
  name,
  input: JSON.parse(argumentsText),
});

/**
 * Without thoughts that led to nothing, and without searches that never ended. Only a reply that
 * stands last may still be searching: it paused, and goes on from there.
 */
function settled(content: JsonRecord[], isLast: boolean): JsonRecord[] {
  const ended = new Set(content.map(({ tool_use_id }) => tool_use_id));
  const blocks = content.filter(
    ({ type, id }) => isLast || type !== 'server_tool_use' || ended.has(id),
  );
  const end = blocks.findLastIndex(({ type }) => !/thinking$/.test(stringOf(type)));
  return blocks.slice(0, end + 1);
}
