/*
 * Runs one reply through the responses reader in three shapes: events placed by index, events
 * placed by item id, and everything in the closing event. Each shape must give the same shown
 * text, the same tool call and the same pieces to send back.
 */
import { expect, it } from 'vitest';
import type { JsonRecord } from '#shared/values';
import { ResponseReader } from './responses.ts';

const thoughts = {
  type: 'reasoning',
  id: 'r',
  summary: [{ text: 'First.' }, { text: 'Then.' }],
  encrypted_content: 'sealed',
};
const said = { type: 'message', id: 'm', content: [{ type: 'output_text', text: 'Look.' }] };
const call = { type: 'function_call', id: 'f', name: 'Read', arguments: '{"path":"a"}' };
/**
 * It carries no output, so in the streamed cases the reader must rely on what came before. The
 * call gets no done event there, and its arguments come from the deltas.
 */
const end = { type: 'response.completed', response: { status: 'completed' } };

/** The events of the same reply, as services differ in what they tell. */
const stream = (place: (index: number, id: string) => object): JsonRecord[] => [
  { type: 'response.output_item.added', ...place(0, 'r'), item: { type: 'reasoning', id: 'r' } },
  {
    type: 'response.reasoning_summary_text.delta',
    ...place(0, 'r'),
    summary_index: 0,
    delta: 'First.',
  },
  {
    type: 'response.reasoning_summary_text.delta',
    ...place(0, 'r'),
    summary_index: 1,
    delta: 'Then.',
  },
  { type: 'response.reasoning_text.delta', ...place(0, 'r'), delta: 'The same, at length.' },
  { type: 'response.output_item.done', ...place(0, 'r'), item: thoughts },
  { type: 'response.output_text.delta', ...place(1, 'm'), delta: 'Lo' },
  { type: 'response.output_item.done', ...place(1, 'm'), item: said },
  { type: 'response.output_item.added', ...place(2, 'f'), item: { ...call, arguments: '' } },
  { type: 'response.function_call_arguments.delta', ...place(2, 'f'), delta: '{"path":"a"}' },
];

it.each<[string, JsonRecord[]]>([
  ['tells the place of each item', [...stream((output_index) => ({ output_index })), end]],
  ['names the items by their ids', [...stream((_, item_id) => ({ item_id })), end]],
  [
    'tells everything at the end',
    [{ ...end, response: { status: 'completed', output: [thoughts, said, call] } }],
  ],
])('reads a reply from a service that %s', (_, events) => {
  const shown = { text: '', thinking: '' };
  const reader = new ResponseReader(
    ({ text = '', thinking = '' }) => {
      shown.text += text;
      shown.thinking += thinking;
    },
    { format: 'responses', providerId: 'p', modelId: 'm' },
  );
  for (const event of events) reader.add(event);
  const reply = reader.finish();
  // In the streamed cases 'Lo' was already shown, so the finished message adds only 'ok.'. 'The
  // same, at length.' is dropped, since this item's thoughts began as summary parts, which are
  // joined by a blank line.
  expect(shown).toEqual({ text: 'Look.', thinking: 'First.\n\nThen.' });
  expect(reply).toMatchObject({
    ...shown,
    toolCalls: [{ name: 'Read', argumentsText: '{"path":"a"}' }],
  });
  // The thoughts go back untouched because they hold encrypted content, and they alone make the
  // reader keep a replay; the call is named by its id.
  expect(reply.replay?.pieces).toEqual([
    thoughts,
    { type: 'message', role: 'assistant', content: 'Look.' },
    reply.toolCalls[0]?.id,
  ]);
});
