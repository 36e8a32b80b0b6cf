import { createHash } from 'node:crypto';
import { type ModelMessage, ownArguments, type ToolOffer } from '#shared/model-requests';
import type { ReplyCall } from './reply.ts';

/** Many services refuse a request that has a longer one. */
const MAX_LENGTH = 64;
const HASH_LENGTH = 8;

/**
 * A tool's name as it is sent: "mcp_<hash>_<the end>", since the end says what the tool does. It
 * depends on the name alone: old calls go back to the model with it, also when other tools have come
 * and gone.
 */
function sentName(name: string): string {
  if (name.length <= MAX_LENGTH) return name;
  const hash = createHash('sha256').update(name).digest('hex').slice(0, HASH_LENGTH);
  const beginning = `${name.split('_', 1)[0]?.slice(0, 8)}_${hash}_`;
  return beginning + name.slice(beginning.length - MAX_LENGTH);
}

type Named = { name: string };

const renamed = <Item extends Named>(items: readonly Item[]) =>
  items.map((item) =>
    item.name.length > MAX_LENGTH ? { ...item, name: sentName(item.name) } : item,
  );

/** Tools and messages with the names that are sent. */
export const withSentNames = <Tool extends Named>(asked: {
  tools?: readonly Tool[] | undefined;
  messages: readonly ModelMessage[];
}) => ({
  ...(asked.tools && { tools: renamed(asked.tools) }),
  messages: asked.messages.map((message) =>
    message.role === 'assistant' && message.calls
      ? { ...message, calls: renamed(message.calls) }
      : message,
  ),
});

/** The calls of a reply with the names that the tools have given themselves and their arguments. */
export function withOwnNames(
  calls: readonly ReplyCall[],
  tools: readonly ToolOffer[],
): ReplyCall[] {
  const called = new Map(tools.map((tool) => [sentName(tool.name), tool]));
  return calls.map((call) => {
    const { name, parameters } = called.get(call.name) ?? {};
    if (!name || !parameters) return call;
    return { ...call, name, argumentsText: ownArguments(call.argumentsText, parameters) };
  });
}
