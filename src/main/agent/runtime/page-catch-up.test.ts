import { expect, it, vi } from 'vitest';
import { createMainEvents } from '#main/core';
import type { AgentEvent, AgentEventEnvelope, TranscriptMessage } from '#shared/chat';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { ToolCalls } from '../turns/tool-calls.ts';
import { createPageCatchUp } from './page-catch-up.ts';

/** A turn runs in each session; the end of the one in "ending" is told already. */
const coordinationOf = (sessions: string[], activeToolCalls: ToolCalls) => ({
  activeTurns: new Map(sessions.map((id) => [id, 't'])),
  // `ending` stays in `activeTurns` but has no turn under way, which is the gap between telling an
  // end and settling it.
  turnUnderWay: (id: string) => (sessions.includes(id) && id !== 'ending' ? 't' : undefined),
  activeToolCalls,
});

it('tells a new page which turns run, and what is still asked of the user in them', async () => {
  const told: [sessionId: string, what: string][] = [];
  const events = createMainEvents();
  const { tellNewPage } = createPageCatchUp({
    events,
    coordination: coordinationOf(['s', 'ending'], new ToolCalls()),
    replyUnderWay: () => undefined,
    backends: fakeBackends(() =>
      createFakeHost({ 'permissions.pending': { requests: [{ requestId: 'open' } as never] } }),
    ),
    sendToRenderer(_channel, payload) {
      const { sessionId, event } = payload as AgentEventEnvelope;
      told.push([sessionId, 'request' in event ? event.request.requestId : event.type]);
    },
  });
  // The origin has to be `desktop`, or the catch-up ignores the event.
  const note = (event: unknown, sessionId = 's') =>
    events.agent.emit({
      envelope: { sessionId, ts: 1, event: event as AgentEvent },
      origin: 'desktop',
    });
  // The call id is derived from the request id, so the later `tool_end` for `call over` removes
  // just the request `over`.
  const ask = (type: string, requestId: string) => ({
    type,
    request: { requestId, toolCallId: `call ${requestId}` },
  });

  note({ type: 'status', status: { isRunning: true } });
  // Host-core's pending list holds only `open`, so this one is forgotten when the page asks.
  note(ask('tool_permission_request', 'answered'));
  note(ask('tool_permission_request', 'open'));
  // Missing from the pending list too, yet kept: that list decides on permission requests alone.
  note(ask('asktool_request', 'question'));
  note(ask('asktool_request', 'over'));
  note({ type: 'tool_end', toolCallId: 'call over' });
  note(ask('asktool_request', 'of a turn that has ended'), 'other');
  note({ type: 'agent_end' }, 'other');

  await tellNewPage();
  // `ending` adds nothing, not even an `agent_start`, although its turn is still active.
  expect(told).toEqual([
    ['s', 'agent_start'],
    ['s', 'status'],
    ['s', 'open'],
    ['s', 'question'],
  ]);
});

it('tells a new page what is wrong with a back end or the disk, for as long as that lasts', async () => {
  const events = createMainEvents();
  const sendToRenderer = vi.fn();
  const { tellNewPage } = createPageCatchUp({
    events,
    coordination: coordinationOf([], new ToolCalls()),
    replyUnderWay: () => undefined,
    backends: fakeBackends(() => null),
    sendToRenderer,
  });
  const sidecar = { ok: false, component: 'sidecar', fatal: true } as const;
  events.backends.emit({ ok: false, component: 'host', restarting: true });
  events.backends.emit(sidecar);
  // Takes back the host's trouble only, so the sidecar's is still there to tell.
  events.backends.emit({ ok: true, component: 'host', restarted: true });
  events.storage.emit({ ok: false });
  await tellNewPage();
  const told = [
    ['hostStatus', sidecar],
    ['storageStatus', { ok: false }],
  ];
  expect(sendToRenderer.mock.calls).toEqual(told);
  // Without a component, this clears the trouble of every back end. The second catch-up then sends
  // nothing, and the mock still holds just the first two calls.
  events.backends.emit({ ok: true });
  events.storage.emit({ ok: true });
  await tellNewPage();
  expect(sendToRenderer.mock.calls).toEqual(told);
});

it('tells who reads a session what its agent is just doing, from the beginning', () => {
  const activeToolCalls = new ToolCalls();
  const call = { type: 'tool_start', toolName: 'Bash', args: {} } as const;
  activeToolCalls.start({ sessionId: 's', ts: 5, event: { ...call, toolCallId: 'runs' } }, 't');
  // Belongs to another turn of the same session, so it must not show up among the calls of `t`.
  activeToolCalls.start(
    { sessionId: 's', ts: 1, event: { ...call, toolCallId: 'left' } },
    'earlier',
  );
  const message: TranscriptMessage = {
    id: 'm',
    role: 'assistant',
    content: 'So far',
    createdAt: '',
    status: 'streaming',
  };
  const sendToRenderer = vi.fn();
  const { tellRunningTurn } = createPageCatchUp({
    events: createMainEvents(),
    coordination: coordinationOf(['s'], activeToolCalls),
    replyUnderWay: () => message,
    backends: fakeBackends(() => null),
    sendToRenderer,
  });
  // `replyUnderWay` would give a message for any session here, so the silence comes from the
  // missing turn.
  tellRunningTurn('at rest');
  expect(sendToRenderer).not.toHaveBeenCalled();
  tellRunningTurn('s');
  // A partial match, as the reply's envelope carries the current time. The tool call keeps its own
  // start, 5.
  expect(sendToRenderer.mock.calls).toMatchObject([
    ['agentMessage', { ts: 5, event: { type: 'tool_start', toolCallId: 'runs' } }],
    ['agentMessage', { event: { type: 'message_update', message } }],
  ]);
});
