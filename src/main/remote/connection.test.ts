/*
 * Tests a remote host connection from both of its ends, with a made-up host in place of a real
 * one. `connect` wires the connection to a real router and real event channels and gives the host
 * prepared answers. A test acts as the window through `call`, which goes through the router, and
 * as the host through `tell`. It then looks at what the host was asked in `asked`, and at what the
 * window learned in `agent`, `sessions` and `sendToRenderer`.
 */
import { expect, it, vi } from 'vitest';
import { type AgentNews, createMainEvents, ROUTE_LOCAL, type SessionsNews } from '#main/core';
import { IPC, type RequestKey } from '#shared/ipc';
import { RacpError, type RacpEvent, type RacpSession } from '#shared/racp';
import type { RacpAsk } from './client/index.ts';
import { createRemoteHostConnection } from './connection.ts';
import { createBackendRouter } from './router.ts';

/**
 * A session at rest as the host describes it: no turn runs and no plan is being made. Tests spread
 * it and change what they need.
 */
const REST: RacpSession = {
  id: 's',
  title: 'Ships',
  mode: 'agent',
  planningState: 'inactive',
  permissionMode: 'ask',
  status: 'idle',
  createdAt: '2027-01-01T00:00:00Z',
  updatedAt: '2027-01-01T00:00:00Z',
};
/**
 * The same session as the window knows it: the host key 'box' stands before the host's own id 's'.
 */
const ID = 'remote:box:s';

type Answers = Record<string, unknown>;

/** A window that is connected to a remote host with one session. */
async function connect(answers: Answers = {}) {
  const asked: { method: string; params: unknown }[] = [];
  // Does nothing until the connection subscribes and puts its listener here.
  let say = (_event: RacpEvent) => {};
  const request = (async (method: string, params: unknown) => {
    // Noted before the answer is worked out, so requests that fail are recorded too.
    asked.push({ method, params });
    // A test's own answers come last and can replace the session list. A method without an entry
    // is answered with an empty object.
    const all: Answers = { 'session/list': { sessions: [REST] }, ...answers };
    const answer = all[method] ?? {};
    // An `Error` as an answer makes the request fail; a function is called with the params and may
    // throw as well.
    if (answer instanceof Error) throw answer;
    return typeof answer === 'function' ? answer(params) : answer;
  }) as RacpAsk;
  const events = createMainEvents();
  const agent: AgentNews['envelope'][] = [];
  const sessions: SessionsNews[] = [];
  events.agent.event(({ envelope }) => agent.push(envelope));
  events.sessions.event((news) => sessions.push(news));
  const router = createBackendRouter();
  const sendToRenderer = vi.fn();
  const connection = createRemoteHostConnection({
    hostKey: 'box',
    label: 'The box',
    client: {
      request,
      subscribe(listener) {
        say = listener;
        return () => {};
      },
    },
    router,
    events,
    sendToRenderer,
  });
  await connection.open();
  // Forgets what was asked while opening, so that `asked[0]` is the first request a test has
  // caused. It empties the same array, as `request` goes on pushing to it.
  asked.length = 0;
  return {
    connection,
    asked,
    agent,
    sessions,
    sendToRenderer,
    // The event's own fields come last, so a test can turn the scope to 'host'. 'never' is no date
    // on purpose: the connection has to cope with it.
    tell: (event: object) =>
      say({ scope: 'session', sessionId: 's', occurredAt: 'never', ...event } as RacpEvent),
    async call(key: RequestKey, ...args: unknown[]) {
      const routed = await router.route(IPC.invoke[key], args);
      // A call that the router leaves to this machine becomes an error, which a test can expect
      // like any other.
      if (routed === ROUTE_LOCAL) throw new Error('left to this machine');
      return routed.value;
    },
  };
}

const turn = (id: string, more = {}) => ({ accepted: true, turn: { id, sessionId: 's', ...more } });

it('refuses what it can not carry out before anything is sent, and takes no files for none', async () => {
  const { call, asked } = await connect({ 'turn/start': turn('t') });
  const prompt = { sessionId: ID, content: 'Hello' };
  const refused = { errorCode: 'CAPABILITY_UNAVAILABLE' };
  await expect(call('agentPrompt', { ...prompt, attachments: [{}] })).rejects.toMatchObject(
    refused,
  );
  await expect(call('agentSteer', { sessionId: ID })).rejects.toMatchObject(refused);
  await expect(
    call('agentPrompt', { ...prompt, truncateFromMessageId: 'm' }),
  ).rejects.toMatchObject({ errorCode: 'UNSUPPORTED' });
  // None of the three refused calls may have reached the host, not even in part.
  expect(asked).toEqual([]);
  // An empty list of attachments is no attachment, so this prompt goes through where the one with
  // an entry did not.
  expect(await call('agentPrompt', { ...prompt, attachments: [], messageId: 'm' })).toEqual({
    accepted: true,
    turnId: 't',
  });
  // The prompt named no admission, so the host is asked to refuse it rather than let it wait.
  expect(asked[0]?.params).toMatchObject({
    sessionId: 's',
    admission: 'reject_if_busy',
    input: { text: 'Hello', messageId: 'm' },
  });
});

