/*
 * Tests the way of a prompt from the request to the agent: checks, launch, a turn begun at the
 * host, the stored message, and the call to the sidecar. The order of the recorded steps is the
 * main evidence, together with the details of single calls and the state of the coordination. Many
 * tests break in at one step, by an error, a stop or a lost process, and check that a begun turn
 * is ended and that the session can be used again.
 */
import { expect, it, vi } from 'vitest';
import type { TranscriptMessage } from '#shared/chat';
import { CodedError } from '#shared/errors';
import { createTurns, failing } from '#test/turns';

/**
 * The smallest valid request; the tests spread it and add what they are about.
 */
const prompt = { sessionId: 's', content: 'hello' };

it('begins a durable turn, stores the message, and tells the agent', async () => {
  const turns = createTurns();
  const messageId = '0a0a0a0a-1b1b-4c2c-8d3d-4e4e4e4e4e4e';
  const answer = await turns.invoke('agentPrompt', { ...prompt, messageId, permissionMode: 'ask' });
  // The answer carries the turn id that the agent gave, while the host and the sidecar call work
  // with "turn-1".
  expect(answer).toEqual({ turnId: 'told by the agent', accepted: true });
  // The message is stored and announced before the agent hears of it, so that a reply can't
  // precede its prompt in the transcript.
  const road = ['session.beginTurn', 'session.appendMessage', 'event message_end', 'agent.prompt'];
  expect(turns.order(...road)).toEqual(road);
  expect(turns.detail('report')).toBe('turn-1');
  expect(turns.detail('session.appendMessage')).toMatchObject({
    turnId: 'turn-1',
    message: { id: messageId, role: 'user', content: 'hello', status: 'complete' },
  });
  expect(turns.detail('agent.prompt')).toMatchObject({
    turnId: 'turn-1',
    userMessageId: messageId,
    content: 'hello',
    attachments: [],
    permissionMode: 'ask',
  });
});

// Either step fails after the turn has begun, so both must end it. The first row fails at the
// host, the second at the sidecar.
it.each([
  ['the message is refused', { 'session.appendMessage': failing('LIMIT_EXCEEDED') }, {}],
  ['the agent is busy', {}, { 'agent.prompt': failing('AGENT_BUSY') }],
])('ends the turn that it has begun when %s', async (_, hostAnswers, sidecarAnswers) => {
  const turns = createTurns();
  Object.assign(turns.host.answers, hostAnswers);
  Object.assign(turns.sidecarAnswers, sidecarAnswers);
  const failure = await turns
    .invoke('agentPrompt', { ...prompt, truncateBefore: 0 })
    .catch((error) => error);
  const { errorCode } = failure;
  // Makes sure that there is a code at all; else the comparison below could pass with undefined on
  // both sides.
  expect(errorCode).toMatch(/[A-Z]/);
  expect(turns.detail('session.endTurn')).toMatchObject({
    turnId: 'turn-1',
    status: 'error',
    errorCode,
  });
  // The turn is first ended at the host, then reported as failed, and the queue is kicked last,
  // when the session can take the next prompt.
  const end = ['session.endTurn', 'turn-1 failed', 'kick'];
  expect(turns.order(...end)).toEqual(end);
  expect(turns.coordination.isSessionBusy('s')).toBe(false);
});

it('sends nothing for an account that has changed, and nothing outside the session', async () => {
  let checks = 0;
  const turns = createTurns({
    assertChatAccount: async () => () => {
      // Counts over both prompts: the third check fails the first prompt, and later checks pass,
      // so the second prompt fails for its attachment alone.
      checks += 1;
      if (checks === 3) failing('auth_required')();
    },
  });
  await expect(turns.invoke('agentPrompt', prompt)).rejects.toMatchObject({
    errorCode: 'auth_required',
  });
  const attachments = [{ path: '/etc/hostname', name: 'secret' }];
  await expect(turns.invoke('agentPrompt', { ...prompt, attachments })).rejects.toThrow(
    'Attachment path is outside the session roots: /etc/hostname',
  );
  expect(turns.steps).not.toContain('agent.prompt');
  // The second prompt has "turn-2", so the first had already begun a turn when its account check
  // failed.
  expect(turns.detail('session.endTurn')).toMatchObject({
    turnId: 'turn-2',
    errorCode: 'PATH_OUTSIDE_WORKSPACE',
  });
});

