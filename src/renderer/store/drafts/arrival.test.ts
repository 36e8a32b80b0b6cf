/*
 * Checks whether a prompt sent at a given time is found again, be it in a transcript or in the
 * queue. Each case compares the draft as typed with the form in which it was stored.
 */
import { expect, it } from 'vitest';
import { createPage, message, session } from '#test/page-store';
import { hasArrived } from './arrival.ts';
import { HOME_DRAFT_KEY } from './drafts.ts';

/**
 * Stands for the moment of sending: the same text counts 50 milliseconds later, but not when it is
 * a minute older.
 */
const AT = Date.UTC(2026, 5, 1);
const after = new Date(AT + 50).toISOString();
const before = new Date(AT - 60_000).toISOString();
const file = { path: '/a b.ts', name: 'a b.ts', token: '\ue001' };

it.each([
  ['in the transcript', 's', 'Do it', { content: 'Do it', createdAt: after }, true],
  ['with its files', 's', 'See \ue001', { content: 'See @"/a b.ts"', createdAt: after }, true],
  ['as a command', 's', '/fix it', { content: '…', command: '/fix it', createdAt: after }, true],
  ['without its mode', 's', '/plan-mode Do it', { content: 'Do it', createdAt: after }, true],
  ['in a new session', HOME_DRAFT_KEY, 'Do it', { content: 'Do it', createdAt: after }, true],
  ['not as an earlier one', 's', 'Do it', { content: 'Do it', createdAt: before }, false],
  ['not as another one', 's', 'Do it', { content: 'Do that', createdAt: after }, false],
])('finds a prompt %s', async (_, key, text, stored, expected) => {
  const page = createPage();
  // The home draft's key names no session, so in that case the prompt has to be found through this
  // listed one.
  await page.list(session('s', { createdAt: after }));
  page.transcripts.set('s', [message('m', 'user', stored)]);
  expect(await hasArrived(key, { text, fileReferences: [file] }, AT)).toBe(expected);
});

it('finds a prompt that waits in the queue', async () => {
  const entry = { id: 'q', sessionId: 's', content: 'Do it', position: 1, createdAt: after };
  // No transcript is set here, so only the queue entry can match.
  const page = createPage({ agentQueueList: () => ({ entries: [entry] }) });
  await page.list(session('s'));
  expect(await hasArrived('s', { text: 'Do it', fileReferences: [] }, AT)).toBe(true);
});
