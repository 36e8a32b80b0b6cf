import { expect, it, vi } from 'vitest';
import { fakePluginRun } from '#test/plugin-run';
import { createDesktopControlHandlers, type DesktopControl } from './desktop-control.ts';
import type { ToolInvocation } from './handler.ts';

const create = (inheritPermissionFromSessionId: unknown) => ({
  operation: 'session/create',
  args: [{ inheritPermissionFromSessionId }],
});
const quit = { operation: 'app/quit', confirm: true };

it.each([
  [{ operation: 'session/list' }, 'done'],
  [[], 'INVALID_PARAMS'],
  [{ operation: 'session/list', args: {} }, 'INVALID_PARAMS'],
  [create(' chat '), 'done'],
  [create(null), 'done'],
  [create('other'), 'PERMISSION_DENIED'],
  [create(7), 'PERMISSION_DENIED'],
  [{ ...quit, confirm: 'true' }, 'CONFIRMATION_REQUIRED'],
  [{ ...quit, args: ['yes'] }, 'done'],
  [{ ...quit, args: ['no'] }, 'PERMISSION_DENIED'],
])('answers %j with %s', async (input, outcome) => {
  const { call } = fakePluginRun();
  const invoke = vi.fn<DesktopControl['invoke']>(async () => 'done');
  const handlers = createDesktopControlHandlers({
    control: {
      operations: [{ id: 'app/quit', description: 'Ends all.', risk: 'dangerous' }],
      invoke,
    },
    consent: { confirmDesktopControl: async (_, { args }) => args[0] === 'yes' },
  });
  const tool = { id: 'call', sessionId: 'chat' } as ToolInvocation;
  const answer = Promise.resolve(handlers['desktop.invoke']({ ...call, tool }, input));
  expect(await answer.catch(({ errorCode }) => errorCode)).toBe(outcome);
  expect(invoke).toHaveBeenCalledTimes(outcome === 'done' ? 1 : 0);
});

it('lets no plugin use the permissions of a session outside its tool', async () => {
  const { call } = fakePluginRun();
  const control = { operations: [], invoke: async () => 'done' };
  const consent = { confirmDesktopControl: async () => true };
  const handlers = createDesktopControlHandlers({ control, consent });
  const answer = Promise.resolve(handlers['desktop.invoke'](call, create('chat')));
  await expect(answer).rejects.toThrow('must name the current parent session');
});
