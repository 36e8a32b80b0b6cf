/*
 * Checks the control controller against a fake application that notes each request and gives one
 * fixed answer. `createControl` builds a controller with empty logs of its own, so no case sees
 * the calls of another. The tests look at both ends of a call: what `invoke` returns or rejects
 * with, and what got through to the request, the window or the collaboration service. The folders
 * are real, as one test asks the disk for the home folder.
 */
import { homedir } from 'node:os';
import { expect, it, vi } from 'vitest';
import type { InvokeInternal } from '#main/core';
import { REDACTED } from '#main/log';
import { type JsonRecord, record } from '#shared/values';
import { type ControlInvocation, createMcpControlController } from './control.ts';

/** Every request answers the same. */
function createControl(answer?: unknown) {
  // An entry is the request's key followed by its arguments, as they stand after secrets were
  // taken out and folders were looked up.
  const asked: unknown[][] = [];
  const told: unknown[] = [];
  const collaborate = vi.fn(async () => 'delivered');
  const control = createMcpControlController({
    invokeInternal: (async (...request: unknown[]) => {
      asked.push(request);
      return answer;
    }) as InvokeInternal,
    collaboration: { invoke: collaborate },
    tellWindow: (change) => told.push(change),
  });
  return { control, asked, told, collaborate };
}

it('lists what was reviewed, and what only plugins may do', () => {
  const { operations } = createControl().control;
  // The controller itself marks the collaboration operations as `pluginOnly`, so this number
  // follows their list and not the reviewed table.
  expect(operations.filter(({ pluginOnly }) => pluginOnly)).toHaveLength(6);
  const reviewed = operations.filter(({ pluginOnly }) => !pluginOnly);
  const counts = Map.groupBy(reviewed, ({ risk }) => risk);
  // Groups come in the order in which their risk first appears in the table, so the order of these
  // three pairs matters, too.
  expect([...counts].map(([risk, { length }]) => [risk, length])).toEqual([
    ['read', 49],
    ['write', 19],
    ['dangerous', 7],
  ]);
});

const session = { sessionId: 's' };
// The id is looked up as given: a space before it makes it unknown, though only a blank one counts
// as missing. Confirmation must be the boolean, so the text "true" is refused.
it.each<[string, Partial<ControlInvocation>, string]>([
  [' ', {}, 'INVALID_PARAMS'],
  [' session/list', {}, 'NOT_FOUND'],
  ['secrets/set', {}, 'NOT_FOUND'],
  ['constructor', {}, 'NOT_FOUND'],
  ['session/list', { args: {} as unknown[] }, 'INVALID_PARAMS'],
  ['session/list', { args: Array(33).fill(1) }, 'INVALID_PARAMS'],
  ['session/list', { args: Array(32).fill(1) }, 'done'],
  ['session/delete', { args: ['s'], confirm: 'true' as never }, 'CONFIRMATION_REQUIRED'],
  ['session/delete', { args: ['s'], confirm: true }, 'done'],
  // These would let an agent work unasked, or cut a chat.
  ['session/create', { args: [{ permissionMode: 'auto' }] }, 'CONFIRMATION_REQUIRED'],
  ['session/create', { args: [{ permissionMode: 'auto' }], confirm: true }, 'done'],
  ['session/create', { args: [{ permissionMode: 'ask' }] }, 'done'],
  [
    'agent/prompt',
    { args: [{ ...session, permissionMode: 'accept-edits' }] },
    'CONFIRMATION_REQUIRED',
  ],
  ['agent/prompt', { args: [{ ...session, truncateBefore: 0 }] }, 'CONFIRMATION_REQUIRED'],
  ['agent/prompt', { args: [session] }, 'done'],
])('answers %j with %j by %s', async (operation, call, outcome) => {
  const { control, asked } = createControl('done');
  const answer = control.invoke({ operation, ...call });
  expect(await answer.catch(({ errorCode }) => errorCode)).toBe(outcome);
  // A refusal has to come before the request: for an error code the log must be empty.
  expect(asked).toHaveLength(outcome === 'done' ? 1 : 0);
});