// Without a viewing session the state stays "s"; with "other" it becomes null, because the user no
// longer looks at the session that is prompted.
it.each([
  ['a queued prompt says nothing of it', {}, 's'],
  ['another session is not this one', { viewingSessionId: 'other' }, null],
])('knows what the user looks at: %s', async (_, viewing, expected) => {
  const turns = createTurns();
  turns.state.notificationViewingSessionId = 's';
  const prompted = turns.invoke('agentPrompt', { ...prompt, ...viewing });
  // Read before the prompt is awaited: the state has to change at once, within the call itself.
  expect(turns.state.notificationViewingSessionId).toBe(expected);
  // The user goes elsewhere before the turn has begun.
  turns.state.notificationViewingSessionId = 'next';
  await prompted;
  // The later choice stands, so the prompt must not write the state again when its turn begins.
  expect(turns.state.notificationViewingSessionId).toBe('next');
});

it('replaces the running turn and its prompt', async () => {
  const turns = createTurns();
  await turns.invoke('agentPrompt', prompt);
  const stored: TranscriptMessage = {
    id: 'm',
    role: 'user',
    content: 'hello',
    createdAt: '',
    status: 'complete',
    revisionRootId: 'root',
  };
  // The host answers with its own form of the message, which has a revision root that the request
  // lacks.
  turns.host.answers['session.appendMessage'] = { ok: true, message: stored };
  // Clears the steps of the first prompt, so that the order below belongs to the replacement
  // alone.
  turns.steps.length = 0;
  // The spaces test the trimming: the host must receive "root".
  await turns.invoke('agentPrompt', { ...prompt, truncateFromMessageId: ' root ' });
  const road = [
    'agent.abort',
    'session.endTurn',
    'session.beginTurn',
    'session.appendMessage',
    'agent.disposeSession',
    'agent.prompt',
  ];
  // The old turn is ended before the new one begins, and the agent's session is disposed of after
  // the new message is stored but before the prompt, so that the agent doesn't go on from the
  // replaced text.
  expect(turns.order(...road)).toEqual(road);
  expect(turns.detail('session.appendMessage')).toMatchObject({
    inPlaceOf: { fromMessageId: 'root' },
  });
  // The event shows the message as the host stored it, not as it was sent.
  expect(turns.detail('event message_end')).toMatchObject({ message: stored });
});

// A plain prompt that runs can be replaced, as in the test above. These two may have begun without
// the user knowing, so a regeneration made meanwhile is refused and "turn-1" goes on.
it.each([
  ['of the queue', { queuedId: 'q' }],
  ['that found the session free', { mayHaveWaited: true as const }],
])('does not replace a prompt %s that has just begun', async (_, row) => {
  const turns = createTurns();
  await turns.invoke('agentPrompt', { ...prompt, ...row });
  const regenerated = turns.invoke('agentPrompt', { ...prompt, truncateFromMessageId: 'root' });
  await expect(regenerated).rejects.toMatchObject({ errorCode: 'AGENT_BUSY' });
  expect(turns.steps).not.toContain('agent.abort');
  expect(turns.coordination.isTurnDispatchable('s', 'turn-1')).toBe(true);
});

it('does not cut off a prompt that was answered while the user asked again', async () => {
  const turns = createTurns();
  // Not awaited here, so that both requests are under way together; the first one's turn is
  // finalized as soon as its prompt is answered.
  const other = turns
    .invoke('agentPrompt', prompt)
    .then(() => turns.coordination.finalizeTurn('s', 'turn-1', async () => () => {}));
  const regenerated = turns.invoke('agentPrompt', { ...prompt, truncateFromMessageId: 'root' });
  await expect(regenerated).rejects.toMatchObject({ errorCode: 'AGENT_BUSY' });
  await other;
  // Disposing would throw away the context of an answer that the user hasn't seen yet.
  expect(turns.steps).not.toContain('agent.disposeSession');
});