it('lets a prompt wait where another one came first, and remembers its words', async () => {
  const { call, sendToRenderer, tell } = await connect({
    'turn/start': ({ admission }: { admission: string }) => {
      // The host is busy for any prompt that doesn't ask to be queued.
      if (admission !== 'queue') throw new RacpError('AGENT_BUSY', 'busy');
      return turn('q', { status: 'queued', queuePosition: 1 });
    },
    'session/attach': { snapshot: { session: REST, items: [], queuedTurns: [] } },
  });
  const prompt = { sessionId: ID, content: 'Later' };
  await expect(call('agentPrompt', prompt)).rejects.toMatchObject({ errorCode: 'AGENT_BUSY' });
  // The host's answer has an id and a position but no text, so 'Later' can come from nowhere but
  // the connection's own memory.
  const waiting = { id: 'q', sessionId: ID, content: 'Later', position: 1 };
  expect(await call('agentPrompt', { ...prompt, admission: 'queue' })).toMatchObject({
    queued: waiting,
  });
  expect(await call('agentQueueList', { sessionId: ID })).toMatchObject({ entries: [waiting] });

  // Which prompt has begun is not told, so the queue is read again.
  tell({ kind: 'turn.started', turnId: 't', payload: { event: { type: 'agent_start' } } });
  // Reading the queue again takes a request, so the news comes some time after the event. The
  // snapshot above has no queued turns, hence the empty list.
  await vi.waitFor(() =>
    expect(sendToRenderer).toHaveBeenLastCalledWith('agentQueueChanged', {
      sessionId: ID,
      entries: [],
    }),
  );
});

// The session is in mode 'agent'. A change to 'plan' is therefore sent, without the model beside
// it, while 'agent' is no change and lets the model through. An empty thinking level is left out,
// yet a request still goes to the host.
it.each([
  [
    'a mode, which comes with the model of the window',
    { mode: 'plan', modelId: 'm' },
    { mode: 'plan' },
  ],
  ['a model, which comes with the mode that is', { mode: 'agent', modelId: 'm' }, { modelId: 'm' }],
  ['nothing', { thinkingLevel: '' }, {}],
])('has the host change %s', async (_, change, sent) => {
  const { call, asked } = await connect({ 'session/configure': { session: REST } });
  await call('sessionConfigure', ID, change);
  expect(asked[0]?.params).toEqual({ sessionId: 's', ...sent });
});

it('stops the turn that runs when none is named, and nothing when none does', async () => {
  const resting = await connect({ 'session/get': { session: REST } });
  expect(await resting.call('agentAbort', { sessionId: ID })).toEqual({ aborted: false });
  // One request to look the session up, and none to interrupt.
  expect(resting.asked).toHaveLength(1);
  const running = await connect({ 'session/get': { session: { ...REST, activeTurnId: 't' } } });
  const stop = { sessionId: ID, queueRests: true };
  expect(await running.call('agentAbort', stop)).toEqual({ aborted: true });
  const params = { turnId: 't', queueRests: true };
  // The first request found the running turn 't'; the second stops it by that id and hands
  // `queueRests` on.
  expect(running.asked[1]).toEqual({ method: 'turn/interrupt', params });
});

it('brings a request for leave to the user, and the answer to the host', async () => {
  const { call, asked, agent, tell } = await connect();
  const sentences = { reason: { key: 'permission.why.command' } };
  const question = { toolCallId: 'c', sentences };
  const approval = { id: 'p', kind: 'tool', summary: 'Runs a command.', ...question };
  tell({ kind: 'approval.requested', payload: approval });
  tell({ kind: 'approval.requested', payload: { ...approval, kind: 'plan' } });
  // As an agent event, it would name a session and a request of this machine.
  tell({ kind: 'item.started', payload: { event: { type: 'tool_permission_request' } } });
  // Of the three events, the first alone leads to an agent event: neither the approval of kind
  // 'plan' nor the host's own permission event may show up here.
  expect(agent).toHaveLength(1);
  const [{ event, ts } = { event: undefined, ts: 0 }] = agent;
  // The event's `occurredAt` can't be read as a date, so the envelope has to carry a time close to
  // the present.
  expect(Math.abs(Date.now() - ts)).toBeLessThan(10_000);
  // The host sent neither a risk nor a machine name. The name is the connection's label, added so
  // that the sentence can say where the command would run.
  expect(event).toMatchObject({
    request: {
      sessionId: ID,
      toolCallId: 'c',
      risk: 'medium',
      sentences: { reason: { values: { machine: 'The box' } } },
    },
  });
  // The window answers with the request id it was given, and the connection has to find its way
  // back from that to the host's approval 'p'.
  const { requestId } = (event as { request: { requestId: string } }).request;
  await call('toolResolvePermission', { requestId, decision: 'allow-once' });
  expect(asked[0]?.params).toMatchObject({ approvalId: 'p', decision: 'allow-once' });
});

