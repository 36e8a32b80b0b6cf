import type { Part } from '../script/index.ts';
import type { ChatRequest } from './request.ts';

const tokensIn = (text: string) => Math.ceil(text.length / 4);

export interface Meter {
  add(part: Part): void;
  /** The tokens of the request, of which some were kept from the last one, and of the answer. */
  counts(): { request: number; cached: number; answer: number; thoughts: number };
}

/** Counts tokens as a service would report them, by the usual four characters a token. */
export function createMeter({ messages, tools }: ChatRequest): Meter {
  const earlier = messages.slice(0, messages.findLastIndex(({ role }) => role === 'assistant') + 1);
  const request = tokensIn(JSON.stringify(messages)) + tokensIn(JSON.stringify(tools));
  const cached = earlier.length > 0 ? tokensIn(JSON.stringify(earlier)) : 0;
  let answered = 0;
  let thought = 0;
  return {
    add(part) {
      if (part.type === 'call') answered += part.arguments.length + part.name.length;
      if (part.type === 'text' || part.type === 'reasoning') answered += part.text.length;
      if (part.type === 'reasoning') thought += part.text.length;
    },
    counts: () => ({
      request,
      cached,
      answer: Math.ceil(answered / 4),
      thoughts: Math.ceil(thought / 4),
    }),
  };
}
