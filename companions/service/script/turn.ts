import type { ChatMessage } from '../chat/request.ts';

/** The instruction at hand and what was already done for it. */
export interface Turn {
  text: string;
  images: number;
  /** The messages up to the instruction: the same again when a failed request is repeated. */
  place: string[];
  /** The results of every answer that called tools, in order. */
  done: string[][];
  /** Whether the model has already asked to plan. */
  askedToPlan: boolean;
  /** The proposal that the model has to submit before it may change anything. */
  planning?: 'plan' | 'goal';
}

const GO_ON = /^(?:please )?(?:continue|go on|carry on|resume)\b/i;
/** Pictures that tools have read come behind their results, and ask for nothing. */
const PICTURES = /^The pictures that your calls read\b/;
/** An application puts the summary of a long conversation in the place of its beginning. */
const SUMMARY = /^.*\b(?:replaced by|summary of) (?:this|the|our) (?:summary|conversation)\b/i;

/** An application says below a prompt, or in a result, that planning begins or is over. */
const MODE_NOTE = /\s*\[(?:You are planning|The planning is over)\b[^\]]*\]\s*$/;
const BEGINS = /\bYou are planning now\b/;
const IS_OVER = /\bThe planning is over\b|^The user has approved this (?:plan|goal)\b/;

function planningIn(messages: ChatMessage[]): Turn['planning'] {
  const told = messages.findLast(({ text }) => BEGINS.test(text) || IS_OVER.test(text));
  if (!told || !BEGINS.test(told.text)) return undefined;
  return /\bSubmitGoal\b/.test(told.text) ? 'goal' : 'plan';
}

const isPlanRequest = (name: string) => /^enter_?plan/i.test(name);

/** Reads the conversation back to the newest instruction; "continue" goes on with the one before. */
export function currentTurn(messages: ChatMessage[]): Turn {
  const instruction = messages.findLast(
    ({ role, text }) =>
      role === 'user' &&
      text.trim() &&
      ![GO_ON, SUMMARY, PICTURES].some((pattern) => pattern.test(text.trim())),
  );
  const since = instruction ? messages.slice(messages.indexOf(instruction)) : [];
  const results = new Map(since.map((message) => [message.callId, message.text]));
  const calls = since.map((message) => message.calls).filter(({ length }) => length > 0);
  return {
    text: instruction?.text.replace(MODE_NOTE, '').trim() ?? '',
    images: instruction?.images ?? 0,
    place: messages.slice(0, messages.length - since.length + 1).map(({ text }) => text),
    done: calls
      .filter((group) => !group.some(({ name }) => isPlanRequest(name)))
      .map((group) => group.map(({ id }) => results.get(id) ?? '')),
    planning: planningIn(messages),
    askedToPlan: calls.flat().some(({ name }) => isPlanRequest(name)),
  };
}
