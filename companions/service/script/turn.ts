import type { ChatMessage } from '../chat/request.ts';

/** What a tool answered. */
export interface Result {
  text: string;
  failed: boolean;
}

/** The instruction at hand and what was already done for it. */
export interface Turn {
  text: string;
  images: number;
  /** What was said up to the instruction: the same again when a failed request is repeated. */
  place: string[];
  /** The results of every answer that called tools, in order. */
  done: Result[][];
}

const GO_ON = /^(?:please )?(?:continue|go on|carry on|resume)\b/i;
const FAILED =
  /^\W*(?:error|failed|failure|denied|permission|refused|cancelled|aborted|[A-Z]+_[A-Z_]+\b)/i;

/** Reads the conversation back to the newest instruction; "continue" goes on with the one before. */
export function currentTurn(messages: ChatMessage[]): Turn {
  const instructions = messages.filter(
    ({ role, text }) => role === 'user' && text.trim() && !GO_ON.test(text.trim()),
  );
  const instruction = instructions.at(-1) ?? messages.findLast(({ role }) => role === 'user');
  const since = instruction ? messages.slice(messages.indexOf(instruction)) : [];
  const results = new Map(since.map((message) => [message.callId, message.text]));
  return {
    text: instruction?.text.trim() ?? '',
    images: instruction?.images ?? 0,
    place: messages.slice(0, messages.length - since.length + 1).map((message) => message.text),
    done: since
      .filter(({ calls }) => calls.length > 0)
      .map(({ calls }) =>
        calls.map(({ id }) => {
          const text = results.get(id) ?? '';
          return { text, failed: FAILED.test(text) };
        }),
      ),
  };
}
