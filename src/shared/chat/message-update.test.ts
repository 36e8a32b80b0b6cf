/*
 * Checks how streamed updates change a message, how two waiting updates are folded into one, how
 * stored web searches are read and which messages show something. Folding is held to one rule: the
 * folded update must have the same effect as both updates applied in turn.
 */
import { expect, it } from 'vitest';
import {
  type AgentEventEnvelope,
  applyMessageUpdate,
  hasVisibleContent,
  hostedSearchRounds,
  type MessageUpdateEvent,
  mergeMessageUpdateEvents,
  mergeQueuedMessageUpdates,
  type TranscriptMessage,
} from './index.ts';

/**
 * All messages share the id "m" unless a test gives another, so updates belong together by
 * default.
 */
const message = (fields: Partial<TranscriptMessage> = {}): TranscriptMessage => ({
  id: 'm',
  role: 'assistant',
  content: '',
  createdAt: '',
  status: 'streaming',
  ...fields,
});
const whole = (fields: Partial<TranscriptMessage>): MessageUpdateEvent => ({
  type: 'message_update',
  message: message(fields),
});
/**
 * The fields come last, so a test can also replace the empty message that a delta carries.
 */
const delta = (fields: Partial<MessageUpdateEvent>): MessageUpdateEvent => ({
  ...whole({}),
  stream: 'delta',
  ...fields,
});

it.each([
  ['adds', { deltaText: 'b', deltaThinking: 'd' }, { content: 'ab', thinking: 'cd' }],
  ['replaces', { resetText: true, deltaText: 'b' }, { content: 'b', thinking: 'c' }],
  ['empties', { resetText: true, resetThinking: true }, { content: '' }],
])('%s text and thinking', (_, event, expected) => {
  // The delta's own message has no model and an empty date, so the expected values show that both
  // are kept from the message before. In the last case thinking must be gone or undefined, which
  // toEqual treats alike.
  const before = message({ content: 'a', thinking: 'c', modelId: 'x', createdAt: 'then' });
  const after = applyMessageUpdate(before, delta(event));
  expect(after).toEqual(message({ modelId: 'x', createdAt: 'then', ...expected }));
});

it('starts from its own message when it meets another', () => {
  // The ids differ, so "x" is dropped and the delta's text joins the content that its own message
  // brings: "own " and "text".
  const event = delta({ message: message({ content: 'own ' }), deltaText: 'text' });
  expect(applyMessageUpdate(message({ id: 'n', content: 'x' }), event).content).toBe('own text');
  expect(applyMessageUpdate(message({ content: 'x' }), whole({ content: 'new' })).content).toBe(
    'new',
  );
});

it.each([
  [
    'two additions',
    [delta({ deltaText: 'b', deltaThinking: 'x' }), delta({ deltaText: 'c' })],
    'abc',
  ],
  ['a later reset', [delta({ deltaText: 'b' }), delta({ resetText: true, deltaText: 'c' })], 'c'],
  [
    'an earlier reset',
    [delta({ resetText: true, deltaText: 'b' }), delta({ deltaText: 'c' })],
    'bc',
  ],
  ['an addition to a whole message', [whole({ content: 'b' }), delta({ deltaText: 'c' })], 'bc'],
  ['a whole message last', [delta({ deltaText: 'b' }), whole({ content: 'c' })], 'c'],
  ['nothing new', [delta({ deltaText: '' }), delta({})], 'a'],
])('folds %s into one update of the same effect', (_, events, content) => {
  // The table's type doesn't say that each case has exactly two events.
  const [earlier, later] = events as [MessageUpdateEvent, MessageUpdateEvent];
  const before = message({ content: 'a' });
  const inTurn = applyMessageUpdate(applyMessageUpdate(before, earlier), later);
  const folded = applyMessageUpdate(before, mergeMessageUpdateEvents(earlier, later));
  expect(folded).toEqual(inTurn);
  // Comparing both ways alone would pass if they were wrong alike, so the text is also given.
  // After "a", a reset with "b" and then an added "c" leave "bc", folded or not.
  expect(folded.content).toBe(content);
});

it('folds only what belongs to one message', () => {
  const envelope = (ts: number, event: MessageUpdateEvent): AgentEventEnvelope => ({
    sessionId: 's',
    ts,
    event,
  });
  const first = envelope(1, delta({ deltaText: 'a' }));
  const second = envelope(2, delta({ deltaText: 'b' }));
  // The folded envelope bears the time of the later one.
  expect(mergeQueuedMessageUpdates(first, second)).toMatchObject({
    ts: 2,
    event: { deltaText: 'ab' },
  });
  const other = envelope(3, delta({ message: message({ id: 'n' }) }));
  // For another message the later envelope itself comes back, and nothing of the first is in it. A
  // caller has to notice this and keep the first.
  expect(mergeQueuedMessageUpdates(first, other)).toBe(other);
});

// Rounds are preferred, without members that are no records. Otherwise one round is made from the
// first query and the sources that have an address; an empty query is left out, and with neither
// queries nor sources there is no round.
it.each([
  [{ rounds: [{ id: 'r' }, 'x'] }, [{ id: 'r' }]],
  [
    { queries: ['q'], status: 'failed' },
    [{ id: 'legacy', status: 'failed', query: 'q', sources: [] }],
  ],
  [
    { queries: [''], sources: [{ url: 'u' }, { title: 't' }] },
    [{ id: 'legacy', status: 'completed', sources: [{ url: 'u' }] }],
  ],
  [{ queries: [] }, []],
  ['x', []],
])('reads the web search %j', (search, rounds) => {
  expect(hostedSearchRounds(search)).toEqual(rounds);
});

// Blank text shows nothing. Thinking counts for an assistant but not for a user, and a tool row
// shows even without content.
it.each([
  [{ content: ' ' }, false],
  [{ thinking: 'x' }, true],
  [{ error: { code: 'X', message: 'x' } }, true],
  [{ role: 'user', thinking: 'x' }, false],
  [{ role: 'tool' }, true],
] as [Partial<TranscriptMessage>, boolean][])('%j shows something: %s', (fields, visible) => {
  expect(hasVisibleContent(message(fields))).toBe(visible);
});
