/*
 * Holds refusals that apply only to services with certain habits. Each rule is filed under the
 * name of its habit and gives either the text of a refusal or undefined. `checkHabits` runs the
 * rules whose names are in the given set, in the order they are written here, and throws at the
 * first refusal; a name without a rule has no effect.
 */
import { type ChatRequest, wrong } from './request.ts';

/** Answers what a service has against a request. */
type Rule = (request: ChatRequest) => string | undefined;

const CALL_ID = /^[a-zA-Z0-9]{9}$/;
const MAX_DESCRIPTION = 1_024;

const RULES: Record<string, Rule> = {
  ids({ messages }) {
    // Looks at the calls of all messages and reports the first id that does not fit: 'abc123XYZ'
    // passes, 'call_1234' does not.
    const odd = messages.flatMap(({ calls }) => calls).find(({ id }) => !CALL_ID.test(id));
    return odd && `Tool call id was ${odd.id} but must be a-z, A-Z, 0-9, with a length of 9.`;
  },
  descriptions({ tools }) {
    const lengths = tools.map(({ description }) => description.length);
    // A description of exactly 1024 characters passes and one of 1025 is refused.
    const index = lengths.findIndex((length) => length > MAX_DESCRIPTION);
    return index < 0
      ? undefined
      : `Invalid 'tools[${index}].function.description': string too long. Expected a string with maximum length ${MAX_DESCRIPTION}, but got a string with length ${lengths[index]} instead.`;
  },
  schemas({ tools }) {
    // Searching the JSON text reaches formats at any depth of a schema. 'date-time' passes, while
    // 'email' makes the tools odd.
    const isOdd = /"format":"(?!date-time)/.test(JSON.stringify(tools));
    return isOdd ? 'Invalid tool parameters schema' : undefined;
  },
};

/** Rules that only make sense for chat completions. */
const CHAT_COMPLETIONS: Record<string, Rule> = {
  turns({ messages }) {
    // The first message has none before it, so it cannot break this rule.
    const isOdd = messages.some(
      ({ role }, index) => role === 'user' && messages[index - 1]?.role === 'tool',
    );
    return isOdd ? "Unexpected role 'user' after role 'tool'" : undefined;
  },
  signatures({ messages }) {
    // Only the first call of a message needs a signature; further calls may lack one, and messages
    // without calls pass.
    const isOdd = messages.some(({ calls: [first] }) => first && !first.isSigned);
    return isOdd
      ? 'Function call is missing a thought_signature in functionCall parts.'
      : undefined;
  },
};

/** Refuses what services with these habits refuse, although their format allows it. */
export function checkHabits(
  habits: ReadonlySet<string>,
  request: ChatRequest,
  isChatCompletion: boolean,
): void {
  // For other formats the spread value is false, which adds nothing.
  const rules = { ...RULES, ...(isChatCompletion && CHAT_COMPLETIONS) };
  for (const [habit, rule] of Object.entries(rules)) {
    const refusal = habits.has(habit) && rule(request);
    if (refusal) throw wrong('messages', refusal);
  }
}
