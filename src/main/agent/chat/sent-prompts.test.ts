/*
 * Drives chat requests through a harness with faked host answers, to pin down what finding or
 * taking back a prompt answers while other work on it is under way. The races are made by holding
 * one host answer open: both requests are started, and the answer is let go once the recorded
 * steps show that its call was reached.
 */
import { expect, it, vi } from 'vitest';
import { createTurns } from '#test/turns';

const prompt = { sessionId: 's', messageId: '11111111-1111-4111-8111-111111111111' };
const request = { ...prompt, content: 'Do it' };

it('finds a prompt only when it is decided where it is', async () => {
  const turns = createTurns();
  let begin = (_turn: object) => {};
  turns.host.answers['session.beginTurn'] = () => new Promise((resolve) => (begin = resolve));
  const stored = () => turns.all('session.appendMessage').length > 0;
  // The transcript holds the prompt only after an append was recorded, so a find that looked too
  // early would answer false.
  turns.host.answers['session.get'] = () => ({
    session: { id: 's', messages: stored() ? [{ id: prompt.messageId }] : [] },
  });
  const sent = turns.invoke('agentPrompt', request);
  // Not awaited yet: it waits for the prompt to settle, which needs `begin` further down.
  const found = turns.invoke('agentFindPrompt', prompt);
  await vi.waitFor(() => expect(turns.steps).toContain('session.beginTurn'));
  begin({ turnId: 't' });
  await sent;
  expect(await found).toEqual({ found: true });
  const other = turns.invoke('agentFindPrompt', { ...prompt, messageId: 'other' });
  expect(await other).toEqual({ found: false });
});

it('also finds one that waits, and one that the agent has yet to read', async () => {
  const turns = createTurns();
  const find = () => turns.invoke('agentFindPrompt', prompt);
  // The match is by `messageId`; the entry's own id `q` would count only if that were absent.
  turns.queued.push({ ...request, id: 'q', position: 1, createdAt: '' });
  expect(await find()).toEqual({ found: true });
  turns.queued.pop();
  turns.common.persistenceOutbox.held = () => [
    { key: 'k', sessionId: 's', message: { id: prompt.messageId } as never },
  ];
  expect(await find()).toEqual({ found: true });
});

it('finds no prompt where it is just being taken out', async () => {
  const turns = createTurns();
  let messages = [{ id: prompt.messageId }];
  let takeOut = () => {};
  turns.host.answers['session.get'] = () => ({ session: { id: 's', messages } });
  turns.host.answers['session.takeBackPrompt'] = () =>
    new Promise((resolve) => {
      takeOut = () => {
        messages = [];
        resolve({ takenBack: true });
      };
    });
  const taken = turns.invoke('agentTakeBack', prompt);
  // The removal is still pending here. Without waiting for it, the find would read the old
  // transcript and answer true.
  const found = turns.invoke('agentFindPrompt', prompt);
  await vi.waitFor(() => expect(turns.steps).toContain('session.takeBackPrompt'));
  takeOut();
  expect(await taken).toEqual({ takenBack: true });
  expect(await found).toEqual({ found: false });
});

it('takes a prompt out before anything else can begin in its session', async () => {
  const turns = createTurns();
  // With a turn running, the abort must come first, then the flush, since the turn's last words
  // decide whether the prompt can still be taken back.
  turns.coordination.beginTurn('s', 't');
  expect(await turns.invoke('agentTakeBack', prompt)).toEqual({ takenBack: true });
  expect(turns.order('t interrupted', 'flush', 'session.takeBackPrompt', 'kick')).toEqual([
    't interrupted',
    'flush',
    'session.takeBackPrompt',
    'kick',
  ]);
});

it('stops a prompt that has no turn yet', async () => {
  const turns = createTurns();
  let tellSettings = (_settings: object) => {};
  turns.host.answers['settings.get'] = () => new Promise((resolve) => (tellSettings = resolve));
  const sent = turns.invoke('agentPrompt', request);
  const taken = turns.invoke('agentTakeBack', prompt);
  await vi.waitFor(() => expect(turns.steps).toContain('settings.get'));
  tellSettings({});
  await expect(sent).rejects.toMatchObject({ errorCode: 'TURN_ABORTED' });
  expect(await taken).toEqual({ takenBack: true });
  // The rejection alone would not prove this: a turn that began and was then stopped fails too.
  expect(turns.steps).not.toContain('session.beginTurn');
});
