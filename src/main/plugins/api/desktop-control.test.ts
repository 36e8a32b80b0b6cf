/*
 * Calls the desktop handlers with a fake control and a fake consent. An outcome is either the
 * answer of the operation or the error code of the refusal, and the tests also look at what
 * reached the control, since a refused call must not run anything.
 */
import { expect, it, vi } from 'vitest';
import type { DesktopControl } from '#main/control';
import { fakeLoadedPlugin } from '#test/loaded-plugin';
import { createDesktopControlHandlers } from './desktop-control.ts';
import type { PluginToolInvocation } from './handler.ts';

const create = (inheritPermissionFromSessionId: unknown) => ({
  operation: 'session/create',
  args: [{ inheritPermissionFromSessionId }],
});
const quit = { operation: 'app/quit', confirm: true };

/** Operations are dangerous whose name says so, or their first argument. */
const createControl = () => ({
  operations: [],
  riskOf: (operation: string, [first]: readonly unknown[]) =>
    operation === 'app/quit' || first === 'auto' ? ('dangerous' as const) : ('write' as const),
  invoke: vi.fn<DesktopControl['invoke']>(async () => 'done'),
});

// The rows follow the checks in the handler: the shape of the input, then the parent session, then
// the confirmation, then the user. A null parent counts as none, and ' chat ' matches once
// trimmed.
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
  [{ operation: 'session/create', args: ['auto'] }, 'CONFIRMATION_REQUIRED'],
  [{ operation: 'session/create', args: ['auto'], confirm: true }, 'PERMISSION_DENIED'],
])('answers %j with %s', async (input, outcome) => {
  const { call } = fakeLoadedPlugin();
  const desktopControl = createControl();
  // Says yes only to a first argument of 'yes'. The last row is therefore refused by the user
  // although it has confirm set.
  const handlers = createDesktopControlHandlers({
    desktopControl,
    consent: { confirmDesktopControl: async (_, { args }) => args[0] === 'yes' },
  });
  // The session that the parent in the create rows is compared with.
  const tool = { id: 'call', sessionId: 'chat' } as PluginToolInvocation;
  const answer = Promise.resolve(handlers['desktop.invoke']({ ...call, tool }, input));
  expect(await answer.catch(({ errorCode }) => errorCode)).toBe(outcome);
  expect(desktopControl.invoke).toHaveBeenCalledTimes(outcome === 'done' ? 1 : 0);
});

// JSON has no form for a BigInt, so the first row fails while the arguments are copied. In the
// second, JSON keeps only the numbered members of a list, so the control receives [[]] without
// permissionMode.
it.each([
  ['a number that can not be shown', [{ size: 1n }], 'INVALID_PARAMS'],
  ['members with names in a list', [Object.assign([], { permissionMode: 'auto' })], 'done'],
])('passes nothing on that is judged otherwise than it is read: %s', async (_, args, outcome) => {
  const { call } = fakeLoadedPlugin();
  const desktopControl = createControl();
  const consent = { confirmDesktopControl: async () => true };
  const handlers = createDesktopControlHandlers({ desktopControl, consent });
  const answer = Promise.resolve(
    handlers['desktop.invoke'](call, { operation: 'agent/prompt', args }),
  );
  expect(await answer.catch(({ errorCode }) => errorCode)).toBe(outcome);
  const [passed] = desktopControl.invoke.mock.calls.flat();
  // In the refused row nothing was invoked and `passed` is undefined, hence the empty object to
  // check instead.
  expect(passed?.args?.[0] ?? {}).not.toHaveProperty('permissionMode');
});

it('lets no plugin use the permissions of a session outside its tool', async () => {
  const { call } = fakeLoadedPlugin();
  // Consent would say yes, so the refusal has to come from the check of the parent session.
  const consent = { confirmDesktopControl: async () => true };
  const handlers = createDesktopControlHandlers({ desktopControl: createControl(), consent });
  const answer = Promise.resolve(handlers['desktop.invoke'](call, create('chat')));
  await expect(answer).rejects.toThrow('must name the current parent session');
});