it('takes secrets out of what comes, and hides them in what goes', async () => {
  const server = { url: 'http://x', env: { GITHUB_TOKEN: 'abc', LANG: 'de' }, headers: {} };
  // Only a text beside a telling `key` is hidden. The 5 of `maxTokens` is a number and stays, as
  // does `usage.tokens`, which is no secret's name outside of headers and environments.
  const settings = [
    { key: 'serviceToken', value: 'abc' },
    { key: 'maxTokens', value: 5 },
  ];
  const { control, asked } = createControl({ servers: [server], settings, usage: { tokens: 5 } });
  const proxy = { host: 'proxy', password: 'abc', hasPassword: true };
  expect(await control.invoke({ operation: 'network/testProxy', args: [proxy] })).toEqual({
    servers: [{ ...server, env: { GITHUB_TOKEN: REDACTED, LANG: 'de' } }],
    settings: [{ key: 'serviceToken', value: REDACTED }, settings[1]],
    usage: { tokens: 5 },
  });
  // On the way in, the password is gone altogether rather than replaced, while `hasPassword` stays
  // because it only says that there is one.
  expect(asked).toEqual([['networkProxyTest', { host: 'proxy', hasPassword: true }]]);
});

const made = { session: { id: 'new', projectPath: '/p' } };
const follows = { selectSessionId: 'new', projectPath: '/p' };
it.each<[string, unknown, JsonRecord | undefined, JsonRecord | undefined]>([
  ['session/create', made, { reason: 'mcp.session', ...follows }, { reason: 'plugin.session' }],
  ['session/create', {}, undefined, undefined],
  [
    'session/open',
    made,
    { reason: 'mcp.session.open', ...follows },
    { reason: 'plugin.session.open', ...follows },
  ],
  ['agent/prompt', {}, { reason: 'mcp.prompt', selectSessionId: 's' }, { reason: 'plugin.prompt' }],
  [
    'project/clear',
    {},
    { reason: 'mcp.project', projectPath: null, byAgent: true },
    { reason: 'mcp.project', projectPath: null },
  ],
  ['session/rename', {}, { reason: 'mcp.session' }, { reason: 'mcp.session' }],
  ['session/list', {}, undefined, undefined],
])('tells the window of %s', async (operation, answer, byAgent, byPlugin) => {
  const { control, told } = createControl(answer);
  await control.invoke({ operation, args: [session] });
  // Emptying the log here lets the second expectation see the plugin's change alone.
  expect(told.splice(0)).toEqual(byAgent ? [byAgent] : []);
  await control.invoke({ operation, args: [session], source: 'plugin' });
  expect(told).toEqual(byPlugin ? [byPlugin] : []);
});

it.each([
  ['~', homedir()],
  ['relative', 'NOT_FOUND'],
  ['/no/such/folder', 'NOT_FOUND'],
])('finds the project at %s: %s', async (path, outcome) => {
  const { control, asked } = createControl();
  // The path is the argument itself in one operation and a member of the request in the other, so
  // both ways of finding it are tried.
  const calls = { 'project/set': [path], 'session/create': [{ projectPath: path }] };
  for (const [operation, args] of Object.entries(calls)) {
    const code = await control.invoke({ operation, args }).catch(({ errorCode }) => errorCode);
    const found = asked.pop()?.[1];
    // The fake answers undefined here, so `code` is set only when the call failed. Otherwise the
    // path that reached the request is compared.
    expect(code ?? record(found)?.projectPath ?? found).toBe(outcome);
  }
});

it('hands the work of sessions for each other on to their own service', async () => {
  const { control, collaborate } = createControl();
  const call = { operation: 'session/collaboration/list', source: 'plugin' } as const;
  expect(await control.invoke(call)).toBe('delivered');
  expect(collaborate).toHaveBeenCalledWith({ ...call, args: [] });
});
