/*
 * Checks when the result of a session may be shown, and how a preview text is shortened.
 */
import { expect, it } from 'vitest';
import type { SessionCollaborationSummary } from '#shared/host';
import { clipPreview, collaborationResultToShow } from './collaboration.ts';

const peer = { sessionId: 'b', title: 'B', available: true };
/**
 * The ids equal those of the result in `summary`, so each row below can break a single condition
 * and show what it decides.
 */
const task = { messageId: 'm', turnId: 't', status: 'completed', text: '', senderSession: peer };
const summary = {
  status: 'completed',
  result: { sessionId: 'a', messageId: 'm', turnId: 't', status: 'completed', text: 'done' },
} as SessionCollaborationSummary;

it.each([
  ['nothing runs', {}, true],
  ['the task is the one that it ended', { currentTask: task }, true],
  ['the session runs', { status: 'running' }, false],
  ['the task still runs', { currentTask: { ...task, status: 'running' } }, false],
  ['there is another task', { currentTask: { ...task, messageId: 'n' } }, false],
  ['the task runs in another turn', { currentTask: { ...task, turnId: 'u' } }, false],
])('shows a result or not when %s', (_, change, isShown) => {
  const shown = collaborationResultToShow({ ...summary, ...change } as SessionCollaborationSummary);
  expect(shown !== undefined).toBe(isShown);
});

it('puts a preview on one line and cuts it without a blank at the end', () => {
  // White space shrinks first, to `one two three`. The first 8 characters of that end in a blank,
  // which goes before the ellipsis is added.
  expect(clipPreview('one\n\ttwo  three', 8)).toBe('one two…');
});
