/*
 * Drives the announcer with a real event bus and real session coordination, and checks that an
 * `error` sent straight after a turn's `agent_end` is not told.
 */
import { expect, it } from 'vitest';
import { createMainEvents } from '#main/core';
import type { AgentEvent } from '#shared/chat';
import { createSessionCoordination } from '../turns/coordination.ts';
import { createAgentAnnouncer } from './agent-events.ts';

it('tells the end of each turn once, also when something ends it again meanwhile', () => {
  const events = createMainEvents();
  const told: unknown[] = [];
  events.agent.event(({ turnId, envelope }) => told.push([turnId, envelope.event.type]));
  const state = { quitting: false, notificationViewingSessionId: null, mainWindow: null };
  const coordination = createSessionCoordination({ state, onSessionFree() {} });
  const emitAgentEvent = createAgentAnnouncer({ coordination, events });
  const tell = (turnId: string, event: AgentEvent) =>
    emitAgentEvent({ sessionId: 's', turnId, ts: 0, event });

  // Nothing ends the turn in the coordination between the two events. The second round shows that
  // remembering `t1` doesn't silence `t2`: the ids differ, so its `agent_end` passes.
  for (const turnId of ['t1', 't2']) {
    coordination.beginTurn('s', turnId);
    tell(turnId, { type: 'agent_end' });
    tell(turnId, { type: 'error', error: { code: 'PLAN_EXECUTION_INTERRUPTED', message: '' } });
  }
  expect(told).toEqual([
    ['t1', 'agent_end'],
    ['t2', 'agent_end'],
  ]);
});