it('does not begin beside a turn that host-core has forgotten in a crash', async () => {
  const turns = createTurns();
  // Known to the coordination alone; the host has no record of this turn and would let another
  // begin.
  turns.coordination.beginTurn('s', 'running');
  await expect(turns.invoke('agentPrompt', prompt)).rejects.toMatchObject({
    errorCode: 'AGENT_BUSY',
  });
  expect(turns.steps).not.toContain('session.beginTurn');
  expect(turns.coordination.isTurnDispatchable('s', 'running')).toBe(true);
});

it('leaves turn and transcript alone when the new turn cannot start', async () => {
  // The launch is resolved before anything is changed, so its failure costs neither the running
  // turn nor the old messages.
  const resolveAgentRuntimeLaunch = async () => failing('MODEL_NOT_CONFIGURED')();
  const turns = createTurns({ resolveAgentRuntimeLaunch });
  turns.coordination.beginTurn('s', 'running');
  await expect(turns.invoke('agentPrompt', { ...prompt, truncateBefore: 0 })).rejects.toMatchObject(
    { errorCode: 'MODEL_NOT_CONFIGURED' },
  );
  const changes = ['agent.abort', 'session.endTurn', 'session.beginTurn', 'session.appendMessage'];
  expect(turns.order(...changes)).toEqual([]);
  expect(turns.coordination.isTurnDispatchable('s', 'running')).toBe(true);
});

// A blank id, a native session and an unknown one each have their own code, and all are refused
// before a turn begins.
it.each([
  [{ sessionId: ' ', content: '' }, 'INVALID_ARGUMENT'],
  [{ sessionId: 'native-wexa:1', content: '' }, 'PLATFORM_PROVIDER_REQUIRED'],
  [{ sessionId: 'gone', content: '' }, 'NOT_FOUND'],
])('refuses %j with %s', async (request, errorCode) => {
  const turns = createTurns();
  await expect(turns.invoke('agentPrompt', request)).rejects.toMatchObject({ errorCode });
  expect(turns.steps).not.toContain('session.beginTurn');
});

// The flag says whether the stop comes late enough for a turn to exist, which then has to be ended
// as aborted.
it.each([
  ['settings.get', false],
  ['session.beginTurn', true],
  ['session.appendMessage', true],
] as const)('runs nothing that was stopped during %s', async (step, hasBegun) => {
  const turns = createTurns();
  const answer: unknown = turns.host.answers[step];
  // The abort runs inside the host's answer, which is then given as usual: the prompt must notice
  // the stop by itself, as no call fails.
  const stop = async () => {
    await turns.invoke('agentAbort', { sessionId: 's' });
    return typeof answer === 'function' ? answer() : answer;
  };
  Object.assign(turns.host.answers, { [step]: stop });
  const stopped = { errorCode: 'TURN_ABORTED' };
  await expect(turns.invoke('agentPrompt', prompt)).rejects.toMatchObject(stopped);
  expect(turns.steps).not.toContain('agent.prompt');
  const ends = turns.all('session.endTurn');
  // Stopped during "settings.get", there is no turn to end; in the other rows exactly one end is
  // recorded.
  expect(ends).toMatchObject(hasBegun ? [{ turnId: 'turn-1', status: 'aborted' }] : []);

  // With the usual answer back, the next prompt runs: an earlier stop must not cling to the
  // session.
  Object.assign(turns.host.answers, { [step]: answer });
  await turns.invoke('agentPrompt', prompt);
  expect(turns.steps).toContain('agent.prompt');
});

it('keeps what another session has sent, although its turn is stopped as it begins', async () => {
  const turns = createTurns();
  const sent = { id: 'm', targetSessionId: 's', status: 'queued', content: 'All is renamed.' };
  // The abort arrives while the turn begins, before the message is stored.
  Object.assign(turns.host.answers, {
    'session.collaboration.message': { message: sent },
    'session.beginTurn': async () => {
      await turns.invoke('agentAbort', { sessionId: 's' });
      return { turnId: 'turn-1' };
    },
  });
  const delivery = turns.invoke('agentPrompt', { ...prompt, sessionMessageId: 'm' });
  await expect(delivery).rejects.toMatchObject({ errorCode: 'TURN_ABORTED' });
  // The content comes from the session message "m", not from the "hello" of the request, and is
  // stored despite the stop; else the other session's words would be lost.
  expect(turns.detail('session.appendMessage')).toMatchObject({
    message: { content: 'All is renamed.' },
  });
  expect(turns.steps).not.toContain('agent.prompt');
});

