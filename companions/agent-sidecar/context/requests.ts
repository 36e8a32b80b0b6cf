import { cutText } from '#shared/values';
import type { UserEntry } from './conversation.ts';

/** Longest message of the user that a summary keeps whole, beside the one that the turn began with. */
export const MAX_REQUEST_CHARS = 6_000;

/** The text without its middle, when it is longer than the limit. */
export function shortened(text: string, limit: number): string {
  if (text.length <= limit) return text;
  const half = Math.floor(limit / 2);
  return `${cutText(text, half)}\n[…]\n${cutText(text, half, 'end')}`;
}

const HEADINGS: Record<NonNullable<UserEntry['kind']>, string> = {
  plan: 'The approved plan',
  goal: 'The approved goal',
  task: 'The task',
  sent: "Another agent's message",
};

function section({ kind, text, cutOff }: UserEntry, limit: number): string {
  const shown = shortened(text, limit);
  const wholly = shown === text ? ', word for word' : ', without its middle';
  const state = cutOff ? ' (the work on it was stopped)' : '';
  return `\n\n## ${kind ? HEADINGS[kind] : "The user's message"}${wholly}${state}\n${shown}`;
}

/**
 * Joins the requests that a summary replaces, for its end. They may take a quarter of `room`, which
 * counts tokens. Where that is too little for all, the first and the newest stay.
 */
export function openRequests(gone: readonly UserEntry[], room: number): string {
  const [first, ...later] = gone;
  if (!first) return '';
  const beginning = section(first, Math.max(MAX_REQUEST_CHARS, room));
  let left = room - beginning.length;
  const said: string[] = [];
  for (const message of later.toReversed()) {
    const text = section(message, MAX_REQUEST_CHARS);
    left -= text.length;
    if (left < 0 && said.length > 0) break;
    said.unshift(text);
  }
  return beginning + said.join('');
}
