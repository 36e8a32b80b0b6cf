/*
 * Reduces a session's transcript to the messages that a plugin's model may read, and can join them
 * into one text. Rows are filtered first, then converted and cut one by one, and at last the
 * oldest are dropped until the total fits. A compaction summary stands at the front as a system
 * message and outlives the messages behind it. One flag gathers each kind of shortening for
 * length; rows left out for other reasons do not set it.
 */
import type { TranscriptMessage } from '#shared/chat';
import { cutText, trimmed } from '#shared/values';

/** A message as a plugin's model gets to read it. */
export interface PluginLlmMessage {
  role: 'user' | 'assistant' | 'system' | 'tool';
  content: string;
  toolName?: string;
}

export interface PluginLlmContext {
  messages: PluginLlmMessage[];
  /** Something was left out or cut for its length. */
  truncated: boolean;
}

export interface PluginLlmContextOptions {
  /** The summary that stands for everything up to a message. */
  compaction?: { throughMessageId?: string; summary?: string; tokensBefore?: number };
  /** The tool that asks, and so still runs. */
  stripToolName?: string;
  /**
   * Applies to the sum of the contents; the headings that serializePluginLlmContext adds are not
   * counted.
   */
  maxChars?: number;
  maxToolResultChars?: number;
}

const PLUGIN_LLM_CONTEXT_MAX_CHARS = 200_000;
const PLUGIN_TOOL_RESULT_MAX_CHARS = 8000;

/**
 * JSON.stringify gives undefined for a value such as undefined itself, hence the empty text.
 */
const asText = (value: unknown) =>
  typeof value === 'string' ? value : (JSON.stringify(value) ?? '');

/** A session's transcript in the form and length that a plugin may hand to a model. */
export function pluginLlmContextFromTranscript(
  transcript: readonly TranscriptMessage[],
  options: PluginLlmContextOptions = {},
): PluginLlmContext {
  const { compaction, stripToolName, maxChars = PLUGIN_LLM_CONTEXT_MAX_CHARS } = options;
  const { maxToolResultChars = PLUGIN_TOOL_RESULT_MAX_CHARS } = options;
  let truncated = false;
  const cut = (text: string, limit: number) => {
    if (text.length <= limit) return text;
    truncated = true;
    return `${cutText(text, limit)}\n…`;
  };

  let rows = transcript.filter(({ parentToolCallId }) => !parentToolCallId);
  const summary = trimmed(compaction?.summary);
  // Searched after the subagents' rows are gone, so the index fits the list that is sliced. If the
  // id is missing or unknown, the rows all stay and the summary is still put in front.
  const checkpoint = rows.findIndex(({ id }) => id === compaction?.throughMessageId);
  if (summary && checkpoint >= 0) rows = rows.slice(checkpoint + 1);
  // Just the latest call can be the one that is asking; earlier calls of the same tool stay as
  // history.
  const asking = rows.findLast(
    ({ role, toolName }) => role === 'tool' && toolName === stripToolName,
  );
  // Without a name to strip, the search above could hit a tool row that has no name either, so the
  // name is tested first.
  if (stripToolName && (asking?.toolStatus === 'running' || asking?.status === 'streaming')) {
    rows = rows.filter((row) => row !== asking);
  }

  const messages = rows.flatMap((row): PluginLlmMessage | [] => {
    const { role, status, toolName, toolResult } = row;
    if (role === 'tool') {
      const content = cut(asText(toolResult ?? row.content), maxToolResultChars);
      // An empty result is kept if the tool has a name, since the call itself tells the model
      // something.
      return content || toolName ? { role, content, ...(toolName && { toolName }) } : [];
    }
    const content = trimmed(row.content);
    const hasFailed = role === 'assistant' && (status === 'error' || status === 'aborted');
    return content && !hasFailed ? { role, content } : [];
  });

  const head: PluginLlmMessage[] = [];
  if (summary) {
    const before = compaction?.tokensBefore;
    const size = before === undefined ? '' : ` (${before} tokens before checkpoint)`;
    head.push({ role: 'system', content: `Conversation summary${size}:\n${summary}` });
  }
  let length = [...head, ...messages].reduce((sum, { content }) => sum + content.length, 0);
  // Removes from the old end but never the summary, and stops at one message. With a limit of 40,
  // lengths of 23, 20 and 15 lose the 20 and end at 38.
  while (head.length + messages.length > 1 && length > maxChars && messages.length > 0) {
    length -= messages.shift()?.content.length ?? 0;
    truncated = true;
  }
  // A single message left cannot be dropped, so it is cut. It is the same object as in `head` or
  // `messages`, which is why the assignment reaches the result; the transcript's own rows are not
  // touched.
  const [only, ...others] = [...head, ...messages];
  if (only && others.length === 0) only.content = cut(only.content, maxChars);
  return { messages: [...head, ...messages], truncated };
}

/** The messages as one text, each below a heading that says who speaks. */
export function serializePluginLlmContext(messages: readonly PluginLlmMessage[]): string {
  return messages
    .map(({ role, content, toolName }) => {
      const speaker = role === 'tool' ? `Tool ${toolName ?? 'unknown'}` : role;
      return `### ${speaker.charAt(0).toUpperCase()}${speaker.slice(1)}\n${content}`;
    })
    .join('\n\n');
}
