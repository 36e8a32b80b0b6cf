/*
 * Feeds hand-made chunks to the chat completions reader and checks how a reply ends when the model
 * refuses or a filter takes everything.
 */
import { expect, it } from 'vitest';
import { ChatCompletionReader } from './chat-completions.ts';

const reader = () =>
  new ChatCompletionReader(() => {}, { format: 'chat_completions', providerId: 'p', modelId: 'm' });
const choice = (delta: object, finish_reason?: string) => ({ choices: [{ delta, finish_reason }] });

it('takes the words of a refusal for the reply', () => {
  const reply = reader();
  for (const refusal of ["I can't ", 'do that.']) reply.add(choice({ refusal, content: null }));
  reply.add(choice({}, 'stop'));
  expect(reply.finish()).toMatchObject({ text: "I can't do that.", toolCalls: [] });
});

it('fails for good when a filter has left nothing of the reply', () => {
  const reply = reader();
  // No text and no call came before this, so finish throws instead of giving back an empty reply.
  reply.add(choice({}, 'content_filter'));
  expect(() => reply.finish()).toThrow('declined to answer');
});
