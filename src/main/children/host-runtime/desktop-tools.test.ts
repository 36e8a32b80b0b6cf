/*
 * Sends single executions through createDesktopTools with a mocked host-core and checks the answer
 * that reaches plugins.resolveExecution. Each case goes through run, which builds fresh mocks,
 * awaits execute and hands back the answer with the arguments of the tool's first call. One mock
 * serves as both the plugin's tool and the MCP callTool, so the toolName of the request decides
 * which argument list a case sees. Failures are read from the answer, because execute reports them
 * there and does not throw.
 */
import { expect, it, vi } from 'vitest';
import { createContributions } from '#main/contributions';
import type { HostClient } from '#shared/host';
import {
  createDesktopTools,
  type DesktopToolsOptions,
  type PluginExecutionRequest,
} from './desktop-tools.ts';

const failWith = (fields: object) => async () => {
  throw Object.assign(new Error('no'), fields);
};

/** Runs one call and answers what host-core is told, and what the tool was given. */
async function run(
  request: Partial<PluginExecutionRequest>,
  { execute = async () => 'done' as unknown, ...overrides } = {} as {
    execute?: () => Promise<unknown>;
  } & Partial<DesktopToolsOptions>,
) {
  const session = { mode: 'plan', providerId: 'p', modelId: 'm', thinkingLevel: 'high' };
  const call = vi.fn(async (method: string, params: unknown) => {
    // Stands in for the writing of a message to host-core. A result of 1n throws here, which
    // rejects the call, and execute then sends a second answer with TOOL_FAILED.
    JSON.stringify(params);
    return method === 'session.get' ? { session } : { ok: true };
  });
  const tool = vi.fn(execute);
  const contributions = createContributions();
  contributions.add(
    'tools',
    {},
    {
      fullName: 'plugin_x_y',
      pluginId: 'x',
      description: '',
      execute: tool,
    },
  );
  const tools = createDesktopTools({
    sessionProjects: { of: async (id) => (id === 's' ? '/project' : undefined) },
    contributions,
    userMcp: { callTool: tool },
    pluginActiveInProject: (_, project) => project === '/project',
    isTurnDispatchable: () => true,
    logger: { app: () => {} },
    ...overrides,
  });
  const host = { isAvailable: () => true, call } as unknown as HostClient;
  const full = { executionId: 'e', toolName: 'plugin_x_y', args: { a: 1 }, sessionId: 's' };
  await tools.execute(host, { ...full, ...request });
  // The last answer counts, since one that could not be serialized is followed by another. The
  // filter passes over session.get, which shares this mock.
  const answer = call.mock.calls.findLast(([method]) => method === 'plugins.resolveExecution')?.[1];
  return { answer, given: tool.mock.calls[0] as unknown[] | undefined };
}

it('looks the session up when host-core does not tell the mode', async () => {
  expect(await run({ turnId: 't' })).toEqual({
    answer: { executionId: 'e', ok: true, content: 'done' },
    given: [
      { a: 1 },
      {
        sessionId: 's',
        turnId: 't',
        mode: 'plan',
        modelKey: 'p/m',
        thinkingLevel: 'high',
        signal: expect.any(AbortSignal),
      },
    ],
  });
  // A known mode in the request spares the session.get call, so the context has no modelKey at
  // all.
  const { given } = await run({ mode: 'agent' });
  expect(given?.[1]).toMatchObject({ sessionId: 's', turnId: undefined, mode: 'agent' });
  expect(given?.[1]).not.toHaveProperty('modelKey');
});

it('gives an MCP tool the project and the session', async () => {
  // An undefined result becomes null, because JSON would drop an undefined content.
  const { answer, given } = await run({ toolName: 'mcp_a_b' }, { execute: async () => undefined });
  expect(given).toEqual(['mcp_a_b', { a: 1 }, '/project', 's', expect.any(AbortSignal)]);
  expect(answer).toEqual({ executionId: 'e', ok: true, content: null });
});

// An explicit undefined sessionId overrides 's' in the spread, so no project is found and the
// plugin counts as inactive. The code MINE is replaced for a plugin, while an MCP tool keeps
// UNAVAILABLE.
it.each([
  {
    request: { toolName: 'plugin_z' },
    errorCode: 'TOOL_NOT_FOUND',
    error: 'plugin tool not loaded: plugin_z',
  },
  {
    request: { sessionId: undefined },
    errorCode: 'TOOL_NOT_FOUND',
    error: 'plugin tool plugin_x_y is not enabled for this project',
  },
  {
    options: { isTurnDispatchable: () => false },
    errorCode: 'TOOL_TURN_CANCELLED',
    error: 'turn (none) is no longer dispatchable',
  },
  {
    options: { execute: failWith({ errorCode: 'PERMISSION_DENIED' }) },
    errorCode: 'PERMISSION_DENIED',
  },
  { options: { execute: failWith({ errorCode: 'MINE' }) }, errorCode: 'TOOL_FAILED' },
  {
    request: { toolName: 'mcp_a_b' },
    options: { execute: failWith({ errorCode: 'UNAVAILABLE' }) },
    errorCode: 'UNAVAILABLE',
  },
  {
    options: { execute: async () => 1n },
    errorCode: 'TOOL_FAILED',
    error: 'Do not know how to serialize a BigInt',
  },
])('answers $errorCode (%#)', async ({ request = {}, options, errorCode, error = 'no' }) => {
  const { answer } = await run(request, options);
  expect(answer).toEqual({ executionId: 'e', ok: false, errorCode, content: { error } });
});
