// What a frame of a streaming reply costs in a conversation of 10,000 messages: the rows are
// projected again, and keep their objects where nothing has changed.

import type { TranscriptMessage } from '#shared/chat';
import { compare } from '#test/compare';
import { buildTranscriptEntries } from '../../src/renderer/transcript/projection/entries.ts';
import { createTranscriptProjection } from '../../src/renderer/transcript/projection/projection.ts';
import { reuseTranscriptEntries } from '../../src/renderer/transcript/projection/reuse.ts';

const COUNT = 10_000;
const TEXT = 'A sentence as an agent writes it, neither long nor short. '.repeat(8);

/** A prompt, then steps and replies, some of them of subagents. */
function message(index: number): TranscriptMessage {
  const id = `m${index}`;
  const common = { id, createdAt: new Date(index).toISOString(), status: 'complete' } as const;
  // Every twenty messages form one turn: a prompt at 0, a Task at 1, a reply at each multiple of
  // three and a Read at the others. Tools after step 15 belong to that Task: message 37 is at step
  // 17, so its parent is m21.
  const step = index % 20;
  if (step === 0) return { ...common, role: 'user', content: TEXT };
  if (step % 3 === 0) return { ...common, role: 'assistant', content: TEXT, thinking: TEXT };
  return {
    ...common,
    role: 'tool',
    content: TEXT,
    toolCallId: id,
    toolName: step === 1 ? 'Task' : 'Read',
    toolArgs: { path: `src/file-${index}.ts` },
    toolResult: { details: step === 1 ? { delegationId: id } : {} },
    ...(step > 15 && { parentToolCallId: `m${index - step + 1}` }),
  };
}

const start = Array.from({ length: COUNT }, (_, index) => message(index));
const withWord = (messages: TranscriptMessage[]) => {
  // Only the last message becomes a new object. The copied list holds all the others as they were,
  // and this is what lets rows be reused.
  const last = messages.at(-1) as TranscriptMessage;
  return messages.with(-1, { ...last, content: `${last.content} word` });
};

/**
 * Each way keeps its own list and lengthens it from round to round, so none works on what another
 * has left.
 */
let copied = start;
let built = { messages: start, entries: buildTranscriptEntries(start).entries };
const project = createTranscriptProjection();
let projected = start;
// The first projection has no earlier one to build on, so it is done before anything is timed.
project(projected);

await compare(`one more word in a conversation of ${COUNT} messages`, {
  'the new list of messages alone': () => {
    copied = withWord(copied);
  },
  'the rows, projected from the start': () => {
    const messages = withWord(built.messages);
    const { entries } = buildTranscriptEntries(messages);
    // The reused rows are kept for the next round, where they are the earlier ones to compare
    // with.
    built = { messages, entries: reuseTranscriptEntries(built.entries, entries) };
  },
  'the rows, projected from the last prompt on': () => {
    projected = withWord(projected);
    project(projected);
  },
});
