import type { ChatMessage, ChatRequest } from '../chat/request.ts';
import { readInstructions } from './instructions.ts';

/**
 * Answers the requests that an application makes for itself, in which nobody talks to the model: a
 * title, a summary, a better draft. They offer no tools and say in the system prompt what they want.
 */
export function runErrand({ messages, tools }: ChatRequest): string | undefined {
  if (tools.length > 0) return undefined;
  const order = messages
    .filter(({ role }) => role === 'system')
    .map(({ text }) => text)
    .join('\n');
  const spoken = messages.filter(({ role }) => role !== 'system');
  const newest = spoken.at(-1)?.text ?? '';
  if (/\btitles?\b/i.test(order)) return titleOf(newest);
  if (/\b(?:summar|compact)/i.test(`${order}\n${newest.slice(0, 500)}`)) {
    return summaryOf(spoken);
  }
  if (/\b(?:rewrite|rephrase|improve|enhance)\b/i.test(order)) return betterDraft(newest);
  return undefined;
}

/** The subject of a request, without the label or the tags that it is wrapped in. */
function subjectOf(text: string): string {
  const tagged = /<(\w+)>\s*(.*?)\s*<\/\1>/s.exec(text)?.[2];
  const labelled =
    /^(?:user|prompt|draft|request)[^\n:]{0,40}:\s*(.*?)(?:\n+(?:assistant|reply)[^\n:]{0,40}:|$)/im;
  return (tagged ?? labelled.exec(text)?.[1] ?? text).trim();
}

function titleOf(text: string): string {
  const words = (subjectOf(text).split('\n')[0] ?? '')
    .replace(/^(?:(?:please|hi|hello|can you|could you)\b,? *)+/i, '')
    .split(/\s+/);
  const title = words
    .slice(0, 6)
    .join(' ')
    .replace(/(?:[,.;:!?]|\s(?:an?|the|to|of|in|on|and|for|with))+$/i, '');
  return title.charAt(0).toUpperCase() + title.slice(1) || 'A new conversation';
}

/** The conversation comes as messages, or as one text that names who spoke. */
function summaryOf(messages: ChatMessage[]): string {
  const written = messages.map(({ text }) => text).join('\n');
  const named = [...written.matchAll(/^\[?user\]?:?\s+(\S.*)/gim)].map(([, line = '']) => line);
  const asked =
    named.length > 0
      ? named
      : messages.filter(({ role }) => role === 'user').map(({ text }) => text.trim());
  const lines = asked.slice(-12).map((text) => `- ${text.split('\n')[0]?.slice(0, 160)}`);
  return `The user asked for this, in order:\n${lines.join('\n')}`;
}

function betterDraft(text: string): string {
  const draft = subjectOf(text);
  const sentence = draft.charAt(0).toUpperCase() + draft.slice(1);
  const whole = /[.!?]$/.test(sentence) ? sentence : `${sentence}.`;
  return readInstructions(draft).steps.length > 0
    ? whole
    : `${whole} Look at the project first, keep the change small, and say how to check the result.`;
}
