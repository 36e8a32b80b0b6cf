/*
 * Checks how lists of transcript messages are merged, changed and cleaned up. Messages are named
 * by single letters, and most results are compared as a string of those letters, so order and
 * membership show at once. Other checks use `toBe`, because an unchanged list or message must stay
 * the same object for views to skip work.
 */
import { expect, it } from 'vitest';
import type { TranscriptMessage } from '#shared/chat';
import {
  applyMessageEnd,
  dedupeMessages,
  mergeTranscripts,
  replaceOptimisticMessage,
  upsertMessage,
} from './message-lists.ts';

/**
 * The letter sets the second of `createdAt`: A gives 65 - 55 = 10, B gives 11, so alphabetical
 * order is also the order of time.
 */
const message = (id: string, more: Partial<TranscriptMessage> = {}): TranscriptMessage => ({
  id,
  role: 'assistant',
  content: `${id} says`,
  createdAt: `2025-01-01T00:00:${id.charCodeAt(0) - 55}.000Z`,
  status: 'complete',
  ...more,
});
const transcript = (ids: string) => [...ids].map((id) => message(id));
const ids = (messages: TranscriptMessage[]) => messages.map(({ id }) => id).join('');

it.each([
  { loaded: 'CDE', live: '', merged: 'CDE' },
  { loaded: '', live: 'CD', merged: 'CD' },
  { loaded: 'CD', live: 'EF', merged: 'CDEF' },
  // Events since the page was stored follow it, and keep their places within it.
  { loaded: 'CDE', live: 'DEF', merged: 'CDEF' },
  { loaded: 'CDF', live: 'CDEFG', merged: 'CDEFG' },
  // Messages from before the page stay before it.
  { loaded: 'DE', live: 'CDE', merged: 'CDE' },
  { loaded: 'DE', live: 'EDCF', merged: 'CDEF' },
])('merges the page "$loaded" with "$live"', ({ loaded, live, merged }) => {
  expect(ids(mergeTranscripts(transcript(loaded), transcript(live)))).toBe(merged);
});

it('takes the stored message, unless the agent is still at it', () => {
  const page = transcript('CD');
  expect(mergeTranscripts(page, transcript('CD'))).toBe(page);
  const streaming = message('D', { status: 'streaming' });
  // The page holds a complete D, yet the live one wins while it is streaming, and as the very same
  // object.
  expect(mergeTranscripts(page, [message('C'), streaming])).toEqual([page[0], streaming]);
  expect(mergeTranscripts(page, [message('C'), streaming])[1]).toBe(streaming);
});

it('answers the same list when nothing changes, and keeps the other messages', () => {
  const list = transcript('ABC');
  expect(dedupeMessages(list)).toBe(list);
  expect(upsertMessage(list, list[1] as TranscriptMessage)).toBe(list);
  // This B has equal content but is another object, which is enough to count as a change.
  const changed = upsertMessage(list, message('B'));
  expect(changed).not.toBe(list);
  expect(changed[0]).toBe(list[0]);
  expect(changed[2]).toBe(list[2]);
});

it('puts the stored prompt in the place of the one that was shown at once', () => {
  const shown = [message('A'), message('X', { role: 'user' }), message('B')];
  const stored = message('S', { role: 'user' });
  // S is later than B by its time, so this shows that it takes X's place and is not sorted in.
  expect(ids(replaceOptimisticMessage(shown, 'X', stored))).toBe('ASB');
  // The stored prompt is already listed, so X is only removed and S is not added twice.
  expect(ids(replaceOptimisticMessage([stored, ...shown], 'X', stored))).toBe('SAB');
  // A is a reply, not a user's prompt, and must not be replaced.
  expect(replaceOptimisticMessage(shown, 'A', stored)).toBe(shown);
});

// Only an aborted reply with nothing but blanks is removed; thinking, an error or a normal end
// keeps it.
it.each([
  [{ status: 'aborted', content: ' ' }, 'A'],
  [{ status: 'aborted', content: ' ', thinking: 'hm' }, 'AB'],
  [{ status: 'error', content: '', error: { code: 'X', message: 'x' } }, 'AB'],
  [{ status: 'complete', content: '' }, 'AB'],
] as const)('a reply that ends with %j leaves "%s"', (more, left) => {
  const event = { type: 'message_end', message: message('B', more) } as const;
  expect(ids(applyMessageEnd(transcript('AB'), event))).toBe(left);
});

it('removes the reply that another one replaces', () => {
  const event = { type: 'message_end', message: message('C'), replacesMessageId: 'A' } as const;
  // C goes to the end of the list, not into the place of A.
  expect(ids(applyMessageEnd(transcript('AB'), event))).toBe('BC');
});
