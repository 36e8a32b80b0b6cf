/*
 * Starts the host runtime on a scripted host-core and checks what reaches the rest of the
 * application. setUp points the runtime at the script, collects everything meant for the page in
 * one list, and puts spies in place of agent events, the handshake's listener and the restart. The
 * runtime keeps its client in the shared state object, where the tests find it and where it must
 * be null again once host-core is lost.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { type ChildrenState, createHostRuntime, type HostRuntimeOptions } from '#main/children';
import { createMainEvents, type SendToRenderer, tellPage } from '#main/core';
import { loneHostRuntime } from '#test/lone-host-runtime';
import { scriptedChild } from '#test/scripted-child';

async function setUp(script: string, overrides: Partial<HostRuntimeOptions> = {}) {
  // Stubbed before the runtime exists, so that startHost finds the script as its binary.
  vi.stubEnv('WEXA_DESKTOP_HOST_BIN', await scriptedChild(script));
  // The runtime and the test must hold the same object, since the test reads from it which client
  // is current.
  const state: ChildrenState = { host: null, sidecar: null };
  const pushes: unknown[] = [];
  const sendToRenderer: SendToRenderer = (key, payload) => pushes.push([key, payload]);
  const events = createMainEvents();
  // Events that the page should learn of land in the same list as direct pushes, so a test sees
  // both in their order.
  tellPage(events, sendToRenderer);
  const calls = {
    emitAgentEvent: vi.fn(),
    superviseRestart: vi.fn(async () => {}),
    onHandshake: vi.fn(),
  };
  const runtime = createHostRuntime({
    ...loneHostRuntime(state),
    events,
    sendToRenderer,
    findToolCall: () => ({ agentName: 'helper' }),
    ...calls,
    ...overrides,
  });
  // After a crash the state holds no host, and then there is nothing to dispose of.
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await state.host?.dispose();
  });
  return { runtime, state, pushes, calls, events };
}

/**
 * The child sends this request, and the test expects it back with the agent's name added from
 * findToolCall.
 */
const request = {
  requestId: 'r',
  sessionId: 's',
  toolCallId: 'c',
  toolName: 'Bash',
  argsPreview: 'ls',
  risk: 'low',
  reason: 'why',
};

it('passes on what host-core tells, and runs its tools', async () => {
  // The child sends four notifications before it answers session.recoverInflightMessages, which is
  // called during the start. It turns the tool's result, which comes back as
  // plugins.resolveExecution, into another plans.changed, so that the result shows up among the
  // pushes.
  const { runtime, state, pushes, calls, events } = await setUp(`
    function receive({ id, method, params }) {
      if (method === 'session.recoverInflightMessages') {
        send({ method: 'session.removed', params: { sessionId: 's' } });
        send({ method: 'permissions.request', params: ${JSON.stringify(request)} });
        send({ method: 'plans.changed', params: { sessionId: 's' } });
        send({ method: 'plugins.execute', params: { executionId: 'x', toolName: 'mcp_a', args: {} } });
      }
      if (method === 'plugins.resolveExecution') send({ method: 'plans.changed', params });
      send({ id, result: {} });
    }`);
  // Must listen before the start, because the removal is told while startHost is still running.
  const heard = vi.fn();
  events.sessions.event(heard);
  await runtime.startHost();
  // The page learns it from the answer to whoever has asked.
  expect(heard).toHaveBeenCalledWith({ reason: 'delete', sessionId: 's', isAnswered: true });
  expect(state.host?.isAvailable()).toBe(true);
  expect(calls.onHandshake).toHaveBeenCalledOnce();
  // The tool's round trip may end after startHost does, so its push has to be waited for.
  await vi.waitFor(() => expect(pushes).toHaveLength(2));
  expect(pushes).toEqual([
    ['plansChanged', { sessionId: 's' }],
    ['plansChanged', { executionId: 'x', ok: true, content: 'done' }],
  ]);
  expect(calls.emitAgentEvent).toHaveBeenCalledExactlyOnceWith({
    sessionId: 's',
    ts: expect.any(Number),
    event: { type: 'tool_permission_request', request: { ...request, agentName: 'helper' } },
  });
});

/**
 * Answers everything up to the first app.health, so the start succeeds and the test picks the
 * moment of the crash.
 */
const CRASH = `function receive({ id, method }) {
  if (method === 'app.health') process.exit(7);
  send({ id, result: {} });
}`;

it('asks for a restart when host-core crashes', async () => {
  const { runtime, state, pushes, calls } = await setUp(CRASH);
  await runtime.startHost();
  await expect(state.host?.call('app.health')).rejects.toThrow('host-core exited');
  // The client is already gone when the caller learns of the failure, so whoever reacts to it
  // can't pick up the dead one.
  expect(state.host).toBeNull();
  expect(pushes).toEqual([['hostStatus', { ok: false, component: 'host', restarting: true }]]);
  expect(calls.superviseRestart).toHaveBeenCalledExactlyOnceWith('host');
});

it('lets host-core go when the application quits', async () => {
  // The same crash as above, but during a quit: the client is cleared, while the page hears
  // nothing and no restart is asked for.
  const { runtime, state, pushes, calls } = await setUp(CRASH, { isQuitting: () => true });
  await runtime.startHost();
  await state.host?.call('app.health').catch(() => {});
  expect([state.host, pushes, calls.superviseRestart.mock.calls]).toEqual([null, [], []]);
});

// Only an exit of the child asks for a restart. A refused handshake leaves it running, so the
// count is 0. In the second case the error is read from the line on stderr, which gives 12 as
// found and 11 as supported.
it.each([
  {
    name: 'refuses the handshake',
    script: `function receive({ id }) {
      send({ id, error: { code: 1, message: 'no', data: { errorCode: 'PROTOCOL_MISMATCH' } } });
    }`,
    error: { errorCode: 'PROTOCOL_MISMATCH' },
    restarts: 0,
  },
  {
    name: 'finds data that is too new',
    script: `function receive() {
      console.error('database schema version 12 is newer than supported 11');
      process.exit(1);
    }`,
    error: { code: 'DB_SCHEMA_TOO_NEW', found: 12, supported: 11 },
    restarts: 1,
  },
  {
    name: 'dies right after the handshake',
    script: `function receive({ id, method }) {
      if (method !== 'app.handshake') process.exit(1);
      send({ id, result: {} });
    }`,
    error: { errorCode: 'HOST_UNAVAILABLE' },
    restarts: 1,
  },
])('leaves no client behind when host-core $name', async ({ script, error, restarts }) => {
  const { runtime, state, calls } = await setUp(script);
  await expect(runtime.startHost()).rejects.toMatchObject(error);
  expect(state.host).toBeNull();
  expect(calls.superviseRestart).toHaveBeenCalledTimes(restarts);
});
