/*
 * Drives the MCP request handlers against a fake host and checks what gets stored, what is
 * announced and what happens to sign-ins. `setUp` registers the handlers; the host's `mcp.list`
 * and `mcp.upsert` work on the shared `stored`, and a listener pushes the id of each plugin event
 * onto `told`. Both arrays are made anew before each test, and a test may replace `stored` midway,
 * since the fake reads it at each list.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { createMainEvents } from '#main/core';
import type { McpServerRecord } from '#shared/host';
import type { McpServerStatus } from '#shared/ipc';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { createRequests } from '#test/requests';
import { registerMcpIpc } from './index.ts';

const server = (id: string, fields: Partial<McpServerRecord> = {}): McpServerRecord => {
  const common = { id, label: id, enabled: true, transport: 'stdio', command: 'x' } as const;
  return Object.assign(common, fields);
};

let stored: McpServerRecord[];
let told: (string | undefined)[];

function setUp() {
  const host = createFakeHost({
    'mcp.list': () => ({ servers: stored }),
    'mcp.upsert': ({ server: saved }) => {
      stored.push(saved);
      return { server: saved };
    },
    'mcp.remove': { ok: true },
    'mcp.transfer': ({ id }) => ({ server: server(`${id}-2`) }),
  });
  const { registrar, invoke } = createRequests();
  const events = createMainEvents();
  events.plugins.event(({ pluginId }) => told.push(pluginId));
  // Ready under the id `a` alone, so a server saved as `new` does not count as ready and goes on
  // to its test.
  const status: McpServerStatus = { serverId: 'a', state: 'ready', toolCount: 1, updatedAt: 0 };
  const mcpOAuth = {
    start: vi.fn(),
    cancel: vi.fn(),
    hasOAuth: async () => true,
    deleteOAuth: vi.fn(async () => {}),
    transferOAuth: vi.fn(async () => {}),
  };
  registerMcpIpc({
    registrar,
    backends: fakeBackends(() => host),
    events,
    userMcp: {
      refreshStatuses: async () => [status],
      test: async () => status,
      invalidate: vi.fn(),
    },
    mcpOAuth,
    refreshUserMcp: async () => {},
    currentWorkspacePath: () => '/work',
  });
  return { host, invoke, mcpOAuth };
}

beforeEach(() => {
  stored = [server('known')];
  told = [];
});

it('takes over pasted servers, and writes over none that is there', async () => {
  const { invoke } = setUp();
  // Both `a b` and `a-b` end up with the id `a-b`: the first is stored, the second then finds the
  // id taken, and `known` was there before. That makes one import, two failures and two stored
  // servers.
  const text = JSON.stringify({
    known: { command: 'y' },
    'a b': { url: 'https://u.example' },
    'a-b': { url: 'https://v.example' },
  });
  const { imported, failed } = await invoke('mcpImport', { text });
  expect(imported).toMatchObject([{ id: 'a-b', url: 'https://u.example' }]);
  expect(failed.map(({ id }) => id)).toEqual(['known', 'a-b']);
  expect(stored).toHaveLength(2);
  expect(told).toEqual([undefined]);
});

// An enabled server is announced after the save and again after its test; a disabled one is not
// tested, which leaves one.
it.each([
  [true, 2],
  [false, 1],
])('tells of a saved server and of its test: enabled %s, %i times', async (enabled, times) => {
  const { invoke } = setUp();
  await invoke('mcpUpsert', server('new', { enabled }));
  // The test runs on after the request has answered, so the second event has to be waited for.
  await vi.waitFor(() => expect(told).toEqual(Array(times).fill('new')));
});

it('forgets a sign-in with the last server of its name, and takes it along to a new name', async () => {
  const { invoke, mcpOAuth } = setUp();
  await invoke('mcpRemove', { id: 'known', level: 'global' });
  // The fake removal leaves `stored` alone, so `known` is still listed, as if another level had it
  // too.
  expect(mcpOAuth.deleteOAuth).not.toHaveBeenCalled();
  stored = [];
  await invoke('mcpRemove', { id: 'known', level: 'project', projectPath: '/work' });
  expect(mcpOAuth.deleteOAuth).toHaveBeenCalledWith('known');
  await invoke('mcpTransfer', { id: 'known', from: {}, to: { level: 'project' } });
  expect(mcpOAuth.transferOAuth).toHaveBeenCalledWith('known', 'known-2');
  expect(told.at(-1)).toBe('known-2');
});