it('waits no longer for servers that start when it is stopped', async () => {
  // Never settles, so only the stop can end the wait.
  const launch = vi.fn(() => new Promise<never>(() => {}));
  const turns = createTurns({ resolveAgentRuntimeLaunch: launch });
  const answer = turns.invoke('agentPrompt', prompt);
  // Aborts only once the launch is being awaited; an earlier abort would test another step.
  await vi.waitFor(() => expect(launch).toHaveBeenCalled());
  await turns.invoke('agentAbort', { sessionId: 's' });
  await expect(answer).rejects.toMatchObject({ errorCode: 'TURN_ABORTED' });
  expect(turns.coordination.isSessionBusy('s')).toBe(false);
});

it('waits for an agent that is being brought back', async () => {
  const turns = createTurns();
  const { sidecar } = turns.running;
  turns.running.sidecar = null;
  const answer = turns.invoke('agentPrompt', prompt);
  // Long enough for the prompt to reach the missing sidecar; it must be waiting then, neither
  // failed nor sent.
  await new Promise((over) => setTimeout(over, 60));
  expect(turns.steps).not.toContain('agent.prompt');
  turns.running.sidecar = sidecar;
  expect(await answer).toMatchObject({ accepted: true });
});

it('begins its turn with the host-core that follows one which hung', async () => {
  const turns = createTurns();
  const answer = turns.host.answers['settings.get'];
  // Fails once and puts the normal answer back before it throws, so that a second try succeeds.
  turns.host.answers['settings.get'] = () => {
    Object.assign(turns.host.answers, { 'settings.get': answer });
    return failing('HOST_UNAVAILABLE')();
  };
  expect(await turns.invoke('agentPrompt', prompt)).toMatchObject({ accepted: true });
  // The failure came before the turn, so trying again must not leave a second one behind.
  expect(turns.all('session.beginTurn')).toHaveLength(1);
});

it('puts the new prompt in the place of the old one also when the agent dies meanwhile', async () => {
  const turns = createTurns();
  turns.host.answers['session.appendMessage'] = () => {
    // The agent is lost while the host stores the message, between the removal of the old prompt
    // and the call to the agent.
    turns.running.sidecar = null;
    return {};
  };
  const again = turns.invoke('agentPrompt', { ...prompt, truncateBefore: 0 });
  await expect(again).rejects.toThrow('sidecar unavailable');
  // The prompt fails, but the new text is already in the transcript and isn't lost with the old.
  expect(turns.detail('session.appendMessage')).toMatchObject({ message: { content: 'hello' } });
});

it('is stored once, also when the agent had no time for it at first', async () => {
  const turns = createTurns();
  const messageId = '11111111-1111-4111-8111-111111111111';
  const stored: TranscriptMessage[] = [];
  // Hands out the live list, so the second prompt can see that its message is already there.
  turns.host.answers['session.get'] = () => ({ session: { id: 's', messages: stored } });
  turns.host.answers['session.appendMessage'] = ({ message, replace }) => {
    // Refuses a second append without `replace`, as a repeated id would be refused.
    if (stored.length > 0 && !replace) throw new CodedError('CONFLICT', 'messages.id');
    // Inserts into the empty list the first time and overwrites the one entry after that, so the
    // list would show a wrong id but not grow.
    stored.splice(0, 1, message);
    return { ok: true };
  };
  // The first try stores the message and then fails at the agent, which leaves it in the
  // transcript for the retry.
  turns.sidecarAnswers['agent.prompt'] = failing('AGENT_BUSY');
  const request = { ...prompt, messageId };
  await expect(turns.invoke('agentPrompt', request)).rejects.toMatchObject({
    errorCode: 'AGENT_BUSY',
  });
  turns.sidecarAnswers['agent.prompt'] = { turnId: 't' };
  await turns.invoke('agentPrompt', { ...request, queuedId: 'q' });
  // The retry comes from the queue with the same message id, so it has to ask for replacement
  // instead of a new entry.
  expect(turns.detail('session.appendMessage')).toMatchObject({ queuedId: 'q', replace: true });
  expect(stored).toMatchObject([{ id: messageId }]);
});