it('keeps a plan at hand until somebody has answered it, here or elsewhere', async () => {
  // Another desktop was faster.
  const { call, agent, tell } = await connect({
    'approval/respond': { status: 'resolved', decision: 'reject' },
  });
  const event = { state: 'awaiting_approval', proposalId: 'p', plan: 'Dig.', sessionId: 's' };
  const submit = () => tell({ kind: 'session.changed', payload: { event } });
  submit();
  expect(await call('plansPending', { sessionId: ID })).toMatchObject({
    plans: [{ id: 'p', sessionId: ID, plan: 'Dig.', status: 'pending' }],
  });
  // The user approves, but the host reports that the plan was rejected before. The result must
  // follow the host, and the plan must be gone from the pending ones afterwards.
  const approval = { sessionId: ID, proposalId: 'p', action: 'approve' };
  expect(await call('plansResolve', approval)).toMatchObject({
    action: 'reject',
    proposal: { id: 'p', plan: 'Dig.', status: 'rejected' },
  });
  expect(await call('plansPending', { sessionId: ID })).toEqual({ plans: [] });

  // The same plan once more, this time settled without an answer from here: the host says that the
  // session is planning again, which means the proposal no longer waits.
  submit();
  const session = { ...REST, planningState: 'planning' };
  tell({ scope: 'host', kind: 'session.changed', payload: { session } });
  expect(agent.at(-1)?.event).toEqual({ type: 'planning_state', state: 'planning' });
  expect(await call('plansPending', { sessionId: ID })).toEqual({ plans: [] });
});

it('knows a new session before the window hears of it, and none that is gone', async () => {
  const { connection, call, sessions, tell } = await connect({ 'session/rename': {} });
  const session = { ...REST, id: 'new' };
  tell({ scope: 'host', kind: 'session.created', payload: { session } });
  expect(sessions).toEqual([
    { reason: 'remote.session.created', selectSessionId: 'remote:box:new' },
  ]);
  // Works right after the event, with no new session list in between; a session not known yet
  // would be left to this machine.
  expect(await call('sessionRename', 'remote:box:new', 'Boats')).toEqual({ ok: true });
  expect(connection.sessions()).toHaveLength(2);
  tell({ scope: 'host', kind: 'session.archived', payload: { session } });
  // Once archived, the id is no longer the connection's own, and the router leaves the call to
  // this machine.
  await expect(call('sessionRename', 'remote:box:new', 'Boats')).rejects.toThrow('left to this');
  expect(connection.sessions()).toMatchObject([{ id: ID, machine: 'The box' }]);
});

it('lists the sessions of a machine whose records make no sense, as far as they do', async () => {
  const { agent, connection, tell } = await connect({
    'session/list': {
      sessions: [null, { title: 'x' }, { id: 'c', title: {}, updatedAt: 1 }, REST],
    },
  });
  // Each field is of the wrong kind or missing. The title has to become empty, the mode 'agent'
  // and the times the epoch, rather than break the list.
  const session = { id: 's', title: ['Ships'], mode: {}, createdAt: 'never' };
  tell({ scope: 'host', kind: 'session.changed', payload: { session } });
  const epoch = '1970-01-01T00:00:00.000Z';
  const unknown = { title: '', mode: 'agent', createdAt: epoch, updatedAt: epoch };
  // Two of the four records remain: `null` and the one without an id can't be addressed and are
  // left out.
  expect(connection.sessions()).toMatchObject([
    { id: 'remote:box:c', ...unknown },
    { id: ID, ...unknown },
  ]);
  // A message that is missing, or whose content is no list or text, must not reach the window as
  // an agent event.
  for (const message of [undefined, { id: 'm', role: 'assistant', content: {}, createdAt: '' }]) {
    tell({ kind: 'item.completed', payload: { event: { type: 'message_end', message } } });
  }
  expect(agent).toEqual([]);
});

it('lets no session seem to run for ever when the line is lost', async () => {
  const { connection, agent, tell } = await connect();
  tell({ kind: 'turn.started', turnId: 't', payload: { event: { type: 'agent_start' } } });
  connection.endRunning();
  // The second call finds no running turn any more, so there are two envelopes in all: the start
  // and one error.
  connection.endRunning();
  expect(agent).toHaveLength(2);
  expect(agent[1]).toMatchObject({
    sessionId: ID,
    turnId: 't',
    event: { type: 'error', error: { code: 'HOST_DISCONNECTED' } },
  });
});

it('ends a turn in the window whose end was not heard, and no turn twice', async () => {
  const { agent, sessions, tell } = await connect({
    'session/list': { sessions: [{ ...REST, status: 'running', activeTurnId: 't' }] },
  });
  // The session was listed as running turn 't', and now the host says it rests, though no end of
  // that turn was told.
  const settle = () => tell({ scope: 'host', kind: 'session.changed', payload: { session: REST } });
  settle();
  settle();
  // The first change brings the end that was missed; the second finds the turn ended and adds
  // nothing.
  expect(agent.map(({ event }) => event.type)).toEqual(['agent_end']);
  expect(sessions).toContainEqual({ reason: 'remote.resync' });
});
